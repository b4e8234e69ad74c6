/*
 * Reads stored messages as pages and keeps track of what has been read. Page queries run newest
 * first; all but the newer half of a window fetch one row more than they show, which tells whether
 * anything lies beyond. Rows are put in their final order before messageViews turns them into what
 * the viewer sees. Reading is recorded twice for direct channels, as a mark per reader and as a
 * state per delivery: markRead carries the mark over to the deliveries, and markMessageRead
 * advances the mark from them.
 */
import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { changed } from "@quillmoor/sql/contract";
import { plainError } from "../ledger/fields.ts";
import type { ChannelCore } from "./channel-core.ts";
import { get } from "./channel-directory.ts";
import type { ChannelSummary, MessagePage, SearchMatches, StoredMessage } from "./channel-records.ts";
import { messageViews } from "./message-views.ts";

/**
 * Also the highest limit that a search may ask for.
 */
const PAGE_SIZE = 50;
/**
 * Applies to each half of a window. The newer half includes the message asked for, so a full
 * window is 25 before it, itself and 24 after, 50 in all.
 */
const CONTEXT_SIZE = 25;
const MESSAGE_COLUMNS = "id, seq, channel_id, author_id, content, reply_to, created_at, author_display_name";

/**
 * The sequence in before is exclusive, and its default lies above the stored ones, so leaving it
 * out gives the newest page.
 */
export function history(
  core: ChannelCore,
  context: ActorContext,
  id: string,
  before: unknown = Number.MAX_SAFE_INTEGER,
): MessagePage {
  core.assertReadable(context, id);
  if (!isWholeNumber(before, 1)) throw plainError("invalid_input");
  return newestPage(core, context, messagesBefore(core, id, before, PAGE_SIZE + 1), PAGE_SIZE);
}

export function around(core: ChannelCore, context: ActorContext, id: string, sequence: unknown): MessagePage {
  core.assertReadable(context, id);
  if (!isWholeNumber(sequence, 1) || !holds(core, id, sequence)) throw plainError("invalid_input");
  const older = messagesBefore(core, id, sequence, CONTEXT_SIZE + 1);
  const newer = core
    .sql<StoredMessage>(`
      SELECT ${MESSAGE_COLUMNS} FROM actor_messages WHERE channel_id = ? AND seq >= ? ORDER BY seq LIMIT ?`)
    .all(id, sequence, CONTEXT_SIZE);
  // The older rows arrive newest first, so the surplus 26th is the furthest back. It has to be cut
  // before the reversal, or the message next to the window's centre would go instead.
  const rows = [...older.slice(0, CONTEXT_SIZE).reverse(), ...newer];
  return { messages: messageViews(core, context, rows), hasEarlier: older.length > CONTEXT_SIZE };
}

export function search(
  core: ChannelCore,
  context: ActorContext,
  id: string,
  query: unknown,
  before: unknown = Number.MAX_SAFE_INTEGER,
  limit: unknown = 20,
): MessagePage {
  core.assertReadable(context, id);
  const wanted = searchInput(query, before, limit);
  // instr compares literally, so "%" and "_" are no wildcards as they would be with LIKE. SQLite's
  // built-in lower() folds ASCII letters only.
  const rows = core
    .sql<StoredMessage>(`
      SELECT ${MESSAGE_COLUMNS} FROM actor_messages
      WHERE channel_id = ? AND seq < ? AND instr(lower(content), lower(?)) > 0
      ORDER BY seq DESC LIMIT ?`)
    .all(id, wanted.before, wanted.query, wanted.limit + 1);
  return newestPage(core, context, rows, wanted.limit);
}

