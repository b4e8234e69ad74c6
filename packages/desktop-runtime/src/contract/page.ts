import type { DebuggerChannel } from "./debugger-channel.ts";
import type { Emits, Veto } from "./events.ts";
import type { Point } from "./geometry.ts";
import type { Partition } from "./partition.ts";
import type { AppWindow } from "./window.ts";

export interface PageEvents {
  /** Another document has arrived for the main frame; the old one is still there. `sent` unless the page went by itself. */
  navigationStart(sent: boolean): void;
  /** The page or a redirect wants the main frame there; prevented, the old document stays. */
  navigate(url: string): Veto;
  /** Always refused; this only tells of it, also when nobody has clicked anything. */
  newWindow(request: { url: string; background: boolean }): void;
  /** A document is there, or has finished loading. */
  loaded(): void;
  rendererGone(): void;
  destroyed(): void;
  /**
   * The page has a new `<quillmoor-guest partition src>`. Unless prevented, it becomes a guest: the element's attributes
   * `guest-id`, `guest-url` and `guest-title` tell the page of it, and the events "guest-back", "guest-forward" and
   * "guest-reload" on the element do what they say. A later `src` is asked for with the guest's `navigate`; when the guest
   * is gone, because its engine has ended, it is a request for another one, and so is "guest-reload". The element hears
   * "guest-closed" when the guest has closed itself, or after "guest-close", unless it has warned the person of unsaved work
   * and they stay. It hears "guest-file-refused" when the guest wanted to save a file, or to have one.
   */
  guestRequest(guest: { partition: string; src: string }): Veto;
  /** Before its src loads. */
  guestAttached(guest: Page): void;
  /** For a guest: the pointer moves over it; told before the guest's document gets it. */
  pointer(at: Point & { leave: boolean }): void;
  /** For a guest: the person, or an agent, presses a mouse button or a key in it. */
  press(): void;
}

/** The web page of a window, or a guest inside one. */
export interface Page extends Emits<PageEvents> {
  /** Positive, never used again in this process, also that of a guest. */
  readonly id: number;
  /** Null for a guest. */
  readonly window: AppWindow | null;
  readonly partition: Partition;
  readonly debugger: DebuggerChannel;
  readonly destroyed: boolean;
  /** Whether the main frame is loading. */
  readonly loading: boolean;
  /** For a guest: whether its element is the active one. */
  readonly focused: boolean;
  /** False while an agent works in it: then it draws unseen, and asks the person nothing. */
  backgroundThrottling: boolean;
  url(): string;
  /** Done when the page has loaded, or a redirect was prevented; fails when that fails or the page is gone. */
  load(url: string): Promise<void>;
  reload(): void;
  /** To the bridge script; nothing once destroyed. */
  send(channel: string, value?: unknown): void;
}
