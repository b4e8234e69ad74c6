import { TERMINAL_RESOURCE_LIMITS } from "./terminal-limits.ts";
import type { ProcessOutputDelta } from "./terminal-protocol.ts";

/** Half a frame: a reply that holds the whole window can always be sent. */
const JSON_BYTES = 2 * 1024 * 1024;

/** The newest output of a session, in numbered pieces; whoever comes back to the terminal reads on from there. */
export class ReplayWindow {
  readonly #processHandle: string;
  /** A piece's JSON without its number and its output. */
  readonly #frameBytes: number;
  readonly #pieces = new Map<number, ProcessOutputDelta>();
  #oldest = 1;
  #newest = 0;
  #base64Bytes = 0;
  #jsonBytes = 0;

  constructor(processHandle: string) {
    this.#processHandle = processHandle;
    const empty = { processHandle, sequence: 0, stream: "stdout", deltaBase64: "" };
    this.#frameBytes = Buffer.byteLength(JSON.stringify(empty));
  }

  /** The number of the last piece, or 0. */
  get newest(): number {
    return this.#newest;
  }

  add(deltaBase64: string): ProcessOutputDelta {
    this.#newest += 1;
    const piece: ProcessOutputDelta = {
      processHandle: this.#processHandle,
      sequence: this.#newest,
      stream: "stdout",
      deltaBase64,
    };
    this.#pieces.set(this.#newest, piece);
    this.#count(piece, 1);
    while (this.#base64Bytes > TERMINAL_RESOURCE_LIMITS.outputBase64Bytes || this.#jsonBytes > JSON_BYTES) {
      this.#count(this.#pieces.get(this.#oldest)!, -1);
      this.#pieces.delete(this.#oldest);
      this.#oldest += 1;
    }
    return piece;
  }

  after(sequence: number): ProcessOutputDelta[] {
    const pieces: ProcessOutputDelta[] = [];
    for (let next = Math.max(sequence + 1, this.#oldest); next <= this.#newest; next += 1) {
      pieces.push(this.#pieces.get(next)!);
    }
    return pieces;
  }

  /** Whether pieces after this one are lost already. */
  isTruncatedAfter(sequence: number): boolean {
    return sequence < this.#oldest - 1;
  }

  #count({ sequence, deltaBase64 }: ProcessOutputDelta, sign: 1 | -1): void {
    this.#base64Bytes += sign * deltaBase64.length;
    this.#jsonBytes += sign * (this.#frameBytes + String(sequence).length + deltaBase64.length);
  }
}