/** Searches every channel that the viewer can read, hidden and dissolved groups included. */
export function searchAll(
  core: ChannelCore,
  context: ActorContext,
  query: unknown,
  before: unknown = Number.MAX_SAFE_INTEGER,
  limit: unknown = 30,
): SearchMatches {
  core.assertAdmitted(context);
  const wanted = searchInput(query, before, limit);
  // No single channel is named, so the query itself confines the rows to the viewer's channels:
  // direct ones from either side, and groups through a member row. An owned group has no peer and
  // does not count by ownership alone.
  const rows = core
    .sql<StoredMessage>(`
      SELECT ${MESSAGE_COLUMNS} FROM actor_messages
      WHERE channel_id IN (
        SELECT id FROM actor_channels WHERE owner_id = ?1 AND peer_id IS NOT NULL
        UNION ALL SELECT id FROM actor_channels WHERE peer_id = ?1
        UNION ALL SELECT channel_id FROM actor_channel_members WHERE actor_id = ?1)
        AND seq < ?2 AND instr(lower(content), lower(?3)) > 0
      ORDER BY seq DESC LIMIT ?4`)
    .all(context.actorId, wanted.before, wanted.query.trim(), wanted.limit + 1);
  const shown = rows.slice(0, wanted.limit);
  // Several matches can share a channel, whose summary is then built only once.
  const summaries = new Map<string, ChannelSummary>();
  for (const { channel_id } of shown) {
    if (!summaries.has(channel_id)) summaries.set(channel_id, get(core, context, channel_id));
  }
  const views = messageViews(core, context, shown);
  // Views and rows are paired by index, so messageViews must return one view per row in the same
  // order. With limit 2 and matches at 90, 80 and 70, nextBefore is 80 and the next page starts at
  // 70.
  return {
    matches: views.map((message, index) => ({ channel: summaries.get(shown[index]!.channel_id)!, message })),
    nextBefore: rows.length > wanted.limit ? shown.at(-1)!.seq : null,
  };
}

/** Read marks never go back, and one of an earlier membership stays as it is. */
export function markRead(core: ChannelCore, context: ActorContext, id: string, through: unknown): void {
  const epoch = core.assertReadable(context, id);
  // Zero needs no message, so a channel that is still empty can be marked too.
  if (!isWholeNumber(through) || (through > 0 && !holds(core, id, through))) throw plainError("invalid_input");
  const { actorId } = context;
  // Only direct messages have deliveries, and the mark of the last time has read everything up to it.
  if (epoch === "direct") markDeliveriesRead(core, id, actorId, through);
  // The joined_seq of 0 applies only to a newly made row; an existing row keeps the point at which
  // its membership began.
  core
    .sql(`
      INSERT INTO actor_channel_reads (channel_id, actor_id, epoch, joined_seq, read_seq) VALUES (?, ?, ?, 0, ?)
      ON CONFLICT (channel_id, actor_id) DO UPDATE SET read_seq = max(read_seq, excluded.read_seq)
      WHERE epoch = excluded.epoch`)
    .run(id, actorId, epoch, through);
  // Sent even when the mark did not move.
  core.changed({ channelId: id, directory: true, memberActorId: actorId });
}

/** Marks one received message read; answers false when the actor never received it. The first time of reading stays. */
export function markMessageRead(core: ChannelCore, actorId: string, messageId: string): boolean {
  const marked = core
    .sql(`
      UPDATE actor_deliveries SET state = 'read', read_at = coalesce(read_at, ?)
      WHERE message_id = ? AND receiver_id = ?`)
    .run(core.actors.now(), messageId, actorId);
  // A delivery that was already read still matches the UPDATE and counts as changed, so a repeated
  // call answers true as well.
  if (!changed(marked)) return false;
  // Must follow the update, or this message would still count as waiting. With the mark at 10 and
  // 11 to 13 waiting, reading 12 leaves it at 10, since 11 still waits. Reading 11 then moves it
  // to 12, just before 13, and reading 13 moves it to the channel's last message.
  core.sql(ADVANCE_READ_MARK).run(messageId, actorId);
  return true;
}

/**
 * Makes no access check; that is left to the caller.
 */
