import type { Point, Rect, Size } from "../../contract/geometry.ts";
import type { AppWindow, WindowEvents, WindowOptions } from "../../contract/window.ts";
import { Emitter } from "../../emitter.ts";
import { HiddenWindow } from "../../linux/hidden-window.ts";
import { hasDisplay } from "../../linux/programs.ts";
import { repeatFocus } from "../../linux/repeat-focus.ts";
import { hasKeys } from "../../linux/x-screen.ts";
import { pause } from "../../pause.ts";
import { windowNames } from "../engine/engine.ts";
import { isEmptyPage } from "../engine/engine-memory.ts";
import type { Session } from "../engine/pipe-client.ts";
import { EnginePage, type PageParts } from "../page/page.ts";
import type { Menu } from "../page-world/dialogs.ts";
import { type Bounds, readBounds, setBounds } from "./window-bounds.ts";
import { placeBelowTitleBar } from "./window-place.ts";

export interface WindowParts extends Omit<PageParts, "window" | "ask"> {
  /** The window has lost the focus. */
  blurred(): void;
}

const CHECK_MS = 250;

/** A window manager may take so long to maximise a window, which is as large by then, but still "normal". */
const MAXIMIZING_MS = 5000;

/** How long a window manager is given to minimise a window, or to bring it back. Some never do. */
const MINIMIZING_MS = 2000;
const LOOK_MS = 20;

/** A window, and the page that fills it. Without a display it is one that nobody sees. */
export class EngineWindow extends Emitter<WindowEvents> implements AppWindow {
  readonly page: EnginePage;
  destroyed = false;
  visible = true;
  focused = false;
  /** Done when the window is as it was last asked to be. */
  arranged = Promise.resolve();
  readonly #options: WindowOptions;
  readonly #blurred: () => void;
  /** As asked for, or less: with large letters, a screen may have no room for that. */
  #least: Size;
  /** Until its page is there, if it waits for that. */
  #hidden: HiddenWindow | null = null;
  #bounds: Bounds;
  /** The last reading. It counts when the next is the same: a window that changes its state is nowhere for a moment. */
  #reading: Bounds;
  #normal: Rect;
  #content: Size;
  #background: string | undefined;
  #furnished = Promise.resolve();
  /** When a window that was to be maximised is taken for one that won't be. */
  #maximizingUntil = 0;

  constructor(options: WindowOptions, { blurred, ...parts }: WindowParts) {
    super();
    const { width, height, x = 0, y = 0 } = options.bounds;
    this.#options = options;
    this.#blurred = blurred;
    this.#background = options.background;
    this.#least = options.minimumSize ?? { width: 0, height: 0 };
    this.#normal = { x, y, width, height };
    this.#content = { width, height };
    this.#bounds = { left: x, top: y, width, height, windowState: "normal" };
    this.#reading = this.#bounds;
    this.page = new EnginePage({
      ...parts,
      window: this,
      ask: null,
      expectWindow: async (name) => {
        if (options.showWhenLoaded) this.#hidden = await HiddenWindow.expect(name);
      },
    });
    this.page.on("opened", (session) => {
      this.#furnished = this.#furnish(session).catch(ignoreGone);
      session.on("Page.lifecycleEvent", ({ frameId, name }) => {
        // A page without anything to paint has only its end.
        const isThere = frameId === session.targetId && ["firstPaint", "load"].includes(name);
        if (isThere && !isEmptyPage(this.page.url())) this.#appear().catch(ignoreGone);
      });
    });
    this.page.on("loaded", () => this.#change(touch));
    this.page.on("rendererGone", () => {
      // Chromium's "Reload" has the keys then, and leaves them to nobody.
      const off = this.page.on("document", () => {
        off();
        // Wayland tells nobody who has the keys, but lets no window take them from another program.
        this.#change(process.env.WAYLAND_DISPLAY ? bringToFront : takeKeys);
      });
    });
    this.page.on("closeRequest", () => this.emit("closeRequest"));
    this.page.on("destroyed", () => this.#end());
    this.page.on("document", (document) => {
      document.on("look", (look) => this.#look(look));
      document.on("title", (title) => {
        const wanted = options.titleFor?.(title) ?? title;
        if (wanted !== title) document.say("title", wanted);
      });
    });
    void this.#follow();
  }

  get minimized(): boolean {
    return this.#bounds.windowState === "minimized";
  }

  get maximized(): boolean {
    return this.#bounds.windowState === "maximized";
  }

  get fullScreen(): boolean {
    return this.#bounds.windowState === "fullscreen";
  }

  show(): void {
    this.#arrange(async (session) => {
      await this.#appear();
      if (await this.#isMinimized()) await this.#minimize(false);
      await bringToFront(session);
    });
  }

  hide(): void {
    this.#arrange(async () => {
      if (this.fullScreen) await setBounds(this.page, { windowState: "normal" });
      await this.#minimize(true);
    });
  }

