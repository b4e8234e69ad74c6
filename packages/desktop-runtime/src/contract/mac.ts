import type { Emits } from "./events.ts";
import type { Point } from "./geometry.ts";

export interface MacApplication extends Emits<{ activate(): void; openUrl(url: string): void }> {
  dock: { show(): Promise<void>; hide(): void; badge(text: string): void };
  updater: MacUpdater;
}

export interface MacUpdater extends Emits<{ downloaded(): void; none(): void; error(error: Error): void }> {
  setFeed(url: string): void;
  check(): void;
  quitAndInstall(): void;
}

export interface MacWindow extends Emits<{ rotate(degrees: number): void; zoomChange(): void }> {
  zoomFactor(): number;
  setMaterial(material: "menu" | null): void;
  placeButtons(at: Point): void;
}
