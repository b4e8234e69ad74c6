import { randomUUID } from "@quillmoor/encoding/digests";
import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { SqlDatabase, SqlRow } from "@quillmoor/sql/contract";
import { plainError } from "../../ledger/fields.ts";
import { type FileBytes, fileBytes } from "../channel-files.ts";
import { readChannelMentions } from "../channel-mentions.ts";
import type { ChannelImage, DeliveryState } from "../channel-records.ts";
import { type ChannelService, callExtensionHook } from "../communication-extension.ts";
import { type ConnectionCommand, LEGACY_CONNECTION, validText } from "./connection-command.ts";

const CLAIM_ROUNDS = 32;

export interface ChannelOutboundDelivery {
  readonly messageId: string;
  readonly source: string;
  /** Whoever holds it may act on the delivery. */
  readonly attemptId: string;
  readonly text: string;
  readonly author: string;
  readonly presentation: {
    readonly version: 1;
    readonly sender: { readonly id: string; readonly displayName: string; readonly role: unknown };
    readonly format: unknown;
  };
  readonly mentions?: readonly unknown[];
  readonly replyTo?: string;
  readonly attachment?: { readonly name: string; readonly type: string; readonly size: number };
  readonly image?: ChannelImage;
}

/** A row of the outbox with what it needs of its message. The extension sees it under these names. */
interface OutboxRow extends SqlRow {
  readonly message_id: string;
  readonly source: string;
  readonly source_epoch: string;
  readonly actor_generation: number;
  readonly member_epoch: string;
  readonly credential_id: string | null;
  readonly actor_expires_at: number;
  readonly state: "queued" | DeliveryState;
  readonly attempt_id: string | null;
  readonly channel_id: string;
  readonly author_id: string;
  readonly author_display_name: string | null;
  readonly content: string;
}

/**
 * Hands out the oldest message that waits for the connection, once and never again. What its author may no longer say,
 * or was said to an earlier life of the source, is rejected on the way.
 */
export function claim(command: ConnectionCommand): ChannelOutboundDelivery | null {
  const { connectionId, incarnation } = command.currentRun();
  for (let round = 0; round < CLAIM_ROUNDS; round += 1) {
    const row = command.sql<QueuedRow>(OLDEST_QUEUED).get(incarnation, connectionId);
    if (!row) return null;
    const live = row.source_active === 1 && row.live_epoch === row.source_epoch;
    if (live && deliveryAllowed(command.service, command.database, row)) {
      const attemptId = randomUUID();
      command
        .sql("UPDATE actor_channel_outbox SET state = 'sending', attempt_id = ? WHERE message_id = ?")
        .run(attemptId, row.message_id);
      command.announce(row.message_id);
      return outboundDelivery(command, row, attemptId);
    }
    setState(command, row.message_id, "rejected");
  }
  return null;
}

export function attachmentChunk(command: ConnectionCommand): FileBytes {
  const { message_id } = allowedAttempt(command);
  const { offset } = command.params;
  if (!isWholeNumber(offset)) throw plainError("invalid_input");
  const chunk = fileBytes(command.database, message_id, offset);
  if (!chunk) throw plainError("channel_attachment_unavailable");
  return chunk;
}

/** Asked right before sending: whether the delivery may still go out. */
export function check(command: ConnectionCommand): void {
  allowedAttempt(command);
}

export function settle(command: ConnectionCommand): void {
  const { status } = command.params;
  const { message_id } = currentAttempt(command, status === "rejected");
  if (status !== "delivered" && status !== "rejected" && status !== "unknown") throw plainError("invalid_input");
  setState(command, message_id, status);
}

/** What became of the line that tells outside who sent an image. */
export function attribution(command: ConnectionCommand): void {
  const { message_id } = currentAttempt(command);
  const { status } = command.params;
  if (status !== "sending" && status !== "delivered" && status !== "rejected" && status !== "unknown") {
    throw plainError("invalid_input");
  }
  command.sql("UPDATE actor_channel_images SET attribution = ? WHERE message_id = ?").run(status, message_id);
  command.announce(message_id);
}

/** Whether the author still has the authority under which it wrote the message. */
function deliveryAllowed(service: ChannelService, database: SqlDatabase, row: OutboxRow): boolean {
  const { channels, actors } = service;
  if (!channels.isActive(row.channel_id)) return false;
  const decision = callExtensionHook("deliveryAllowed", service, database, row);
  if (decision !== undefined) return decision === true;
  const author = {
    actorId: row.author_id,
    generation: row.actor_generation,
    credentialId: row.credential_id,
    expiresAt: row.actor_expires_at,
  };
  return actors.isCurrent(author) && channels.memberEpoch(row.channel_id, row.author_id) === row.member_epoch;
}

