import type { Power, PowerEvents } from "../contract/power.ts";
import { Emitter } from "../emitter.ts";

export class FakePower extends Emitter<PowerEvents> implements Power {
  /** The ids of the blockers that keep the system awake. */
  readonly blockers = new Set<number>();
  #lastBlocker = 0;
  #battery = false;

  onBattery(): boolean {
    return this.#battery;
  }

  /** The person pulls the plug, or puts it back. */
  setBattery(on: boolean): void {
    this.#battery = on;
    this.emit("sourceChange");
  }

  startBlocker(): number {
    this.blockers.add(++this.#lastBlocker);
    return this.#lastBlocker;
  }

  isBlocking(id: number): boolean {
    return this.blockers.has(id);
  }

  stopBlocker(id: number): void {
    this.blockers.delete(id);
  }
}
