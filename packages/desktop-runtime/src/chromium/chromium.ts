import { basename, dirname, join } from "node:path";
import { closeAll } from "@quillmoor/worker-owner/close-all";
import { BridgeChannels } from "../bridge-channels.ts";
import type { Rect } from "../contract/geometry.ts";
import type { Partition } from "../contract/partition.ts";
import type { Answer, Question, RuntimeEvents } from "../contract/runtime.ts";
import type { AppWindow, WindowOptions } from "../contract/window.ts";
import { Emitter } from "../emitter.ts";
import { keepFocus } from "../linux/keep-focus.ts";
import { PrimarySelection } from "../linux/primary-selection.ts";
import { hasDisplay } from "../linux/programs.ts";
import { partitionDirectory } from "../partition-directory.ts";
import { EngineHost } from "./engine/engine-host.ts";
import { EngineProfile } from "./engine/engine-profile.ts";
import { EngineWatch } from "./engine/engine-watch.ts";
import { OwnEngine } from "./engine/own-engine.ts";
import { EnginePartition, type PartitionStorage } from "./engine/partition.ts";
import { allowGuests } from "./guest/guests.ts";
import { PersonClipboard } from "./guest/person-clipboard.ts";
import type { EnginePage } from "./page/page.ts";
import type { PageDocument } from "./page/page-document.ts";
import type { ClipboardContent } from "./page-world/clipboard.ts";
import { Theme } from "./theme.ts";
import { EngineWindow } from "./window/window.ts";