/**
 * The delivery whose attempt the command names. One with an unknown fate may only be given up, and only when it may
 * no longer go out.
 */
function currentAttempt(command: ConnectionCommand, givesUp = false): OutboxRow {
  const { source, epoch } = command.currentSource();
  const { messageId, attemptId } = command.params;
  const row = command.sql<OutboxRow>(ATTEMPT).get(validText(messageId), source, epoch, validText(attemptId));
  const isCurrent =
    row?.state === "sending" ||
    (givesUp && row?.state === "unknown" && !deliveryAllowed(command.service, command.database, row));
  if (!row || !isCurrent) throw plainError("channel_attempt_retired");
  return row;
}

function allowedAttempt(command: ConnectionCommand): OutboxRow {
  const row = currentAttempt(command);
  if (!deliveryAllowed(command.service, command.database, row)) throw plainError("channel_denied");
  return row;
}

function setState(command: ConnectionCommand, messageId: string, state: DeliveryState): void {
  command.sql("UPDATE actor_channel_outbox SET state = ? WHERE message_id = ?").run(state, messageId);
  command.announce(messageId);
}

function outboundDelivery(command: ConnectionCommand, row: OutboxRow, attemptId: string): ChannelOutboundDelivery {
  const { service, database } = command;
  const { message_id: messageId, author_id: authorId } = row;
  const actor = service.actors.get(authorId);
  const author = row.author_display_name ?? actor?.displayName ?? authorId;
  const replyTo = callExtensionHook("replyTarget", database, messageId);
  const mentions = callExtensionHook(
    "outboundMentions",
    service,
    database,
    row,
    readChannelMentions(database, messageId),
  );
  const presentation = callExtensionHook("outboundPresentation", service, database, row);
  const attachment = command
    .sql<NonNullable<ChannelOutboundDelivery["attachment"]>>(
      "SELECT name, mime AS type, length(bytes) AS size FROM actor_channel_attachments WHERE message_id = ?",
    )
    .get(messageId);
  const image = command
    .sql<ChannelImage>(
      "SELECT mime AS type, bytes FROM actor_channel_images WHERE message_id = ? AND bytes IS NOT NULL",
    )
    .get(messageId);
  return {
    messageId,
    source: row.source,
    attemptId,
    text: row.content,
    author,
    presentation: {
      version: 1,
      sender: { id: authorId, displayName: author, role: presentation?.role ?? roleOf(actor) },
      format: presentation?.format ?? "text",
    },
    ...(mentions && mentions.length > 0 && { mentions }),
    ...(isText(replyTo, { max: 256 }) && { replyTo }),
    ...(attachment && { attachment }),
    ...(image && { image }),
  };
}

function roleOf(actor: ReturnType<ChannelService["actors"]["get"]>): "human" | "agent" | "system" {
  if (!actor) return "system";
  return actor.kind === "human" ? "human" : "agent";
}

interface QueuedRow extends OutboxRow {
  readonly source_active: number;
  /** The source's present epoch; the row keeps the one under which it was queued. */
  readonly live_epoch: string;
}

const OUTBOX_COLUMNS = "outbox.*, message.channel_id, message.author_id, message.author_display_name, message.content";

// Messages enter the outbox in their order, so the oldest of each source is the first in the index: a long queue costs
// no more than a short one.
const OLDEST_QUEUED = `
  SELECT ${OUTBOX_COLUMNS}, mirror.active AS source_active, mirror.epoch AS live_epoch
  FROM actor_channel_sources AS mirror
  LEFT JOIN actor_channel_source_owners AS owner ON owner.source = mirror.source
  JOIN actor_channel_outbox AS outbox ON outbox.rowid = (
    SELECT min(rowid) FROM actor_channel_outbox WHERE state = 'queued' AND source = mirror.source)
  JOIN actor_messages AS message ON message.id = outbox.message_id
  WHERE mirror.incarnation = ? AND coalesce(owner.connection_id, '${LEGACY_CONNECTION}') = ?
  ORDER BY message.seq LIMIT 1`;

const ATTEMPT = `
  SELECT ${OUTBOX_COLUMNS}
  FROM actor_channel_outbox AS outbox JOIN actor_messages AS message ON message.id = outbox.message_id
  WHERE outbox.message_id = ? AND outbox.source = ? AND outbox.source_epoch = ? AND outbox.attempt_id = ?`;
