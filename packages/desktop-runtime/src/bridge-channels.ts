import type { Bridge, Caller, Port } from "./contract/bridge.ts";
import type { Off } from "./contract/events.ts";

type Handler = Parameters<Bridge["handle"]>[1];
type Receiver = Parameters<Bridge["receive"]>[1];
type Answer = Parameters<Bridge["answer"]>[1];

/** What the desktop has registered for its pages, and the way in for what a page sends. */
export class BridgeChannels implements Bridge {
  readonly #handlers = new Map<string, Handler>();
  readonly #receivers = new Map<string, Receiver>();
  readonly #answers = new Map<string, Answer>();

  handle(channel: string, handler: Handler): Off {
    register(this.#handlers, channel, handler);
    return () => void this.#handlers.delete(channel);
  }

  receive(channel: string, receiver: Receiver): void {
    register(this.#receivers, channel, receiver);
  }

  answer(channel: string, answer: Answer): void {
    register(this.#answers, channel, answer);
  }

  async invoke(caller: Caller, channel: string, args: unknown[]): Promise<unknown> {
    return find(this.#handlers, channel)(caller, ...args);
  }

  post(caller: Caller, channel: string, value: unknown, ports: Port[]): void {
    this.#receivers.get(channel)?.(caller, value, ports);
  }

  ask(caller: Caller, channel: string): unknown {
    return find(this.#answers, channel)(caller);
  }
}

function register<Entry>(entries: Map<string, Entry>, channel: string, entry: Entry): void {
  if (entries.has(channel)) throw new Error(`The channel ${channel} is already taken`);
  entries.set(channel, entry);
}

function find<Entry>(entries: Map<string, Entry>, channel: string): Entry {
  const entry = entries.get(channel);
  if (entry === undefined) throw new Error(`Nothing answers on the channel ${channel}`);
  return entry;
}
