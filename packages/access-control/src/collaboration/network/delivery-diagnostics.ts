import type { ExecutionBinding } from "../../ledger/execution-port.ts";
import { BoundedMap } from "../core/bounded-map.ts";

export interface ConversationFailureSummary {
  readonly transportStage: TransportStage;
  readonly rpcCode: number | null;
  readonly status: number | null;
  readonly reason: string;
}

/** What the log says of a failure: ids and codes, never what was written or who may do what. */
export interface HandoffFailedEvent extends ConversationFailureSummary {
  readonly event: "handoff-failed";
  readonly requestId: string;
  readonly threadId: string;
  readonly hostId: string;
  readonly phase: string;
  /** How many repeats went unlogged since the last record of the same request and phase. */
  readonly suppressed: number;
}

type TransportStage = (typeof TRANSPORT_STAGES)[number];

const TRANSPORT_STAGES = ["connect", "initialize", "request"] as const;

/** The messages that an engine host fails with, to the letter. */
const REASONS = new Map([
  ["Host queue is unavailable", "queue_unavailable"],
  ["Trusted Actor admission required", "trusted_admission_required"],
  ["Client is not initialized", "client_not_initialized"],
  ["Actor Host unavailable", "host_unavailable"],
  ["Actor Host admission failed", "host_admission_failed"],
  ["Actor Host closed", "host_closed"],
  ["Actor execution outcome unknown", "host_timeout"],
  ["Actor request unavailable", "actor_request_unavailable"],
]);
const UNCLASSIFIED = "unclassified";
const KNOWN_REASONS: ReadonlySet<unknown> = new Set([...REASONS.values(), UNCLASSIFIED]);

const MAX_HELD = 4096;
const REPEAT_MS = 30_000;

/** Logs why hand-offs to the engine host fail, once for many repeats. */
export class ConversationFailureDiagnostics {
  readonly #now: () => number;
  readonly #emit: (event: HandoffFailedEvent) => void;
  /** The last record of each request and phase. */
  readonly #records = new BoundedMap<string, { fingerprint: string; at: number; suppressed: number }>(MAX_HELD);

  constructor(now: () => number = Date.now, emit: (event: HandoffFailedEvent) => void = warn) {
    this.#now = now;
    this.#emit = emit;
  }

  /** Never fails. */
  report(
    requestId: string,
    binding: Pick<ExecutionBinding, "threadId" | "hostId">,
    phase: string,
    error: unknown,
  ): void {
    try {
      this.#report(requestId, binding, phase, summarize(error));
    } catch {
      // Even reading a thrown value may throw, and a delivery must not end because it can't be logged.
    }
  }

  #report(
    requestId: string,
    { threadId, hostId }: Pick<ExecutionBinding, "threadId" | "hostId">,
    phase: string,
    summary: ConversationFailureSummary,
  ): void {
    const key = `${requestId}:${phase}`;
    const fingerprint = JSON.stringify(summary);
    const at = this.#now();
    const last = this.#records.get(key);
    if (last?.fingerprint === fingerprint && last.at <= at && at - last.at < REPEAT_MS) {
      last.suppressed += 1;
      return;
    }
    this.#records.set(key, { fingerprint, at, suppressed: 0 });
    const suppressed = last?.suppressed ?? 0;
    this.#emit({ event: "handoff-failed", requestId, threadId, hostId, phase, ...summary, suppressed });
  }
}

export function conversationFailure(
  error: unknown,
  stage: unknown = "request",
  engineMessage?: string,
): ConversationFailureSummary {
  const { code, status, message } = Object(error);
  return {
    transportStage: TRANSPORT_STAGES.find((known) => known === stage) ?? "request",
    rpcCode: Number.isSafeInteger(code) ? code : null,
    status: Number.isSafeInteger(status) ? status : null,
    reason: REASONS.get(engineMessage ?? message) ?? UNCLASSIFIED,
  };
}

/** What the engine host's port says about a failure counts more than what the failure itself shows. */
function summarize(error: unknown): ConversationFailureSummary {
  const { transportStage, rpcCode, status, reason } = Object(Object(error).conversationDiagnostic);
  const summary = conversationFailure(error, transportStage);
  return {
    transportStage: summary.transportStage,
    rpcCode: Number.isSafeInteger(rpcCode) ? rpcCode : summary.rpcCode,
    status: Number.isSafeInteger(status) ? status : summary.status,
    reason: KNOWN_REASONS.has(reason) ? reason : summary.reason,
  };
}

function warn(event: HandoffFailedEvent): void {
  console.warn(`[conversation-delivery] ${JSON.stringify(event)}`);
}
