// Rows of the ledger, under their column names

export interface ActorMessageRow {
  readonly id: string;
  readonly seq: number;
  readonly channel_id: string;
  readonly author_id: string;
  readonly target_id: string;
  readonly content: string;
  readonly reply_to: string | null;
  readonly created_at: number;
  readonly target_kind: "actor" | "channel" | "conversation";
  readonly server_id: string | null;
  readonly source_ref: string | null;
  readonly delegation_id: string | null;
  readonly author_display_name: string | null;
}

export interface InboxRow extends ActorMessageRow {
  readonly delivery_state: "received" | "read";
  readonly read_at: number | null;
}

/**
 * How far the hand-off of a request to the engine host got. The delivery sets all states but the first and "cancelled",
 * and `updateExecutionRequest` guards every step. A turn that turns out to have the input makes any of them "injected".
 */
export type ExecutionState =
  /** Recorded, and the host has nothing of it. It is handed over next, or taken back. */
  | "accepted"
  /** Being handed over: then "queued", "accepted" again if the host took nothing, or "unknown" after a crash. */
  | "transferring"
  /** In the host's queue, until a turn has it or somebody takes it back. */
  | "queued"
  /** Delivered, and the host doesn't say to which turn. Settled. */
  | "submitted"
  /** A turn works with it. Settled. */
  | "injected"
  /** Taken back, or discarded by the host, since it is no longer allowed or can't be done. Settled. */
  | "rejected"
  /** Taken back by somebody who asked for it or should have done it. Settled. */
  | "cancelled"
  /** It may have been handed over, and never is again. The host's next receipts may still tell. */
  | "unknown";

export interface ExecutionRequestRow {
  readonly id: string;
  readonly requester_id: string;
  readonly requester_generation: number;
  readonly target_id: string;
  readonly target_generation: number;
  readonly binding_epoch: number;
  readonly thread_id: string;
  readonly mode: "queue" | "steer";
  readonly expected_turn_id: string | null;
  readonly state: ExecutionState;
  readonly queue_id: string | null;
  readonly turn_id: string | null;
  readonly reason: string | null;
  readonly created_at: number;
  readonly updated_at: number;
  readonly target_kind: "actor" | "conversation";
  readonly host_id: string | null;
  readonly server_id: string | null;
  readonly credential_id: string | null;
  readonly expires_at: number | null;
}
