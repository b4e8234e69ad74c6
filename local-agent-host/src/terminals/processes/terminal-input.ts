import { writeSync } from "node:fs";
import { isFileError } from "@quillmoor/private-files/private-files";
import type { NativeTerminal } from "./native-terminal.ts";

const FIRST_WAIT_MS = 1;
const LONGEST_WAIT_MS = 10;
/** About what a terminal takes at once. */
const PIECE_BYTES = 4096;

/**
 * Types into a terminal, in order, as fast as its program reads. The package's own `write` would keep a core busy until
 * the program does, and type what is left into the next terminal when it ends.
 */
export class TerminalInput {
  readonly #terminal: NativeTerminal;
  #waiting: Uint8Array[] = [];
  #timer: NodeJS.Timeout | undefined;
  #waitMs = FIRST_WAIT_MS;

  constructor(terminal: NativeTerminal) {
    this.#terminal = terminal;
    terminal.on("close", () => this.#drop());
  }

  write(bytes: Buffer): void {
    if (process.platform === "win32") {
      // Consoles take text only.
      this.#terminal.write(bytes.toString());
      return;
    }
    if (bytes.length === 0) return;
    this.#append(bytes);
    if (this.#timer === undefined) this.#type();
  }

  /** Joins short pieces. One by one, a hundred thousand letters would keep all other terminals waiting for seconds. */
  #append(bytes: Buffer): void {
    const last = this.#waiting.at(-1);
    if (last === undefined || last.length + bytes.length > PIECE_BYTES) this.#waiting.push(bytes);
    else this.#waiting.splice(-1, 1, Buffer.concat([last, bytes]));
  }

  #type(): void {
    this.#timer = undefined;
    try {
      while (this.#waiting.length > 0) this.#typeNext();
    } catch (error) {
      // Whatever else fails, nobody could mend it, and thrown from the timer it would end every terminal.
      if (isFileError(error, "EAGAIN")) this.#typeLater();
      else this.#drop();
    }
  }

  #typeNext(): void {
    if (this.#terminal._socket.destroyed) throw new Error("The terminal is closed");
    const next = this.#waiting[0]!;
    const typed = writeSync(this.#terminal.fd, next);
    if (typed === next.length) this.#waiting.shift();
    else this.#waiting[0] = next.subarray(typed);
    this.#waitMs = FIRST_WAIT_MS;
  }

  #typeLater(): void {
    this.#timer = setTimeout(() => this.#type(), this.#waitMs);
    this.#waitMs = Math.min(this.#waitMs * 2, LONGEST_WAIT_MS);
  }

  #drop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#waiting = [];
  }
}
