import type { Socket } from "node:net";
import { utf8ByteLength } from "@quillmoor/encoding/digests";
import { LineSplitter } from "@quillmoor/encoding/line-splitter";

/** The longest frame, with its line feed, and the most text that may wait to be read. */
export const MAX_DAEMON_FRAME_BYTES = 64 * 1024 * 1024;

/** How long a closed channel lets the other side take what was sent to it: while something still moves, and in all. */
const LAST_WORDS_SILENCE_MS = 1000;
const LAST_WORDS_MS = 10_000;

type MessageListener = (frame: unknown) => void;
type CloseListener = (error: Error | null) => void;

/**
 * One JSON value a line, both ways, over a connection that may still be connecting.
 *
 * What arrives while nobody listens waits for the first listener, and the connection's end is told only behind it. So a
 * channel can be handed on without losing a frame. Listeners are never called before the call that adds them returns.
 */
export class DaemonJsonLineChannel {
  readonly #socket: Socket;
  readonly #splitter = new LineSplitter();
  readonly #messageListeners = new Set<MessageListener>();
  readonly #closeListeners = new Set<CloseListener>();
  /** What arrived while nobody listened, uncut: millions of short lines would take many times their bytes. */
  readonly #pieces: Buffer[] = [];
  #lines: Buffer[] = [];
  #nextLine = 0;
  /** The bytes of all lines that no listener has heard yet, complete or not. */
  #pendingBytes = 0;
  /** Set once nothing more will arrive. */
  #end: { readonly error: Error | null } | undefined;
  /** Set once the owner is done with the channel. */
  #closed = false;

  constructor(socket: Socket) {
    this.#socket = socket;
    socket.on("data", (piece: Buffer) => this.#receive(piece));
    socket.on("end", () => this.#finish(null));
    // Stays for as long as the socket lives: an error without a listener would end the process.
    socket.on("error", (error) => this.#finish(error));
    socket.on("close", () => this.#finish(null));
  }

  /** Writes one frame behind those before it. */
  send(frame: object): void {
    if (this.#closed || this.#end || this.#socket.destroyed) throw new Error("Quillmoor Daemon IPC channel is closed");
    const line = `${JSON.stringify(frame)}\n`;
    // No character takes more than three bytes, so few frames need to be measured.
    if (line.length * 3 > MAX_DAEMON_FRAME_BYTES && utf8ByteLength(line) > MAX_DAEMON_FRAME_BYTES) {
      throw new Error("Quillmoor Daemon IPC frame exceeds the maximum size");
    }
    this.#socket.write(line);
  }

  subscribeMessage(listener: MessageListener): () => void {
    this.#messageListeners.add(listener);
    queueMicrotask(() => this.#deliver());
    return () => this.#messageListeners.delete(listener);
  }

  /** The listener hears once of an end that wasn't our doing: its error, or null for a clean one. */
  subscribeClose(listener: CloseListener): () => void {
    this.#closeListeners.add(listener);
    queueMicrotask(() => this.#tellEnd());
    return () => this.#closeListeners.delete(listener);
  }

  /** What was sent before still arrives. No listener is called any more. */
  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#hangUp();
  }

  /** Drops what hasn't been sent. No listener is called any more. */
  destroy(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#socket.destroy();
  }

  #receive(piece: Buffer): void {
    if (this.#closed || this.#end) return;
    this.#pendingBytes += piece.length;
    if (this.#pendingBytes > MAX_DAEMON_FRAME_BYTES) {
      this.#fail("Quillmoor Daemon IPC receive buffer exceeds the maximum size");
      return;
    }
    this.#pieces.push(piece);
    this.#deliver();
  }

  #deliver(): void {
    while (this.#messageListeners.size > 0 && !this.#closed && this.#hasUnread()) {
      const line = this.#lines[this.#nextLine++];
      if (line === undefined) {
        this.#lines = this.#splitter.push(this.#pieces.shift()!);
        this.#nextLine = 0;
        continue;
      }
      this.#pendingBytes -= line.length + 1;
      if (line.length > 0) this.#read(line);
    }
    this.#tellEnd();
  }

  #hasUnread(): boolean {
    return this.#nextLine < this.#lines.length || this.#pieces.length > 0;
  }

  #read(line: Buffer): void {
    let frame: unknown;
    try {
      frame = JSON.parse(line.toString());
    } catch {
      this.#fail("Quillmoor Daemon IPC received invalid JSON");
      return;
    }
    // A listener that this frame brings about waits for the next one.
    for (const listener of [...this.#messageListeners]) listener(frame);
  }

  #fail(message: string): void {
    this.#pieces.length = 0;
    this.#lines = [];
    this.#end = { error: new Error(message) };
    this.#socket.destroy();
    this.#tellEnd();
  }

  #finish(error: Error | null): void {
    if (this.#closed || this.#end) return;
    this.#end = { error };
    this.#hangUp();
    this.#tellEnd();
  }

  #tellEnd(): void {
    if (this.#closed || !this.#end || this.#hasUnread()) return;
    const listeners = [...this.#closeListeners];
    this.#closeListeners.clear();
    for (const listener of listeners) listener(this.#end.error);
  }

  /** Reads on for a while: a connection that is destroyed with unread data takes back what it has sent. */
  #hangUp(): void {
    if (this.#socket.destroyed) return;
    this.#socket.end();
    this.#socket.setTimeout(LAST_WORDS_SILENCE_MS, () => this.#socket.destroy());
    const timer = setTimeout(() => this.#socket.destroy(), LAST_WORDS_MS).unref();
    this.#socket.once("close", () => clearTimeout(timer));
  }
}
