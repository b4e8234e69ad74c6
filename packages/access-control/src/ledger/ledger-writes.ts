import { randomUUID, sha256Hex } from "@quillmoor/encoding/digests";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";

interface NewActorMessage {
  readonly channelId: string;
  /** An actor, or the sender of a message from outside. */
  readonly authorId: string;
  readonly targetId: string;
  readonly targetKind: "actor" | "channel" | "conversation";
  readonly content: string;
  readonly createdAt: number;
  readonly replyTo?: string | null | undefined;
  readonly authorDisplayName?: string | null | undefined;
  readonly serverId?: string | null | undefined;
  readonly sourceRef?: string | null | undefined;
  readonly delegationId?: string | null | undefined;
}

/** Stores a message as the newest of all and returns its id. Runs in the transaction of its sender. */
export function insertActorMessage(database: SqlDatabase, message: NewActorMessage): string {
  const id = randomUUID();
  preparedOnce(database, INSERT_MESSAGE).run(
    id,
    message.channelId,
    message.authorId,
    message.targetId,
    message.content,
    message.replyTo ?? null,
    message.createdAt,
    message.targetKind,
    message.serverId ?? null,
    message.sourceRef ?? null,
    message.delegationId ?? null,
    message.authorDisplayName ?? null,
  );
  return id;
}

const INSERT_MESSAGE = `
  INSERT INTO actor_messages (
    id, seq, channel_id, author_id, target_id, content, reply_to, created_at, target_kind, server_id, source_ref,
    delegation_id, author_display_name
  ) VALUES (?, (SELECT coalesce(max(seq), 0) + 1 FROM actor_messages), ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;

/** Enters a message anew at the end of the change log, so that clients fetch it again. */
export function announceMessage(database: SqlDatabase, messageId: string): void {
  preparedOnce(database, "DELETE FROM actor_channel_changes WHERE message_id = ?").run(messageId);
  preparedOnce(
    database,
    `INSERT INTO actor_channel_changes (channel_id, message_id)
     SELECT channel_id, id FROM actor_messages WHERE id = ? AND target_kind IN ('actor', 'channel')`,
  ).run(messageId);
}

/** The direct channel of two actors, whichever of them writes. */
export function actorChannelId(a: string, b: string): string {
  return `dm:${sha256Hex(JSON.stringify(a < b ? [a, b] : [b, a]))}`;
}

interface NewExecutionRequest {
  readonly requesterId: string;
  readonly requesterGeneration: number;
  readonly targetId: string;
  readonly targetGeneration: number;
  readonly bindingEpoch: number;
  readonly threadId: string;
  readonly mode: "queue" | "steer";
  readonly expectedTurnId: string | null;
  readonly createdAt: number;
  readonly targetKind: "actor" | "conversation";
  /** Null for a conversation, whose host is asked for at every hand-off. */
  readonly hostId: string | null;
  readonly serverId?: string;
  readonly credentialId?: string | null;
  readonly expiresAt?: number;
}

/** Records a request, ready for its hand-off, with its input messages in their order. Returns its id. */
export function insertExecutionRequest(
  database: SqlDatabase,
  request: NewExecutionRequest,
  messageIds: readonly string[],
): string {
  const id = randomUUID();
  preparedOnce(database, INSERT_REQUEST).run(
    id,
    request.requesterId,
    request.requesterGeneration,
    request.targetId,
    request.targetGeneration,
    request.bindingEpoch,
    request.threadId,
    request.mode,
    request.expectedTurnId,
    request.createdAt,
    request.createdAt,
    request.targetKind,
    request.hostId,
    request.serverId ?? null,
    request.credentialId ?? null,
    request.expiresAt ?? null,
  );
  // A plain INSERT: the trigger that announces the message again would inherit any other conflict clause.
  const insertInput = preparedOnce(
    database,
    "INSERT INTO actor_execution_inputs (request_id, message_id, position) VALUES (?, ?, ?)",
  );
  for (const [position, messageId] of messageIds.entries()) insertInput.run(id, messageId, position);
  return id;
}

// Every column is named, the host too: its default belongs to rows of older versions.
const INSERT_REQUEST = `
  INSERT INTO actor_execution_requests (
    id, requester_id, requester_generation, target_id, target_generation, binding_epoch, thread_id, mode,
    expected_turn_id, state, created_at, updated_at, target_kind, host_id, server_id, credential_id, expires_at
  ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 'accepted', ?, ?, ?, ?, ?, ?, ?)`;

/** One entry of the collaboration audit, in the transaction of what it tells about. */
export function insertAudit(
  database: SqlDatabase,
  entry: {
    readonly action: string;
    readonly actorId: string;
    readonly resourceId: string;
    readonly detail: unknown;
    readonly at: number;
  },
): void {
  preparedOnce(
    database,
    `INSERT INTO actor_collaboration_audit (id, action, actor_id, resource_id, detail, happened_at)
     VALUES (?, ?, ?, ?, ?, ?)`,
  ).run(randomUUID(), entry.action, entry.actorId, entry.resourceId, JSON.stringify(entry.detail), entry.at);
}
