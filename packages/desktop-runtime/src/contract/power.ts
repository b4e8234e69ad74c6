import type { Emits } from "./events.ts";

export interface Power extends Emits<{ sourceChange(): void; resume(): void }> {
  onBattery(): boolean;
  /** The system stays awake, the screen may sleep. */
  startBlocker(): number;
  isBlocking(id: number): boolean;
  stopBlocker(id: number): void;
}
