import type { ExecutionRequestRow, ExecutionState } from "../../ledger/ledger-rows.ts";

/** How far a request got, in the columns that the delivery writes. */
export type DeliveryProgress = Pick<ExecutionRequestRow, "state" | "reason" | "queue_id" | "turn_id">;

interface Pace {
  readonly progress: DeliveryProgress;
  /** How many passes in a row have left the request as they found it. */
  readonly unchanged: number;
  readonly notedAt: number;
  readonly dueAt: number;
}

const MAX_HELD = 4096;
const SHORTEST_MS = 500;
/** The longest wait in each state that only the engine host can end. */
const LONGEST_MS: Partial<Record<ExecutionState, number>> = { queued: 5000, submitted: 5000, unknown: 30_000 };

/** Lets the timer's passes ask ever more rarely about requests that stay as they are. */
export class DeliveryPacing {
  readonly #now: () => number;
  readonly #paces = new Map<string, Pace>();

  constructor(now: () => number) {
    this.#now = now;
  }

  /** Most entries are of requests that were settled elsewhere; those of the others come back at once. */
  forgetCrowd(): void {
    if (this.#paces.size > MAX_HELD) this.#paces.clear();
  }

  isDue({ id, state }: Pick<ExecutionRequestRow, "id" | "state">): boolean {
    const pace = this.#paces.get(id);
    if (!pace || LONGEST_MS[state] === undefined) return true;
    const now = this.#now();
    // What was noted later than now is from before the clock was put back.
    return pace.dueAt <= now || pace.notedAt > now;
  }

  /** Takes down how a pass has left a request. */
  pace(id: string, progress: DeliveryProgress): void {
    const longest = LONGEST_MS[progress.state];
    if (longest === undefined) {
      this.#paces.delete(id);
      return;
    }
    const last = this.#paces.get(id);
    const unchanged = last && isSameProgress(last.progress, progress) ? last.unchanged + 1 : 0;
    const wait = Math.min(longest, SHORTEST_MS * 2 ** Math.floor(unchanged / 4));
    const notedAt = this.#now();
    this.#paces.set(id, { progress, unchanged, notedAt, dueAt: notedAt + wait });
  }
}

export function isSameProgress(one: DeliveryProgress, other: DeliveryProgress): boolean {
  return (
    one.state === other.state &&
    one.reason === other.reason &&
    one.queue_id === other.queue_id &&
    one.turn_id === other.turn_id
  );
}
