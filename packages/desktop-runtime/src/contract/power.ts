import type { Emits } from "./events.ts";

export interface PowerEvents {
  sourceChange(): void;
  resume(): void;
}

export interface Power extends Emits<PowerEvents> {
  onBattery(): boolean;
  /** The system stays awake, the screen may sleep. */
  startBlocker(): number;
  isBlocking(id: number): boolean;
  stopBlocker(id: number): void;
}
