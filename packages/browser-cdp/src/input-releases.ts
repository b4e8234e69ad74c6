import { type BrowserAutomationError, failure } from "./automation-errors.ts";
import type { GuestCdpOwner } from "./channel/guest-cdp-owner.ts";
import { fulfilledWithin } from "./fulfilled-within.ts";

/** Lets go of pressed buttons and keys. */
export class InputReleases {
  readonly #transport: Pick<GuestCdpOwner, "send">;
  readonly #unconfirmed = new Set<Promise<void>>();

  constructor(transport: Pick<GuestCdpOwner, "send">) {
    this.#transport = transport;
  }

  /** Whether something may still be pressed, so that the next click could be a drag. */
  get uncertain(): boolean {
    return this.#unconfirmed.size > 0;
  }

  /** Fails when the page doesn't confirm it in 2 s; a busy page may do so later. */
  async send(method: string, params: object, sessionId: string | undefined): Promise<void> {
    const confirmed = this.#transport.send(method, params, sessionId, { timeoutMs: 60_000 }).then(
      () => {},
      (error: BrowserAutomationError) => {
        // With its frame, what was pressed in it has gone.
        if (error.code !== "STALE_TARGET") throw error;
      },
    );
    this.#unconfirmed.add(confirmed);
    confirmed.then(
      () => this.#unconfirmed.delete(confirmed),
      () => {},
    );
    if (await fulfilledWithin(2_000, confirmed)) return;
    throw failure("CDP_TIMEOUT", `Browser command timed out: ${method}`, "unknown");
  }
}
