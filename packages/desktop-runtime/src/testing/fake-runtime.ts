import { BridgeChannels } from "../bridge-channels.ts";
import type { Rect } from "../contract/geometry.ts";
import type { Answer, DesktopRuntime, Question, RuntimeEvents } from "../contract/runtime.ts";
import type { WindowOptions } from "../contract/window.ts";
import { Emitter } from "../emitter.ts";
import { partitionDirectory } from "../partition-directory.ts";
import { trayImage } from "../tray-rules.ts";
import { FakeMacApplication } from "./fake-mac.ts";
import type { FakePage } from "./fake-page.ts";
import { FakePartition, type Web } from "./fake-partition.ts";
import { FakePower } from "./fake-power.ts";
import { FakeTray } from "./fake-tray.ts";
import { FakeWindow } from "./fake-window.ts";
import { Shown } from "./shown.ts";

/**
 * A desktop without an engine, a screen and a person: the test is all three.
 *
 *     const runtime = new FakeRuntime({ platform: "darwin" });
 *     runtime.bridge.handle("delete", async () => (await runtime.ask(sure)).response === 1);
 *     const page = await runtime.openPage();
 *     const deleted = page.side.invoke("delete");
 *     (await runtime.questions.next()).press("Delete");
 *     assert.equal(await deleted, true);
 *
 * Every event is raised with `emit`, on the object that the desktop listens to: `runtime.emit("quitRequest", true)`.
 * What changes something as well has a method of its own: `window.close()`, `page.follow(url)`, `power.setBattery(true)`.
 * A call that no page makes, from a frame for one, goes straight to `runtime.bridge.invoke(caller, channel, args)`.
 * What the desktop does is there to be read: `runtime.windows`, `runtime.openedUrls`, `tray.menu`.
 */
export class FakeRuntime extends Emitter<RuntimeEvents> implements DesktopRuntime {
  readonly platform: "linux" | "darwin" | "win32";
  readonly version = "0.0.0-fake";
  readonly applicationDataDirectory: string;
  readonly bridge = new BridgeChannels();
  readonly power = new FakePower();
  readonly loginItem?: { on: boolean; read(): boolean; write(on: boolean): void };
  readonly mac?: FakeMacApplication;

  // What the system is like; a test may change it at any time.
  dark = false;
  languages = ["en-US"];
  screens: Rect[] = [{ x: 0, y: 0, width: 1920, height: 1080 }];
  /** Whether another process has the profile. */
  profileTaken = false;
  /** What `openFile` answers: "", or what went wrong. */
  openFileResult = "";
  refusesSchemes = false;

  // What the desktop has done.
  profile: { directory: string; endpoint: string } | null = null;
  themeSource: "system" | "light" | "dark" = "system";
  tray: FakeTray | null = null;
  clipboard: { text?: string; html?: string } | null = null;
  readonly questions = new Shown<FakeQuestion>();
  readonly directoryPickers = new Shown<FakeDirectoryPicker>();
  readonly errors: { title: string; text: string }[] = [];
  readonly openedUrls: string[] = [];
  readonly openedFiles: string[] = [];
  readonly schemes: string[] = [];

  readonly #web: Web;
  readonly #windows: FakeWindow[] = [];
  readonly #partitions = new Map<string, FakePartition>();

  /** `web` answers every address that a page or a partition asks for: `fetch` reaches real servers; else all are empty pages. */
  constructor(options: { platform?: "linux" | "darwin" | "win32"; applicationDataDirectory?: string; web?: Web } = {}) {
    super();
    this.platform = options.platform ?? "linux";
    this.applicationDataDirectory = options.applicationDataDirectory ?? "/home/person/.config";
    this.#web = options.web ?? (() => new Response(""));
    if (this.platform === "darwin") this.mac = new FakeMacApplication();
    if (this.platform !== "linux") {
      this.loginItem = {
        on: false,
        read() {
          return this.on;
        },
        write(on) {
          this.on = on;
        },
      };
    }
  }

  /** Those that are still there, in the order in which they were opened. */
  get windows(): FakeWindow[] {
    return this.#windows.filter((window) => !window.destroyed);
  }

  /** A page with a bridge in a window of its own, loaded. */
  async openPage(url = "http://127.0.0.1/", options: Partial<WindowOptions> = {}): Promise<FakePage> {
    const { page } = this.createWindow({
      title: "Test",
      bounds: { width: 800, height: 600 },
      partition: this.partition(),
      bridgeScript: "",
      ...options,
    });
    await page.load(url);
    return page;
  }

  async takeProfile(directory: string, endpoint: string): Promise<boolean> {
    if (this.profileTaken) return false;
    this.profile = { directory, endpoint };
    return true;
  }

