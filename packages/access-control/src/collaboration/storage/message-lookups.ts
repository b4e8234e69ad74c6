import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { markMessageRead } from "../../channels/channel-messages.ts";
import { CollaborationError, invalidInput } from "../../ledger/fields.ts";
import type { ActorMessageRow, InboxRow } from "../../ledger/ledger-rows.ts";
import { actorChannelId } from "../../ledger/ledger-writes.ts";
import type { CollaborationCore } from "../core/core.ts";
import { missing } from "../core/request-lookups.ts";

/** What the caller received after a sequence, in the order in which it was sent. */
export function inbox(core: CollaborationCore, context: ActorContext, after: number, limit: number): InboxRow[] {
  assertCurrent(core, context);
  assertRange(after, limit);
  return core.sql<InboxRow>(INBOX).all(context.actorId, after, limit);
}

// Starts from the receiver's direct channels: in the order of all messages, most would be other people's.
const INBOX = `
  SELECT message.*, delivery.state AS delivery_state, delivery.read_at
  FROM actor_messages AS message
  JOIN actor_deliveries AS delivery ON delivery.message_id = message.id AND delivery.receiver_id = ?1
  WHERE message.seq > ?2 AND message.channel_id IN (
    SELECT id FROM actor_channels WHERE owner_id = ?1 AND peer_id IS NOT NULL
    UNION ALL SELECT id FROM actor_channels WHERE peer_id = ?1)
  ORDER BY message.seq LIMIT ?3`;

/** The caller's own conversation with a peer, after a sequence. */
export function messages(
  core: CollaborationCore,
  context: ActorContext,
  peerActorId: string,
  after: number,
  limit: number,
): ActorMessageRow[] {
  assertCurrent(core, context);
  assertRange(after, limit);
  return core
    .sql<ActorMessageRow>("SELECT * FROM actor_messages WHERE channel_id = ? AND seq > ? ORDER BY seq LIMIT ?")
    .all(actorChannelId(context.actorId, peerActorId), after, limit);
}

/** Marks a received message read. */
export function read(core: CollaborationCore, context: ActorContext, messageId: string): void {
  assertCurrent(core, context);
  if (!markMessageRead(core.channels, context.actorId, messageId)) throw missing();
}

function assertCurrent(core: CollaborationCore, context: ActorContext): void {
  if (!core.actors.isCurrent(context)) throw new CollaborationError(401, "actor_authentication_required");
}

/** A negative limit would mean none to SQLite. */
function assertRange(after: number, limit: number): void {
  if (!Number.isSafeInteger(after) || !isWholeNumber(limit)) invalidInput();
}
