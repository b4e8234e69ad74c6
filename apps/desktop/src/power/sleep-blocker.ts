import type { Power } from "@quillmoor/desktop-runtime/contract/power";

/** Keeps the system awake for one reason; the screen may sleep. */
export class SleepBlocker {
  readonly #power: Power;
  #id: number | null = null;

  constructor(power: Power) {
    this.#power = power;
  }

  /** Whether the system really stays awake: it may have refused, or ended it. */
  get held(): boolean {
    return this.#id !== null && this.#power.isBlocking(this.#id);
  }

  hold(): void {
    if (!this.held) this.#id = this.#power.startBlocker();
  }

  release(): void {
    if (this.#id !== null && this.held) this.#power.stopBlocker(this.#id);
    this.#id = null;
  }
}
