import type { Port, PortEvents } from "../contract/bridge.ts";
import { Emitter } from "../emitter.ts";
import { Shown } from "./shown.ts";

/**
 * The page's `MessageChannel`, without the threads and open handles of the real one: a message arrives in the next
 * microtask, and a port that a test forgets keeps no process alive.
 */
export class PageMessageChannel {
  readonly port1 = new PageMessagePort();
  readonly port2 = new PageMessagePort();

  constructor() {
    this.port1.join(this.port2);
    this.port2.join(this.port1);
  }
}

export class PageMessagePort extends EventTarget {
  /** What has arrived, for a test that waits for it. */
  readonly messages = new Shown<unknown>();
  #other: PageMessagePort | undefined;
  #onmessage: ((event: Event & { data: unknown }) => void) | null = null;
  readonly #waiting: unknown[] = [];
  #started = false;
  #closedHere = false;
  #closedThere = false;

  join(other: PageMessagePort): void {
    this.#other = other;
  }

  get closed(): boolean {
    return this.#closedHere || this.#closedThere;
  }

  get onmessage() {
    return this.#onmessage;
  }

  set onmessage(listener) {
    if (this.#onmessage !== null) this.removeEventListener("message", this.#onmessage as EventListener);
    this.#onmessage = listener;
    if (listener === null) return;
    this.addEventListener("message", listener as EventListener);
    this.start();
  }

  postMessage(value: unknown): void {
    const data = structuredClone(value);
    if (this.closed) return;
    queueMicrotask(() => this.#other?.receive(data));
  }

  start(): void {
    this.#started = true;
    queueMicrotask(() => this.#deliver());
  }

  close(): void {
    if (this.closed) return;
    this.#closedHere = true;
    queueMicrotask(() => this.#other?.end());
  }

  // What the other end calls.

  receive(data: unknown): void {
    this.#waiting.push(data);
    this.#deliver();
  }

  end(): void {
    if (this.#closedHere) return;
    this.#closedThere = true;
    this.dispatchEvent(new Event("close"));
  }

  #deliver(): void {
    while (this.#started && !this.#closedHere && this.#waiting.length > 0) {
      const data = this.#waiting.shift();
      this.messages.add(data);
      this.dispatchEvent(Object.assign(new Event("message"), { data }));
    }
  }
}

/** The desktop's end of a port that a page has sent. */
export class FakePort extends Emitter<PortEvents> implements Port {
  isBehind = false;
  readonly #port: PageMessagePort;
  #closed = false;

  constructor(port: PageMessagePort) {
    super();
    this.#port = port;
    port.addEventListener("message", (event) => {
      const message = asJson((event as Event & { data: unknown }).data);
      if (message !== undefined && !this.#closed) this.emit("message", message);
    });
    port.addEventListener("close", () => this.end());
  }

  start(): void {
    this.#port.start();
  }

  post(value: unknown): void {
    const message = asJson(value);
    if (message !== undefined) this.#port.postMessage(message);
  }

  close(): void {
    this.#closed = true;
    this.#port.close();
  }

  /** The page has closed its end, or is gone. */
  end(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.emit("closed");
  }
}

function asJson(value: unknown): unknown {
  if (typeof value === "string") return value;
  const text = JSON.stringify(value);
  return text === undefined ? undefined : JSON.parse(text);
}
