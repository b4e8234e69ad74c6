import type { NativeTerminal } from "./native-terminal.ts";
import { hasEnded } from "./native-terminal.ts";

const TURN_MS = 20;
/** Fewer would give a peer more time, and let one that never reads hold up everybody's output for longer. */
const AT_A_TIME = 4;

/**
 * Lets terminals rest while somebody who gets their output falls behind. They go on a few at a time, so that many print
 * no faster than those few, and all at once when everybody has caught up.
 */
export class OutputTurns {
  readonly #peersLag: () => boolean;
  /** The one that has rested longest is the first. */
  readonly #resting = new Set<NativeTerminal>();
  #timer: NodeJS.Timeout | undefined;

  constructor(peersLag: () => boolean) {
    this.#peersLag = peersLag;
  }

  afterOutput(terminal: NativeTerminal): void {
    if (!this.#mustRest(terminal)) return;
    terminal.pause();
    this.#resting.add(terminal);
    this.#timer ??= setTimeout(() => this.#goOn(), TURN_MS);
  }

  #goOn(): void {
    const resting = [...this.#resting];
    for (const terminal of resting.filter((terminal, place) => place < AT_A_TIME || !this.#mustRest(terminal))) {
      this.#resting.delete(terminal);
      terminal.resume();
    }
    this.#timer = this.#resting.size > 0 ? setTimeout(() => this.#goOn(), TURN_MS) : undefined;
  }

  /** What a program that has ended still left unread would be thrown away meanwhile. */
  #mustRest(terminal: NativeTerminal): boolean {
    return this.#peersLag() && !hasEnded(terminal.pid);
  }
}
