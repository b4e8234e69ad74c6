import type { Emits, Veto } from "./events.ts";
import type { Point, Rect, Size } from "./geometry.ts";
import type { MacWindow } from "./mac.ts";
import type { Page } from "./page.ts";
import type { Partition } from "./partition.ts";

export interface WindowOptions {
  title: string;
  /** The window's title for each title of the page. */
  titleFor?(pageTitle: string): string;
  /** Without a place, centred. */
  bounds: Size & Partial<Point>;
  minimumSize?: Size;
  background?: string;
  /** Else at once. With Wayland, always at once. */
  showWhenLoaded?: boolean;
  /** A window that is shown when it has loaded stays above this one. Not with Wayland. */
  parent?: AppWindow;
  partition: Partition;
  /** Only a page with a bridge can have guests. */
  bridgeScript?: string;
  /** macOS and Windows. */
  look?: {
    material?: "menu";
    buttons?: Point;
    overlay?: { color: string; symbolColor: string; height: number };
    acceptFirstClick?: boolean;
    elasticScroll?: boolean;
  };
}

export interface WindowEvents {
  closeRequest(): Veto;
  /** Once, when it is gone. */
  closed(): void;
  /** After `closed`: it went because its engine has crashed. Tells whether it had the focus then. */
  crashed(focused: boolean): void;
  /** Gained or lost the focus, was shown or hidden. */
  lookChange(): void;
  /** Moved or resized. */
  boundsChange(): void;
  maximizedChange(): void;
  fullScreenChange(): void;
}

export interface AppWindow extends Emits<WindowEvents> {
  readonly page: Page;
  readonly destroyed: boolean;
  readonly visible: boolean;
  readonly focused: boolean;
  readonly minimized: boolean;
  readonly maximized: boolean;
  readonly fullScreen: boolean;
  readonly mac?: MacWindow;
  /** Restores, shows, focuses. */
  show(): void;
  hide(): void;
  maximize(): void;
  /** Asks nobody. `destroyed` holds at once, the events follow. */
  destroy(): void;
  /** When neither maximised nor minimised. */
  normalBounds(): Rect;
  contentSize(): Size;
  setBackground(color: string): void;
  popUpMenu(items: { label: string; enabled: boolean }[], at: Point): { chosen: Promise<number | null>; close(): void };
}