  partition(name?: string): FakePartition {
    const directory = partitionDirectory(name);
    const known = this.#partitions.get(directory);
    if (known !== undefined) return known;
    const partition = new FakePartition(this.profile?.directory ?? "/profile", directory, this.#web);
    this.#partitions.set(directory, partition);
    return partition;
  }

  createWindow(options: WindowOptions): FakeWindow {
    const window = new FakeWindow(options, {
      partition: options.partition as FakePartition,
      partitionOf: (name) => this.partition(name),
      bridge: options.bridgeScript === undefined ? null : { channels: this.bridge, script: options.bridgeScript },
      isDark: () => (this.themeSource === "system" ? this.dark : this.themeSource === "dark"),
      mac: this.platform === "darwin",
      workArea: this.screens[0] ?? { x: 0, y: 0, width: 1920, height: 1080 },
      focusChanged: (changed) => this.#focusChanged(changed),
    });
    this.#windows.push(window);
    return window;
  }

  async keepFocus(open: () => Promise<void>): Promise<void> {
    const focused = this.windows.find((window) => window.focused);
    await open();
    if (focused) focused.focus();
    else for (const window of this.windows) window.blur();
  }

  async workAreas(): Promise<Rect[]> {
    return this.screens;
  }

  prefersDark(): boolean {
    return this.dark;
  }

  setThemeSource(source: "system" | "light" | "dark"): void {
    this.themeSource = source;
  }

  createTray(icon: { path: string; fallback?: string; template: boolean }): FakeTray {
    this.tray = new FakeTray(trayImage(icon), icon.template);
    return this.tray;
  }

  async showError(title: string, text: string): Promise<void> {
    this.errors.push({ title, text });
  }

  ask(question: Question, on?: FakeWindow, withdrawn?: AbortSignal): Promise<Answer> {
    const asked = new FakeQuestion(question, on ?? null);
    withdrawn?.addEventListener("abort", () => asked.dismiss());
    this.questions.add(asked);
    return asked.answer;
  }

  pickDirectory(texts: { title: string; button: string }, on: FakeWindow): Promise<string | null> {
    const picker = new FakeDirectoryPicker(texts, on);
    this.directoryPickers.add(picker);
    return picker.picked;
  }

  async writeClipboard(item: { text?: string; html?: string }): Promise<void> {
    this.clipboard = item;
  }

  preferredLanguages(): string[] {
    return this.languages;
  }

  async openUrl(url: string): Promise<void> {
    this.openedUrls.push(url);
  }

  async openFile(path: string): Promise<string> {
    this.openedFiles.push(path);
    return this.openFileResult;
  }

  async registerScheme(scheme: string): Promise<boolean> {
    if (!this.refusesSchemes) this.schemes.push(scheme);
    return !this.refusesSchemes;
  }

  /** One window at most has the focus, and the application is told when it loses it. */
  #focusChanged(changed: FakeWindow): void {
    if (!changed.focused) this.emit("windowBlur");
    else for (const window of this.windows) if (window !== changed) window.blur();
  }
}

class FakeQuestion {
  readonly question: Question;
  readonly on: FakeWindow | null;
  readonly answer: Promise<Answer>;
  readonly #settle: (answer: Answer) => void;

  constructor(question: Question, on: FakeWindow | null) {
    const { promise, resolve } = Promise.withResolvers<Answer>();
    this.question = question;
    this.on = on;
    this.answer = promise;
    this.#settle = resolve;
    // A page that is gone or goes elsewhere takes the question with it.
    for (const event of ["navigationStart", "rendererGone", "destroyed"] as const) {
      on?.page.on(event, () => this.dismiss());
    }
  }

  press(button: string, checkboxChecked = false): void {
    const response = this.question.buttons.indexOf(button);
    if (response === -1) throw new Error(`The question has no button "${button}"`);
    this.#settle({ response, checkboxChecked });
  }

  /** With Escape, or by closing it. */
  dismiss(): void {
    this.#settle({ response: this.question.cancelButton, checkboxChecked: false });
  }
}

class FakeDirectoryPicker {
  readonly texts: { title: string; button: string };
  readonly on: FakeWindow;
  readonly picked: Promise<string | null>;
  readonly choose: (directory: string) => void;
  readonly cancel: () => void;

  constructor(texts: { title: string; button: string }, on: FakeWindow) {
    const { promise, resolve } = Promise.withResolvers<string | null>();
    this.texts = texts;
    this.on = on;
    this.picked = promise;
    this.choose = resolve;
    this.cancel = () => resolve(null);
  }
}
