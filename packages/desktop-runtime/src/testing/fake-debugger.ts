import type { DebuggerChannel, DebuggerEvents } from "../contract/debugger-channel.ts";
import { Emitter } from "../emitter.ts";

interface SentCommand {
  method: string;
  params: object | undefined;
  sessionId: string | undefined;
}

type Reply = (params: never, sessionId: string | undefined) => unknown;

/**
 * The debugger of a page, to be scripted: `reply` says what a command gives. A reply that throws fails the command, a
 * promise that stays open leaves it unanswered. The page itself answers `Runtime.evaluate`, every other command gives `{}`.
 */
export class FakeDebugger extends Emitter<DebuggerEvents> implements DebuggerChannel {
  readonly sent: SentCommand[] = [];
  readonly #replies = new Map<string, Reply>();
  readonly #open = new Set<(error: Error) => void>();
  #attached = false;

  get attached(): boolean {
    return this.#attached;
  }

  attach(_version: "1.3"): void {
    if (this.#attached) throw new Error("The debugger is already attached");
    this.#attached = true;
  }

  detach(): void {
    if (!this.#attached) return;
    this.#attached = false;
    this.failOpen("The debugger was detached");
    this.emit("detached");
  }

  async send(method: string, params?: object, sessionId?: string): Promise<unknown> {
    if (!this.#attached) throw new Error("The debugger is not attached");
    this.sent.push({ method, params, sessionId });
    const { promise: failed, reject } = Promise.withResolvers<never>();
    this.#open.add(reject);
    try {
      const reply = this.#replies.get(method)?.(params as never, sessionId);
      return (await Promise.race([failed, reply])) ?? {};
    } finally {
      this.#open.delete(reject);
    }
  }

  /** Fails the commands that are under way. */
  failOpen(reason: string): void {
    for (const fail of this.#open) fail(new Error(reason));
  }

  reply(method: string, reply: Reply): void {
    this.#replies.set(method, reply);
  }
}