  maximize(): void {
    this.#maximizingUntil = performance.now() + MAXIMIZING_MS;
    this.#arrange(() => setBounds(this.page, { windowState: "maximized" }));
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    queueMicrotask(() => this.page.close());
  }

  normalBounds(): Rect {
    return { ...this.#normal };
  }

  contentSize(): Size {
    return { ...this.#content };
  }

  setBackground(color: string): void {
    this.#background = color;
    this.#change((session) => paint(session, color));
  }

  popUpMenu(items: Menu["items"], at: Point): { chosen: Promise<number | null>; close(): void } {
    const { document } = this.page;
    if (document === null) return { chosen: Promise.resolve(null), close: () => {} };
    const menu = document.request("menu", { items, at } satisfies Menu);
    return { chosen: menu.answer as Promise<number | null>, close: menu.withdraw };
  }

  /** Ends the time in which it was hidden, if it was. */
  async #appear(): Promise<void> {
    const hidden = this.#hidden;
    if (hidden === null) return;
    this.#hidden = null;
    await this.#furnished;
    const parent = await (this.#options.parent as EngineWindow | undefined)?.page.session;
    await hidden.show(parent && windowNames.get(parent));
  }

  /** One after another, so that the last one counts. */
  #arrange(action: (session: Session) => Promise<void>): void {
    this.arranged = this.arranged.then(() => this.page.change(async () => action(await this.#openSession())));
  }

  /** Done when the window manager has done it: in the midst of that, it would lose the next wish. */
  async #minimize(minimized: boolean): Promise<void> {
    await setBounds(this.page, { windowState: minimized ? "minimized" : "normal" });
    const deadline = performance.now() + MINIMIZING_MS;
    while ((await this.#isMinimized()) !== minimized && performance.now() < deadline) await pause(LOOK_MS);
  }

  async #isMinimized(): Promise<boolean> {
    return (await readBounds(this.page)).windowState === "minimized";
  }

  #change(action: (session: Session) => Promise<unknown>): void {
    this.page.change(async () => action(await this.#openSession()));
  }

  /** The engine's window is ours once it stands in its first place, which would undo what was asked before. */
  async #openSession(): Promise<Session> {
    const session = await this.page.session;
    await this.#furnished;
    return session;
  }

  /** A new page of the engine becomes this window. */
  async #furnish(session: Session): Promise<void> {
    // A page that already loads its address leaves some of this unanswered. What is asked next still waits for the place.
    await Promise.allSettled([
      session.send("Runtime.evaluate", { expression: `document.title = ${JSON.stringify(this.#options.title)}` }),
      touch(session),
      paint(session, this.#background),
      this.#place(session).then((place) => setBounds(this.page, place)),
    ]);
  }

  async #place(session: Session): Promise<Bounds> {
    const { screenInfos } = await session.send("Emulation.getScreenInfos");
    // A window that is maximised at once is never seen there, but returns to it.
    // One that nobody sees has room for any size.
    this.#normal = placeBelowTitleBar(this.#options.bounds, hasDisplay() ? screenInfos : []);
    const { x, y, width, height } = this.#normal;
    this.#least = { width: Math.min(this.#least.width, width), height: Math.min(this.#least.height, height) };
    return { left: x, top: y, width, height };
  }

  #look(look: string): void {
    const [isFocused, isVisible, width = 0, height = 0] = look.split(" ").map(Number);
    const [focused, visible] = [isFocused === 1, isVisible === 1];
    this.#content = { width, height };
    if (focused === this.focused && visible === this.visible) return;
    const blurred = this.focused && !focused;
    if (visible && !this.visible && !focused) this.#change((session) => this.#hearOfKeys(session));
    this.focused = focused;
    this.visible = visible;
    this.emit("lookChange");
    if (blurred) this.#blurred();
  }

  /** The X server may give a window the person's keys before it is back from the taskbar. Chromium then keeps them from its page. */
  async #hearOfKeys(session: Session): Promise<void> {
    const name = windowNames.get(session);
    if (name !== undefined && !this.focused) await repeatFocus(name);
  }

  /** One reading after another: two that are taken at once are always the same. */
  async #follow(): Promise<void> {
    while (!this.destroyed) {
      await pause(CHECK_MS);
      await this.#check().catch(ignoreGone);
    }
  }

