import type { ReceiptRetryStatus } from "../core/types.ts";

/** How long to leave the engine host alone about a request whose receipt it failed to give. */
export class ReceiptReconciliation {
  readonly #now: () => number;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  status(id: string): ReceiptRetryStatus {
    throw new Error("not built");
  }

  canAttempt(id: string): boolean {
    throw new Error("not built");
  }

  succeeded(id: string): void {
    throw new Error("not built");
  }

  failed(id: string, error: unknown): ReceiptRetryStatus {
    throw new Error("not built");
  }
}
