import { isProtocolFailure } from "../../ledger/execution-state.ts";
import { BoundedMap } from "../core/bounded-map.ts";

/** How reading the engine host's receipt of a request goes. Only "ready" stands alone. */
export interface ReceiptRetryStatus {
  readonly state: "ready" | "waiting" | "recovery_required";
  readonly reason?: "authority" | "protocol" | "unavailable";
  readonly failures?: number;
  readonly lastAttemptAt?: number;
  readonly nextAttemptAt?: number;
}

type FailureClass = NonNullable<ReceiptRetryStatus["reason"]>;

const MAX_HELD = 4096;
const MAX_COUNT = 1000;
const RECOVERY_MS = 300_000;

/** How long to leave the engine host alone about a request whose receipt it failed to give. */
export class ReceiptReconciliation {
  readonly #now: () => number;
  /** In the order of each request's last failure. */
  readonly #failures = new BoundedMap<string, Required<ReceiptRetryStatus>>(MAX_HELD);

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  status(id: string): ReceiptRetryStatus {
    return { state: "ready", ...this.#failures.get(id) };
  }

  canAttempt(id: string): boolean {
    const failure = this.#failures.get(id);
    if (!failure) return true;
    const now = this.#now();
    // A failure from later than now was noted before the clock was put back, and tells nothing of the wait.
    return failure.nextAttemptAt <= now || failure.lastAttemptAt > now;
  }

  succeeded(id: string): void {
    this.#failures.delete(id);
  }

  failed(id: string, error: unknown): ReceiptRetryStatus {
    const reason = failureClass(error);
    const last = this.#failures.get(id);
    const failures = last?.reason === reason ? Math.min(last.failures + 1, MAX_COUNT) : 1;
    const needsRecovery = failures >= (reason === "unavailable" ? 8 : 3);
    const lastAttemptAt = this.#now();
    const delay = needsRecovery ? RECOVERY_MS : retryDelay(reason, failures);
    this.#failures.delete(id);
    this.#failures.set(id, {
      state: needsRecovery ? "recovery_required" : "waiting",
      reason,
      failures,
      lastAttemptAt,
      nextAttemptAt: lastAttemptAt + delay,
    });
    return this.status(id);
  }
}

function failureClass(error: unknown): FailureClass {
  const { code, status } = Object(error);
  if ([code, status].some((value) => value === 401 || value === 403)) return "authority";
  return isProtocolFailure(code) ? "protocol" : "unavailable";
}

/** A host that is away may be back at once; a refusal rarely changes by itself. */
function retryDelay(reason: FailureClass, failures: number): number {
  return reason === "unavailable" ? Math.min(30_000, 1000 * 2 ** (failures - 1)) : 30_000 * failures;
}
