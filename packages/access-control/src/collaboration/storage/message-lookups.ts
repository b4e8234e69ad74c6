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

// From each of the receiver's direct channels come as many as fit on the page, and the first of all those are it. Any
// other order reads everything after the page, or other people's messages. Who writes to themselves is both owner and
// peer of that channel, which still counts once.
const INBOX = `
  WITH page (seq) AS (
    SELECT first.seq
    FROM (
      SELECT id FROM actor_channels WHERE owner_id = ?1 AND peer_id IS NOT NULL
      UNION SELECT id FROM actor_channels WHERE peer_id = ?1) AS channel
    CROSS JOIN actor_messages AS first ON first.seq IN (
      SELECT seq FROM actor_messages
      WHERE channel_id = channel.id AND seq > ?2 AND target_id = ?1 ORDER BY seq LIMIT ?3)
    ORDER BY first.seq LIMIT ?3)
  SELECT message.*, delivery.state AS delivery_state, delivery.read_at
  FROM page
  CROSS JOIN actor_messages AS message USING (seq)
  CROSS JOIN actor_deliveries AS delivery ON delivery.message_id = message.id AND delivery.receiver_id = ?1
  ORDER BY message.seq`;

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
