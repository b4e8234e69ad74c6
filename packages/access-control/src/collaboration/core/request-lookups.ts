/*
 * Reads requests and messages from the ledger. The plain lookups return null for what isn't there
 * and check no rights, so their callers must do so. `getRequest` is the one for an actor's eyes:
 * it checks the sign-in, the part the actor has in the request and the channels quoted, and only
 * then adds the delivery status and the message ids.
 */
import type { ActorContext } from "@quillmoor/identity-core/types";
import { CollaborationError } from "../../ledger/fields.ts";
import { requestIdOf } from "../../ledger/input-origins.ts";
import type { ActorMessageRow, ExecutionRequestRow } from "../../ledger/ledger-rows.ts";
import type { ReceiptRetryStatus } from "../network/receipt-back-off.ts";
import type { CollaborationCore } from "./core.ts";

export function request(core: CollaborationCore, id: string): ExecutionRequestRow | null {
  return core.sql<ExecutionRequestRow>("SELECT * FROM actor_execution_requests WHERE id = ?").get(id) ?? null;
}

/** The request behind an engine input of the thread; null for inputs that come from elsewhere. */
export function requestOfInput(core: CollaborationCore, threadId: string, inputId: string): ExecutionRequestRow | null {
  const requestId = requestIdOf(inputId);
  const row = requestId === null ? null : request(core, requestId);
  // A request of another thread counts as none, so an id can't be used across threads.
  return row?.thread_id === threadId ? row : null;
}

export function message(core: CollaborationCore, id: string): ActorMessageRow | null {
  return core.sql<ActorMessageRow>("SELECT * FROM actor_messages WHERE id = ?").get(id) ?? null;
}

/** What the request asks to work on, in its order. */
export function inputMessages(core: CollaborationCore, requestId: string): ActorMessageRow[] {
  return core
    .sql<ActorMessageRow>(`
      SELECT message.* FROM actor_execution_inputs JOIN actor_messages AS message ON message.id = message_id
      WHERE request_id = ? ORDER BY position`)
    .all(requestId);
}

export interface ExecutionRequestView extends ExecutionRequestRow {
  readonly reconciliation: ReceiptRetryStatus;
  readonly messageIds: readonly string[];
}

/** A request as its requester and its target see it, for as long as they are in every channel that it quotes. */
export function getRequest(core: CollaborationCore, context: ActorContext, requestId: string): ExecutionRequestView {
  const { actorId } = context;
  // An outdated sign-in leads to the same error as an unknown id.
  const row = core.actors.isCurrent(context) ? request(core, requestId) : null;
  if (!row || (row.requester_id !== actorId && row.target_id !== actorId)) throw missing();
  // Only messages to a channel get a `groupId`; for the others the CASE has no match and gives
  // null.
  const inputs = core
    .sql<{ id: string; groupId: string | null }>(`
      SELECT message.id, CASE target_kind WHEN 'channel' THEN channel_id END AS groupId
      FROM actor_execution_inputs JOIN actor_messages AS message ON message.id = message_id
      WHERE request_id = ? ORDER BY position`)
    .all(requestId);
  // The set asks once per channel: messages from g1, g1 and a direct one lead to a single
  // membership check.
  for (const groupId of new Set(inputs.map((input) => input.groupId))) {
    if (groupId !== null && !core.channels.isMember(groupId, actorId)) throw missing();
  }
  const reconciliation = core.delivery.reconciliation.status(requestId);
  return { ...row, reconciliation, messageIds: inputs.map((input) => input.id) };
}

/**
 * Callers throw the same error for what doesn't exist and for what they may not see, so the answer
 * doesn't tell which it was.
 */
export function missing(): CollaborationError {
  return new CollaborationError(404, "missing");
}
