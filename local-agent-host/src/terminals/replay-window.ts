import { TERMINAL_RESOURCE_LIMITS } from "./terminal-limits.ts";
import type { ProcessOutputDelta } from "./terminal-protocol.ts";

/** Half a frame: a reply that holds the whole window can always be sent. */
const JSON_BYTES = 2 * 1024 * 1024;

/** The newest output of a session, in numbered pieces; whoever comes back to the terminal reads on from there. */
export class ReplayWindow {
  readonly #processHandle: string;
  /** A piece's JSON without its number and its output. */
  readonly #emptyBytes: number;
  /** As bytes, which the garbage collector needn't move: kept as texts, they would halve the speed of output. */
  readonly #pieces = new Map<number, Buffer>();
  #oldest = 1;
  #newest = 0;
  #base64Bytes = 0;
  #jsonBytes = 0;

  constructor(processHandle: string) {
    this.#processHandle = processHandle;
    this.#emptyBytes = Buffer.byteLength(JSON.stringify(this.#delta(0, Buffer.alloc(0)))) - "0".length;
  }

  /** The number of the last piece, or 0. */
  get newest(): number {
    return this.#newest;
  }

  add(piece: Buffer): ProcessOutputDelta {
    this.#newest += 1;
    this.#pieces.set(this.#newest, piece);
    this.#count(this.#newest, 1);
    while (this.#base64Bytes > TERMINAL_RESOURCE_LIMITS.outputBase64Bytes || this.#jsonBytes > JSON_BYTES) {
      this.#count(this.#oldest, -1);
      this.#pieces.delete(this.#oldest);
      this.#oldest += 1;
    }
    return this.#delta(this.#newest, piece);
  }

  after(sequence: number): ProcessOutputDelta[] {
    const deltas: ProcessOutputDelta[] = [];
    for (let next = Math.max(sequence + 1, this.#oldest); next <= this.#newest; next += 1) {
      deltas.push(this.#delta(next, this.#pieces.get(next)!));
    }
    return deltas;
  }

  /** Whether pieces after this one are lost already. */
  isTruncatedAfter(sequence: number): boolean {
    return sequence < this.#oldest - 1;
  }

  #delta(sequence: number, piece: Buffer): ProcessOutputDelta {
    return { processHandle: this.#processHandle, sequence, stream: "stdout", deltaBase64: piece.toString("base64") };
  }

  #count(sequence: number, sign: 1 | -1): void {
    const base64Bytes = Math.ceil(this.#pieces.get(sequence)!.length / 3) * 4;
    this.#base64Bytes += sign * base64Bytes;
    this.#jsonBytes += sign * (this.#emptyBytes + String(sequence).length + base64Bytes);
  }
}
