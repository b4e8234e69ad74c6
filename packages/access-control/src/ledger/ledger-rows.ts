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

/** How far the hand-off of a request to the engine host got. */
export type ExecutionState =
  "accepted" | "transferring" | "queued" | "submitted" | "injected" | "rejected" | "cancelled" | "unknown";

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
