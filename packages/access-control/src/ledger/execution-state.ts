import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import type { ExecutionReceipt } from "./execution-port.ts";
import type { ExecutionRequestRow, ExecutionState } from "./ledger-rows.ts";

/** The states that the delivery is finished with. Only a turn that started after all still changes them. */
export const terminal: ReadonlySet<ExecutionState> = new Set(["submitted", "injected", "rejected", "cancelled"]);

/** Why a request is in its state. */
export type ExecutionReason =
  | "authorization_or_binding_changed"
  | "queue_discarded"
  | "execution_rejected"
  | "receipt_identity_mismatch"
  | "authorization_changed_after_claim"
  | "engine_outcome_unknown"
  | "handoff_unconfirmed"
  | "submitted_receipt_missing";

/** The host of requests to session actors that were recorded without one. */
export const legacyRequestHostId = "local-codex";

export interface ExecutionStateChange {
  readonly id: string;
  readonly state: ExecutionState;
  readonly reason: string | null;
  /** Null keeps what is recorded, here and for the turn. */
  readonly queueId: string | null;
  readonly turnId: string | null;
  readonly now: number;
}

/**
 * The one way in which a request's state changes after its creation. The pump, a turn that starts and a cancellation
 * write without waiting for each other, so the row is compared and written in one statement. A settled request stays
 * settled unless its input did reach a turn, a recorded queue id is never replaced, an injected request never moves to
 * another turn, and a write that says nothing new leaves even `updated_at` alone. A refused write is silent.
 */
export function updateExecutionRequest(database: SqlDatabase, change: ExecutionStateChange): void {
  preparedOnce(database, GUARDED_UPDATE).run(
    change.id,
    change.state,
    change.reason,
    change.queueId,
    change.turnId,
    change.now,
  );
}

const GUARDED_UPDATE = `
  WITH change (id, state, reason, queue_id, turn_id, now) AS (VALUES (?, ?, ?, ?, ?, ?))
  UPDATE actor_execution_requests AS request
  SET state = change.state,
      reason = change.reason,
      queue_id = coalesce(change.queue_id, request.queue_id),
      turn_id = coalesce(change.turn_id, request.turn_id),
      updated_at = change.now
  FROM change
  WHERE request.id = change.id
    AND (
      request.state IN ('accepted', 'transferring', 'queued', 'unknown')
      OR (request.state = 'submitted' AND change.state = 'submitted')
      OR (change.state = 'injected' AND (
        request.state <> 'injected'
        OR request.turn_id IS NULL OR change.turn_id IS NULL OR request.turn_id = change.turn_id))
    )
    AND (request.queue_id IS NULL OR change.queue_id IS NULL OR request.queue_id = change.queue_id)
    AND (
      change.state <> 'injected'
      OR request.turn_id IS NULL OR request.turn_id = 'unknown'
      OR change.turn_id IS NULL OR request.turn_id = change.turn_id
    )
    AND (
      request.state <> change.state
      OR request.reason IS NOT change.reason
      OR (change.queue_id IS NOT NULL AND request.queue_id IS NOT change.queue_id)
      OR (change.turn_id IS NOT NULL AND request.turn_id IS NOT change.turn_id)
    )`;

type Delivery = Pick<ExecutionRequestRow, "mode" | "expected_turn_id" | "queue_id" | "turn_id">;

/** Whether the receipt speaks of another input, or of another turn, than the request has recorded. */
export function receiptConflicts(request: Delivery, receipt: ExecutionReceipt): boolean {
  if (request.queue_id && request.queue_id !== receipt.id) return true;
  return isNamedTurn(request.turn_id) && isNamedTurn(receipt.targetTurnId) && request.turn_id !== receipt.targetTurnId;
}

/** What a receipt that says "delivered" or "steering" makes of a request: only a turn that fits it confirms it. */
export function deliveredState(request: Delivery, receipt: ExecutionReceipt): "injected" | "submitted" {
  const turnId = receipt.targetTurnId;
  const confirmed =
    typeof turnId === "string" &&
    turnId.trim() !== "" &&
    turnId !== "unknown" &&
    (!isNamedTurn(request.turn_id) || request.turn_id === turnId) &&
    (request.mode === "queue" || request.expected_turn_id === turnId);
  return confirmed ? "injected" : "submitted";
}

function isNamedTurn(turnId: string | null | undefined): turnId is string {
  return Boolean(turnId) && turnId !== "unknown";
}

/** Whether a failure code of the engine host says that it refused the call itself and took nothing. */
export function isProtocolFailure(code: unknown): boolean {
  return code === -32600 || code === -32601 || code === -32602;
}
