import type { Emits } from "./events.ts";
import type { Point } from "./geometry.ts";

export interface MacApplicationEvents {
  activate(): void;
  openUrl(url: string): void;
}

export interface MacApplication extends Emits<MacApplicationEvents> {
  dock: { show(): Promise<void>; hide(): void; badge(text: string): void };
  updater: MacUpdater;
}

export interface MacUpdaterEvents {
  downloaded(): void;
  none(): void;
  error(error: Error): void;
}

export interface MacUpdater extends Emits<MacUpdaterEvents> {
  setFeed(url: string): void;
  check(): void;
  quitAndInstall(): void;
}

export interface MacWindowEvents {
  rotate(degrees: number): void;
  zoomChange(): void;
}

export interface MacWindow extends Emits<MacWindowEvents> {
  zoomFactor(): number;
  setMaterial(material: "menu" | null): void;
  placeButtons(at: Point): void;
}