  async #check(): Promise<void> {
    await this.#openSession();
    if (!this.visible && this.minimized) return;
    const reading = await readBounds(this.page);
    const isSettled = isSame(reading, this.#reading);
    this.#reading = reading;
    if (!isSettled) return;
    if (isSame(reading, this.#bounds)) return;
    if (reading.windowState === "normal" && performance.now() < this.#maximizingUntil) return;
    this.#maximizingUntil = 0;
    const { minimized, maximized, fullScreen } = this;
    this.#bounds = reading;
    const { left: x = 0, top: y = 0, width = 0, height = 0, windowState } = reading;
    if (windowState === "normal") this.#normal = { x, y, width, height };
    if (maximized !== this.maximized) this.emit("maximizedChange");
    if (fullScreen !== this.fullScreen) this.emit("fullScreenChange");
    if (minimized !== this.minimized) this.emit("lookChange");
    else this.emit("boundsChange");
    await this.#keepMinimum(reading);
  }

  async #keepMinimum({ width = 0, height = 0, windowState }: Bounds): Promise<void> {
    const least = this.#least;
    if (windowState !== "normal" || (width >= least.width && height >= least.height)) return;
    const size = { width: Math.max(width, least.width), height: Math.max(height, least.height) };
    await setBounds(this.page, size);
  }

  #end(): void {
    this.#hidden?.end();
    this.destroyed = true;
    this.visible = false;
    const { focused } = this;
    this.focused = false;
    if (focused) this.#blurred();
    this.emit("closed");
    this.#tellCrash(focused).catch(ignoreGone);
  }

  async #tellCrash(focused: boolean): Promise<void> {
    const { browser, process } = await this.page.engine;
    if (browser.ended && (await process.hasCrashed())) this.emit("crashed", focused);
  }
}

/** The close button asks only a page that somebody has used. */
async function touch(session: Session): Promise<void> {
  await session.send("Runtime.evaluate", { expression: "0", userGesture: true });
}

/** Gives the page the keys that its window has. */
async function takeKeys(session: Session): Promise<void> {
  const name = windowNames.get(session);
  if (name !== undefined && (await hasKeys(name))) await bringToFront(session);
}

async function bringToFront(session: Session): Promise<void> {
  await session.send("Page.bringToFront");
}

async function paint(session: Session, color: string | undefined): Promise<void> {
  const [, red = "ff", green = "ff", blue = "ff"] = /^#(..)(..)(..)$/.exec(color ?? "") ?? [];
  const [r, g, b] = [red, green, blue].map((part) => Number.parseInt(part, 16)) as [number, number, number];
  await session.send("Emulation.setDefaultBackgroundColorOverride", color === undefined ? {} : { color: { r, g, b } });
}

function isSame(a: Bounds, b: Bounds): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}

/** The page went while it was asked or told something, or the engine never came: others tell of that. */
function ignoreGone(): void {}
