import { TERMINAL_RESOURCE_LIMITS } from "../terminal-limits.ts";
import type { ProcessOutputDelta } from "../terminal-protocol.ts";

/** What fits into the window when it is written in base64. */
const WINDOW_BYTES = (TERMINAL_RESOURCE_LIMITS.outputBase64Bytes / 4) * 3;
/** Half a frame: a reply that holds the whole window can always be sent. */
const JSON_BYTES = 2 * 1024 * 1024;
if (TERMINAL_RESOURCE_LIMITS.outputBase64Bytes > JSON_BYTES) {
  throw new RangeError("The kept output of a terminal doesn't fit into a reply");
}

/** The newest output of a session, in numbered pieces; whoever comes back to the terminal reads on from there. */
export class ReplayWindow {
  readonly #processHandle: string;
  /** A piece's JSON without its number and its output. */
  readonly #emptyBytes: number;
  /** A ring of the kept bytes. As objects of their own, pieces would keep the garbage collector busy. */
  readonly #bytes = Buffer.allocUnsafeSlow(WINDOW_BYTES);
  /** The lengths of the kept pieces by their numbers, the oldest first. */
  readonly #lengths = new Map<number, number>();
  /** Where the oldest kept piece begins and the newest one ends, in all output so far. */
  #begin = 0;
  #end = 0;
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
    this.#lengths.set(this.#newest, piece.length);
    this.#count(this.#newest, piece.length, 1);
    this.#dropOldest();
    const place = this.#end % WINDOW_BYTES;
    // What doesn't fit at the ring's end goes on at its beginning.
    const copied = piece.copy(this.#bytes, place);
    piece.copy(this.#bytes, 0, copied);
    this.#end += piece.length;
    return this.#delta(this.#newest, piece);
  }

  after(sequence: number): ProcessOutputDelta[] {
    const deltas: ProcessOutputDelta[] = [];
    let begin = this.#begin;
    for (const [number, length] of this.#lengths) {
      if (number > sequence) deltas.push(this.#delta(number, this.#read(begin, length)));
      begin += length;
    }
    return deltas;
  }

  /** Whether pieces after this one are lost already. */
  isTruncatedAfter(sequence: number): boolean {
    return sequence < this.#lost;
  }

  /** The number of the last piece that isn't kept any more, or 0. */
  get #lost(): number {
    return this.#newest - this.#lengths.size;
  }

  #dropOldest(): void {
    while (this.#base64Bytes > TERMINAL_RESOURCE_LIMITS.outputBase64Bytes || this.#jsonBytes > JSON_BYTES) {
      const oldest = this.#lost + 1;
      const length = this.#lengths.get(oldest)!;
      this.#count(oldest, length, -1);
      this.#lengths.delete(oldest);
      this.#begin += length;
    }
  }

  #read(begin: number, length: number): Buffer {
    const place = begin % WINDOW_BYTES;
    const piece = this.#bytes.subarray(place, place + length);
    return piece.length === length ? piece : Buffer.concat([piece, this.#bytes.subarray(0, length - piece.length)]);
  }

  #delta(sequence: number, piece: Buffer): ProcessOutputDelta {
    return { processHandle: this.#processHandle, sequence, stream: "stdout", deltaBase64: piece.toString("base64") };
  }

  #count(sequence: number, length: number, sign: 1 | -1): void {
    const base64Bytes = Math.ceil(length / 3) * 4;
    this.#base64Bytes += sign * base64Bytes;
    this.#jsonBytes += sign * (this.#emptyBytes + String(sequence).length + base64Bytes);
  }
}
