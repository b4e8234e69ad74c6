import type { BridgeChannels } from "../bridge-channels.ts";
import type { Point } from "../contract/geometry.ts";
import type { Page, PageEvents } from "../contract/page.ts";
import type { PageSide } from "../contract/page-side.ts";
import type { PermissionAsk } from "../contract/partition.ts";
import { Emitter } from "../emitter.ts";
import { isPartitionName } from "../partition-directory.ts";
import { FakeDebugger } from "./fake-debugger.ts";
import { FakeDocument, type FakeElement } from "./fake-document.ts";
import type { FakePartition } from "./fake-partition.ts";
import { PageMessageChannel, type PageMessagePort } from "./fake-ports.ts";
import type { FakeWindow } from "./fake-window.ts";

export interface PageParts {
  window: FakeWindow | null;
  partition: FakePartition;
  bridge: { channels: BridgeChannels; script: string } | null;
  /** The colour scheme that pages see. */
  isDark(): boolean;
  /** The partition of a guest that this page shows. */
  partitionOf(name: string): FakePartition;
}

let lastId = 0;

export class FakePage extends Emitter<PageEvents> implements Page {
  readonly id = ++lastId;
  readonly window: FakeWindow | null;
  readonly partition: FakePartition;
  readonly debugger = new FakeDebugger();
  readonly guests: FakePage[] = [];
  title = "";
  loading = false;
  destroyed = false;
  backgroundThrottling = true;
  readonly #parts: PageParts;
  #document: FakeDocument;
  readonly #history: string[] = [];
  #place = -1;
  #journeys = 0;
  #active = false;

