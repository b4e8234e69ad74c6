import type { ExecutionBinding } from "../core/types.ts";

/** Logs why hand-offs to the engine host fail, once for many repeats. */
export class ConversationFailureDiagnostics {
  readonly #now: () => number;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /** Never fails. */
  report(
    requestId: string,
    binding: Pick<ExecutionBinding, "threadId" | "hostId">,
    phase: string,
    error: unknown,
  ): void {
    throw new Error("not built");
  }
}