/** What the desktop has of the person's Chromium. */
export class Chromium extends Emitter<Pick<RuntimeEvents, "windowBlur">> {
  readonly bridge = new BridgeChannels();
  readonly theme = new Theme();
  readonly clipboard = new PersonClipboard((content) => this.#copy(content));
  readonly #name: string;
  readonly #selection = new PrimarySelection();
  readonly #windows = new Set<EngineWindow>();
  readonly #partitions = new Map<string, EnginePartition>();
  #profile: string | null = null;
  /** The engine of all tabs. */
  #tabs: EngineHost | null = null;

  constructor(name: string) {
    super();
    this.#name = name;
  }

  /** Whether there are windows at a screen. */
  get isSeen(): boolean {
    return hasDisplay() && this.#windows.size > 0;
  }

  /** The profile is ours: the main page's engine starts, and lasts as long as the desktop. */
  open(profile: string): void {
    this.#profile = profile;
    const main = this.partition();
    main.hold();
    main.engine().catch(() => {}); // The first `load` tells of it.
  }

  async close(): Promise<void> {
    const partitions = [...this.#partitions.values()];
    await closeAll([...partitions.map((partition) => () => partition.end()), () => this.#selection.end()]);
  }

  partition(name?: string): EnginePartition {
    const place = partitionDirectory(name);
    const known = this.#partitions.get(place);
    if (known !== undefined) return known;
    if (this.#profile === null) throw new Error("There are no partitions before the profile is taken");
    const partition = new EnginePartition(this.#storageAt(join(this.#profile, place), name));
    this.#partitions.set(place, partition);
    return partition;
  }

  /** All tabs share one engine. Their pages are seen in a window of another one. */
  #storageAt(directory: string, name: string | undefined): PartitionStorage {
    const options = { name: this.#name, portBoundCookies: name === undefined };
    if (!hasDisplay()) return new OwnEngine({ ...options, directory, screen: "none" });
    if (!basename(directory).startsWith("browser-")) return new OwnEngine({ ...options, directory, screen: "person" });
    this.#tabs ??= new EngineHost(
      { ...options, directory: dirname(directory), screen: "unseen" },
      { started: async ({ process }) => new EngineWatch(process) },
    );
    return new EngineProfile(this.#tabs, basename(directory));
  }

  createWindow(options: WindowOptions): EngineWindow {
    const { partition, bridgeScript } = options;
    const window = new EngineWindow(options, {
      partition: partition as EnginePartition,
      bridge: bridgeScript === undefined ? null : { channels: this.bridge, script: bridgeScript },
      theme: this.theme,
      blurred: () => this.emit("windowBlur"),
    });
    if (bridgeScript !== undefined) allowGuests(window.page, this);
    this.#windows.add(window);
    window.on("closed", () => this.#windows.delete(window));
    return window;
  }

  /** The engine may open a page for it, and keeps that for its next window. */
  async workAreas(partition: Partition = this.partition()): Promise<Rect[]> {
    const screens = await (partition as EnginePartition).screens();
    return screens
      .sort((a, b) => Number(b.isPrimary) - Number(a.isPrimary))
      .map(({ availLeft: x, availTop: y, availWidth: width, availHeight: height }) => ({ x, y, width, height }));
  }

  setThemeSource(source: "system" | "light" | "dark"): void {
    this.theme.setSource(source);
  }

  /**
   * Over the window's page, or in a small window of its own: a page without a bridge shows what others have made, and one
   * that hangs shows nothing. Withdrawn, the question is cancelled.
   */
  async ask(question: Question, on?: AppWindow, withdrawn = new AbortController().signal): Promise<Answer> {
    const page = on?.visible ? (on.page as EnginePage) : null;
    const isAwake = page?.hasBridge && (await page.document?.condition()) === "awake";
    // Meanwhile the page may have crashed, or be on its way to another one.
    if (isAwake && page.document !== null) return answerTo(question, page.document, withdrawn);
    if (withdrawn.aborted) return cancelled(question);
    const open = () => this.#openForQuestion();
    // Who doesn't see the window in which it came up is busy elsewhere: a site in a tab asks for something.
    const window = await (on === undefined || on.visible ? open() : keepFocus(this.#name, open));
    try {
      return await answerTo(question, window.page.document, withdrawn);
    } finally {
      window.destroy();
    }
  }

  async #openForQuestion(): Promise<EngineWindow> {
    const partition = this.partition();
    // One that is still on its way to the front would get before it.
    const others = [...this.#windows].filter(({ page }) => page.partition === partition);
    await Promise.all(others.map(({ arranged }) => arranged));
    const window = this.createWindow({ title: this.#name, bounds: { width: 460, height: 310 }, partition });
    try {
      await window.page.session;
    } catch (error) {
      window.destroy();
      throw error;
    }
    // A window begins with documents of the engine's own, which go again, and a question with them.
    const title = encodeURIComponent(this.#name);
    const address = `data:text/html,<title>${title}</title><meta name="color-scheme" content="light dark">`;
    await window.page.load(address).catch(() => {}); // The person has closed it already.
    return window;
  }

  async writeClipboard({ text, html }: { text?: string; html?: string }): Promise<void> {
    const texts = {
      ...(text === undefined ? {} : { "text/plain": text }),
      ...(html === undefined ? {} : { "text/html": html }),
    };
    await this.clipboard.copy({ texts, pictures: [] });
  }

  /** The person has selected this: a middle click pastes it. */
  select(text: string): Promise<void> {
    return this.#selection.take(text);
  }

  async #copy(content: ClipboardContent): Promise<void> {
    const pages = [...this.#windows].map(({ page }) => page);
    const document = pages.find((page) => page.document !== null)?.document;
    if (document == null) throw new Error("Copying needs an open window");
    if (!(await document.copy(content))) throw new Error("The clipboard has refused the text");
  }
}

async function answerTo(question: Question, document: PageDocument | null, withdrawn: AbortSignal): Promise<Answer> {
  if (document === null || withdrawn.aborted) return cancelled(question);
  const { answer, withdraw } = document.request("ask", question);
  withdrawn.addEventListener("abort", withdraw);
  return ((await answer) as Answer | null) ?? cancelled(question);
}

function cancelled({ cancelButton }: Question): Answer {
  return { response: cancelButton, checkboxChecked: false };
}