  constructor(parts: PageParts) {
    super();
    this.#parts = parts;
    this.window = parts.window;
    this.partition = parts.partition;
    this.partition.pages.add(this);
    // The first, empty document has no bridge: no code of the desktop runs before its own page is there.
    this.#document = new FakeDocument(this, this.url(), null);
    this.debugger.reply("Runtime.evaluate", ({ expression }: { expression: string }) => this.#evaluate(expression));
    this.debugger.reply("Page.crash", () => this.crash());
    this.debugger.reply("Page.close", () => this.window?.close());
  }

  get focused(): boolean {
    return this.window?.focused ?? this.#active;
  }

  /** For a guest: the person clicks into it, or beside it. */
  set focused(active: boolean) {
    this.#active = active;
  }

  url(): string {
    return this.#history[this.#place] ?? "about:blank";
  }

  load(url: string): Promise<void> {
    return this.#visit(url, { judged: false });
  }

  reload(): void {
    if (this.#place >= 0) void this.#visit(this.url(), { judged: false, step: 0 }).catch(showErrorPage);
  }

  send(channel: string, value?: unknown): void {
    if (!this.destroyed && this.#parts.bridge !== null) this.#document.receive(channel, value);
  }

  // What the page does, or the person in it.

  /** What the bridge script finds as `desktop`. */
  get side(): PageSide {
    if (this.#document.side === null) throw new Error("This page has no bridge, or has not loaded yet");
    return this.#document.side;
  }

  /** A global of the page's scripts: `page.global<QuillmoorDesktop>("quillmoorDesktop")`. */
  global<Type>(name: string): Type {
    return (this.#document.global as unknown as Record<string, Type>)[name] as Type;
  }

  /** Runs a script of the page, and gives the value of its last expression. */
  run(script: string): unknown {
    return this.#document.run(script);
  }

  /** Posts a message with one end of a new channel to the page's own window, as its scripts do. Gives the other end. */
  sendPort(message: unknown): PageMessagePort {
    const { port1, port2 } = new PageMessageChannel();
    this.#document.global.postMessage(message, "*", [port2]);
    port1.start();
    return port1;
  }

  /** Goes where a link or a script leads, if the desktop allows it. */
  async follow(url: string): Promise<void> {
    await this.#visit(url, { judged: true }).catch(showErrorPage);
  }

  /** Back (-1) or forward (1) in the page's history. */
  async go(step: -1 | 1): Promise<void> {
    const url = this.#history[this.#place + step];
    if (url !== undefined) await this.#visit(url, { judged: true, step }).catch(showErrorPage);
  }

  /** The person clicks a link that wants a new window. */
  openWindow(url: string, background = false): void {
    this.emit("press");
    this.emit("newWindow", { url, background });
  }

  /** What the page's script gets when it asks for a permission, perhaps for a frame of another address. */
  async requestPermission(permission: string, ask: Partial<PermissionAsk> = {}): Promise<boolean> {
    return (await this.partition.permissions?.request({ page: this, permission, url: this.url(), ...ask })) ?? false;
  }

  checkPermission(permission: string, ask: Partial<PermissionAsk> = {}): boolean {
    return this.partition.permissions?.check({ page: this, permission, url: this.url(), ...ask }) ?? false;
  }

  isDark(): boolean {
    return this.#parts.isDark();
  }

  /** What `navigator.permissions` tells, in the names that pages use. */
  holdsPermission(name: string): boolean {
    if (name === "camera") return this.checkPermission("media", { mediaTypes: ["video"] });
    if (name === "microphone") return this.checkPermission("media", { mediaTypes: ["audio"] });
    return this.checkPermission(name === "clipboard-write" ? "clipboard-sanitized-write" : name);
  }

  /** The page's renderer is gone; the page can be loaded again. */
  crash(): void {
    this.#leave(new FakeDocument(this, "about:blank", null));
    this.debugger.failOpen("The renderer is gone");
    this.emit("rendererGone");
  }

  /** Shows a guest, and gives it once its address has loaded. Fails when the desktop refuses it. */
  async addGuest(guest: { partition: string; src?: string }): Promise<FakePage> {
    const element = this.#document.global.document.createElement("quillmoor-guest");
    element.setAttribute("partition", guest.partition);
    element.setAttribute("src", guest.src ?? "");
    await this.attachGuest(element);
    if (element.guest === null) throw new Error("The desktop has refused the guest");
    return element.guest;
  }

  /** Over a guest. */
  movePointer(at: Point, leave = false): void {
    this.emit("pointer", { ...at, leave });
  }

  async attachGuest(element: FakeElement): Promise<void> {
    const partition = element.getAttribute("partition") ?? "";
    const src = element.getAttribute("src") ?? "";
    if (this.#parts.bridge === null || !isPartitionName(partition)) return;
    if (this.emit("guestRequest", { partition, src })) return;
    const parts = { ...this.#parts, window: null, bridge: null, partition: this.#parts.partitionOf(partition) };
    const guest = new FakePage(parts);
    element.guest = guest;
    element.setAttribute("guest-id", String(guest.id));
    guest.on("loaded", () => element.setAttribute("guest-url", guest.url()));
    this.guests.push(guest);
    guest.on("destroyed", () => this.guests.splice(this.guests.indexOf(guest), 1));
    this.emit("guestAttached", guest);
    await guest.load(src === "" ? "about:blank" : src).catch(showErrorPage);
  }

  /** The page is gone: with its window, or with its element. */
  close(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.partition.pages.delete(this);
    this.#leave(this.#document);
    this.emit("destroyed");
    this.debugger.detach();
  }

  async #evaluate(expression: string): Promise<object> {
    try {
      return { result: { value: await this.run(expression) } };
    } catch (error) {
      return { result: {}, exceptionDetails: { text: String(error) } };
    }
  }

  /** Without a step through the history, the address becomes its newest. */
  async #visit(url: string, { judged, step }: { judged: boolean; step?: -1 | 0 | 1 }): Promise<void> {
    const journey = ++this.#journeys;
    const goOn = () => {
      if (this.destroyed) throw new Error("The page is gone");
      if (journey !== this.#journeys) throw new Error("Another address was loaded meanwhile");
    };
    this.loading = true;
    try {
      await null;
      goOn();
      const arrived = await this.#arrive(url, judged, goOn);
      if (arrived === null) return;
      this.emit("navigationStart", !judged);
      this.#place += step ?? 1;
      if (step === undefined) this.#history.length = this.#place;
      this.#history[this.#place] = arrived;
      this.#leave(new FakeDocument(this, arrived, this.#parts.bridge));
      this.emit("loaded");
      this.loading = false;
      this.emit("loaded");
    } finally {
      if (journey === this.#journeys) this.loading = false;
    }
  }

  /** Where the redirects lead; null when the desktop prevents one, and the old document stays. */
  async #arrive(url: string, judged: boolean, goOn: () => void): Promise<string | null> {
    if (judged && this.emit("navigate", url)) return null;
    for (let at = url; ; ) {
      if (!/^https?:/.test(at)) return at;
      const response = await this.partition.fetch(at, { headers: {}, signal: AbortSignal.timeout(30_000) });
      await response.body?.cancel();
      goOn();
      const location = response.headers.get("location");
      if (location === null || response.status < 300 || response.status > 399) return at;
      at = new URL(location, at).href;
      if (this.emit("navigate", at)) return null;
    }
  }

  #leave(next: FakeDocument): void {
    this.#document.end();
    this.#document = next;
    for (const guest of [...this.guests]) guest.close();
  }
}

/** A browser shows its own page where an address doesn't load; only `load` tells the desktop. */
function showErrorPage(): void {}
