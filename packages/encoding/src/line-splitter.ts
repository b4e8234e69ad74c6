const LINE_FEED = 0x0a;
const FIRST_ROOM = 4096;

/** Cuts a stream of bytes into its lines, and looks at each byte once, however small the pieces arrive. */
export class LineSplitter {
  #room = Buffer.alloc(0);
  #held = 0;

  /** How many bytes wait for the end of their line. */
  get held(): number {
    return this.#held;
  }

  /** The lines that this piece completes, without their line feeds. A line may be a view of the piece. */
  push(piece: Uint8Array): Buffer[] {
    const bytes = Buffer.from(piece.buffer, piece.byteOffset, piece.byteLength);
    const lines: Buffer[] = [];
    let start = 0;
    for (let end = bytes.indexOf(LINE_FEED); end !== -1; end = bytes.indexOf(LINE_FEED, start)) {
      lines.push(this.#complete(bytes.subarray(start, end)));
      start = end + 1;
    }
    if (start < bytes.length) this.#hold(bytes.subarray(start));
    return lines;
  }

  #complete(end: Buffer): Buffer {
    if (this.#held === 0) return end;
    this.#hold(end);
    const line = this.#room.subarray(0, this.#held);
    // The line belongs to the caller now, and a long one mustn't keep its room for as long as the stream lives.
    this.#room = Buffer.alloc(0);
    this.#held = 0;
    return line;
  }

  #hold(bytes: Buffer): void {
    const needed = this.#held + bytes.length;
    if (needed > this.#room.length) {
      const room = Buffer.allocUnsafe(Math.max(needed, this.#room.length * 2, FIRST_ROOM));
      this.#room.copy(room, 0, 0, this.#held);
      this.#room = room;
    }
    bytes.copy(this.#room, this.#held);
    this.#held = needed;
  }
}
