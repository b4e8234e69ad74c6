/*
 * Plays a desktop window in memory for tests: calls change plain fields, and events tell of the
 * changes, some at once and some in a microtask. The window owns a fake page, whose first load can
 * trigger the first show, and it reports focus to its maker through `focusChanged`. Pop-up menus
 * gather in `menus`, where a test takes one and settles its promise by choosing or closing.
 */
import type { Point, Rect, Size } from "../contract/geometry.ts";
import type { AppWindow, WindowEvents, WindowOptions } from "../contract/window.ts";
import { Emitter } from "../emitter.ts";
import { FakeMacWindow } from "./fake-mac.ts";
import { FakePage, type PageParts } from "./fake-page.ts";
import { Shown } from "./shown.ts";

export interface WindowParts extends Omit<PageParts, "window"> {
  mac: boolean;
  workArea: Rect;
  /** The window gained or lost the focus. */
  focusChanged(window: FakeWindow): void;
}

export class FakeWindow extends Emitter<WindowEvents> implements AppWindow {
  readonly options: WindowOptions;
  readonly page: FakePage;
  readonly mac?: FakeMacWindow;
  /** The menus that popped up in this window. */
  readonly menus = new Shown<FakeMenu>();
  background: string | null;
  destroyed = false;
  visible = false;
  focused = false;
  minimized = false;
  maximized = false;
  fullScreen = false;
  readonly #parts: WindowParts;
  #bounds: Rect;

  constructor(options: WindowOptions, parts: WindowParts) {
    super();
    this.options = options;
    this.#parts = parts;
    this.background = options.background ?? null;
    // The given bounds are spread last, so a position in them wins over the centred one. Without a
    // position, an 800 by 600 window in a 1920 by 1080 area at 0,0 lands at 560,240. The copy also
    // keeps `move` from changing the options.
    this.#bounds = { ...centred(options.bounds, parts.workArea), ...options.bounds };
    if (parts.mac) this.mac = new FakeMacWindow(options.look);
    this.page = new FakePage({ ...parts, window: this });
    if (options.showWhenLoaded) {
      const off = this.page.on("loaded", () => {
        off();
        this.show();
      });
    } else this.show();
  }

  get title(): string {
    const { title, titleFor } = this.options;
    // An empty page title falls back to the fixed one; when `titleFor` is absent or gives null or
    // undefined, the page's own title stands.
    return this.page.title === "" ? title : (titleFor?.(this.page.title) ?? this.page.title);
  }

  show(): void {
    if (this.destroyed) return;
    this.visible = true;
    this.minimized = false;
    this.focus();
  }

  hide(): void {
    if (this.destroyed) return;
    this.visible = false;
    this.blur();
    // `blur` returns early for a window without focus, so the event is queued here too; a focused
    // window emits it twice.
    this.#later("lookChange");
  }

  maximize(): void {
    this.setMaximized(true);
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.visible = false;
    this.blur();
    // The flags change at once, but "closed" comes after the caller's code has run on. The
    // "lookChange" that `blur` queued still goes out before it.
    queueMicrotask(() => {
      this.page.close();
      this.emit("closed");
    });
  }

  normalBounds(): Rect {
    return { ...this.#bounds };
  }

  contentSize(): Size {
    // Maximizing and full screen leave `#bounds` alone, so `normalBounds` keeps the size to return
    // to while this gives the work area's.
    const { width, height } = this.maximized || this.fullScreen ? this.#parts.workArea : this.#bounds;
    return { width, height };
  }

  setBackground(color: string): void {
    this.background = color;
  }

  popUpMenu(
    items: { label: string; enabled: boolean }[],
    at: Point,
  ): { chosen: Promise<number | null>; close(): void } {
    const menu = new FakeMenu(items, at);
    this.menus.add(menu);
    return menu;
  }

  // What the person does with the window.

  /** Presses the close button. */
  close(): void {
    // A truthy result of `emit` keeps the window open.
    if (!this.emit("closeRequest")) this.destroy();
  }

  /** Its engine crashes. */
  crash(): void {
    // Read before `destroy`, whose `blur` would have cleared it by the time "closed" arrives.
    const { focused } = this;
    const off = this.on("closed", () => {
      off();
      this.emit("crashed", focused);
    });
    this.destroy();
  }

  focus(): void {
    if (this.focused) return;
    this.focused = true;
    this.#parts.focusChanged(this);
    this.#later("lookChange");
  }

  blur(): void {
    if (!this.focused) return;
    this.focused = false;
    this.#parts.focusChanged(this);
    this.#later("lookChange");
  }

  move(bounds: Partial<Rect>): void {
    Object.assign(this.#bounds, bounds);
    this.emit("boundsChange");
  }

  minimize(): void {
    this.minimized = true;
    this.blur();
  }

  setMaximized(maximized: boolean): void {
    if (this.destroyed || this.maximized === maximized) return;
    this.maximized = maximized;
    this.#later("maximizedChange");
  }

  setFullScreen(fullScreen: boolean): void {
    this.fullScreen = fullScreen;
    this.emit("fullScreenChange");
  }

  /** The real system tells of a change only after the call that made it. */
  #later(event: "lookChange" | "maximizedChange"): void {
    queueMicrotask(() => this.emit(event));
  }
}

class FakeMenu {
  readonly items: { label: string; enabled: boolean }[];
  readonly at: Point;
  readonly chosen: Promise<number | null>;
  readonly #settle: (index: number | null) => void;

  constructor(items: { label: string; enabled: boolean }[], at: Point) {
    const { promise, resolve } = Promise.withResolvers<number | null>();
    this.items = items;
    this.at = at;
    this.chosen = promise;
    // A promise settles once, so closing the menu after a choice changes nothing.
    this.#settle = resolve;
  }

  choose(label: string): void {
    // The index counts disabled items too: with a disabled "Cut" before "Copy", choosing "Copy"
    // gives 1.
    const index = this.items.findIndex((item) => item.label === label && item.enabled);
    if (index === -1) throw new Error(`The menu doesn't offer "${label}"`);
    this.#settle(index);
  }

  /** By the desktop, or by a click beside it. */
  close(): void {
    this.#settle(null);
  }
}

function centred(size: Size, area: Rect): Point {
  return {
    x: area.x + Math.round((area.width - size.width) / 2),
    y: area.y + Math.round((area.height - size.height) / 2),
  };
}
