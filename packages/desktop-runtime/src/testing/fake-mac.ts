/*
 * Keeps what the desktop asks of a Mac's dock, updater and windows in plain fields, where a test
 * reads it; nothing is downloaded or installed. The application holds one dock and one updater for
 * its whole life. Setters just store the newest value, and of these methods `setZoom` alone raises
 * an event.
 */
import type { Point } from "../contract/geometry.ts";
import type {
  MacApplication,
  MacApplicationEvents,
  MacUpdater,
  MacUpdaterEvents,
  MacWindow,
  MacWindowEvents,
} from "../contract/mac.ts";
import { Emitter } from "../emitter.ts";

export class FakeMacApplication extends Emitter<MacApplicationEvents> implements MacApplication {
  readonly dock = new FakeDock();
  readonly updater = new FakeMacUpdater();
}

class FakeDock {
  visible = true;
  text = "";

  async show(): Promise<void> {
    this.visible = true;
  }

  hide(): void {
    this.visible = false;
  }

  badge(text: string): void {
    this.text = text;
  }
}

class FakeMacUpdater extends Emitter<MacUpdaterEvents> implements MacUpdater {
  feed: string | null = null;
  checks = 0;
  /** Whether the application was handed over to the installer. */
  installing = false;

  setFeed(url: string): void {
    this.feed = url;
  }

  check(): void {
    // The check has no outcome of its own: a test sees the count and raises the updater's event
    // itself.
    this.checks++;
  }

  quitAndInstall(): void {
    this.installing = true;
  }
}

export class FakeMacWindow extends Emitter<MacWindowEvents> implements MacWindow {
  material: "menu" | null;
  buttons: Point | null;
  #zoom = 1;

  constructor(look: { material?: "menu"; buttons?: Point } = {}) {
    super();
    this.material = look.material ?? null;
    this.buttons = look.buttons ?? null;
  }

  zoomFactor(): number {
    return this.#zoom;
  }

  setMaterial(material: "menu" | null): void {
    this.material = material;
  }

  placeButtons(at: Point): void {
    this.buttons = at;
  }

  /** The person zooms the page. */
  setZoom(factor: number): void {
    // Stored before the event, so a listener that calls `zoomFactor` gets the new value.
    this.#zoom = factor;
    this.emit("zoomChange");
  }
}