export function storedMessage(core: ChannelCore, messageId: string): StoredMessage | undefined {
  return core.sql<StoredMessage>(`SELECT ${MESSAGE_COLUMNS} FROM actor_messages WHERE id = ?`).get(messageId);
}

/** Newest first. */
function messagesBefore(core: ChannelCore, id: string, before: number, limit: number): StoredMessage[] {
  return core
    .sql<StoredMessage>(`
      SELECT ${MESSAGE_COLUMNS} FROM actor_messages WHERE channel_id = ? AND seq < ? ORDER BY seq DESC LIMIT ?`)
    .all(id, before, limit);
}

/** Turns rows that come newest first, one more than the page holds, into the page. */
function newestPage(
  core: ChannelCore,
  context: ActorContext,
  rows: readonly StoredMessage[],
  size: number,
): MessagePage {
  // The surplus row is the oldest and comes last, so the slice drops it before the page is turned
  // oldest first.
  return {
    messages: messageViews(core, context, rows.slice(0, size).reverse()),
    hasEarlier: rows.length > size,
  };
}

/**
 * Sequences are matched within the channel, so one that belongs to another channel does not count.
 */
function holds(core: ChannelCore, id: string, sequence: number): boolean {
  return core.sql("SELECT 1 FROM actor_messages WHERE channel_id = ? AND seq = ?").get(id, sequence) !== undefined;
}

function markDeliveriesRead(core: ChannelCore, id: string, actorId: string, through: number): void {
  // Covers what lies after the stored mark, up to and including through: with the mark at 10 and
  // through at 14, messages 11 to 14. Without a mark it starts from 0, and a through at or below
  // the mark touches nothing.
  core
    .sql(`
      UPDATE actor_deliveries SET state = 'read', read_at = coalesce(read_at, ?4)
      WHERE receiver_id = ?2 AND message_id IN (
        SELECT id FROM actor_messages WHERE channel_id = ?1 AND seq <= ?3 AND seq > coalesce(
          (SELECT read_seq FROM actor_channel_reads WHERE channel_id = ?1 AND actor_id = ?2 AND epoch = 'direct'), 0))`)
    .run(id, actorId, through, core.actors.now());
}

// The mark of a direct channel moves up to the first message that still waits: whoever counts the unread ones starts
// there. Readers that take message by message would otherwise leave it behind for good.
const ADVANCE_READ_MARK = `
  INSERT INTO actor_channel_reads (channel_id, actor_id, epoch, joined_seq, read_seq)
  SELECT read.channel_id, ?2, 'direct', 0, coalesce(
    (SELECT message.seq - 1
     FROM actor_messages AS message
     CROSS JOIN actor_deliveries AS delivery ON delivery.message_id = message.id AND delivery.receiver_id = ?2
     WHERE message.channel_id = read.channel_id AND delivery.state = 'received' AND message.seq > coalesce(
       (SELECT read_seq FROM actor_channel_reads WHERE channel_id = read.channel_id AND actor_id = ?2), 0)
     ORDER BY message.seq LIMIT 1),
    (SELECT max(seq) FROM actor_messages WHERE channel_id = read.channel_id))
  FROM actor_messages AS read WHERE read.id = ?1
  ON CONFLICT (channel_id, actor_id) DO UPDATE SET read_seq = excluded.read_seq
  WHERE epoch = 'direct' AND read_seq < excluded.read_seq`;

function searchInput(
  query: unknown,
  before: unknown,
  limit: unknown,
): { readonly query: string; readonly before: number; readonly limit: number } {
  // Values out of range are refused, not clamped. The blank check comes before searchAll trims, so
  // trimming cannot leave an empty query that would match every message.
  if (!isText(query, { max: 256, blank: false }) || !isWholeNumber(before, 1) || !isWholeNumber(limit, 1, PAGE_SIZE)) {
    throw plainError("invalid_input");
  }
  // The query is returned untrimmed, because search within one channel treats outer spaces as part
  // of what is sought.
  return { query, before, limit };
}
