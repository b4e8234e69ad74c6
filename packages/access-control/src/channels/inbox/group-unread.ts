import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import { extendRunningTable } from "../running-tables.ts";

/**
 * Brings `unread_messages` and `waiting_mentions` up to date for an actor and its groups. Clients ask after every
 * message, and some never read.
 */
export function countUnread(database: SqlDatabase, actorId: string): void {
  extendRunningTable(database, TABLES, COUNT_MESSAGES, actorId);

  const latest = preparedOnce<MentionRows>(database, LATEST_ROWS).get()!;
  const seen = preparedOnce<MentionRows>(database, SEEN_ROWS).get(actorId);
  if (seen && latest.acknowledgement > seen.acknowledgement) {
    preparedOnce(database, DROP_ACKNOWLEDGED).run(actorId, seen.acknowledgement);
  }
  if (!seen || latest.mention > seen.mention) {
    preparedOnce(database, ADD_WAITING).run(actorId, seen?.mention ?? 0);
  }
  if (latest.mention !== seen?.mention || latest.acknowledgement !== seen.acknowledgement) {
    preparedOnce(database, REMEMBER_ROWS).run(actorId, latest.mention, latest.acknowledgement);
  }
}

const TABLES = `
  CREATE TEMP TABLE IF NOT EXISTS unread_messages (
    actor_id, channel_id, after_seq, through_seq, count, PRIMARY KEY (actor_id, channel_id)) WITHOUT ROWID;
  CREATE TEMP TABLE IF NOT EXISTS waiting_mentions (
    actor_id, channel_id, seq, PRIMARY KEY (actor_id, channel_id, seq)) WITHOUT ROWID;
  CREATE TEMP TABLE IF NOT EXISTS seen_mentions (actor_id PRIMARY KEY, mention, acknowledgement) WITHOUT ROWID`;

// A count goes on from the last one, unless the actor has read on or joined anew since.
const COUNT_MESSAGES = `
  INSERT INTO unread_messages (actor_id, channel_id, after_seq, through_seq, count)
  SELECT ?1, present.channel_id, floor, max(floor, latest), coalesce(known.count, 0) + (
    SELECT count(*) FROM actor_messages AS message
    WHERE message.channel_id = present.channel_id AND message.seq > coalesce(known.through_seq, floor)
      AND message.target_kind = 'channel' AND message.author_id <> ?1)
  FROM (
    SELECT member.channel_id, max(coalesce(joined_seq, 0), coalesce(read_seq, 0)) AS floor,
      coalesce((SELECT max(seq) FROM actor_messages WHERE channel_id = member.channel_id), 0) AS latest
    FROM actor_channel_members AS member
    LEFT JOIN actor_channel_reads AS position USING (channel_id, actor_id, epoch)
    WHERE member.actor_id = ?1) AS present
  LEFT JOIN unread_messages AS known
    ON known.actor_id = ?1 AND known.channel_id = present.channel_id AND known.after_seq = floor
  WHERE known.count IS NULL OR latest > known.through_seq
  ON CONFLICT (actor_id, channel_id)
  DO UPDATE SET after_seq = excluded.after_seq, through_seq = excluded.through_seq, count = excluded.count`;

/** Row ids grow, since no row of the two tables is ever deleted. */
interface MentionRows {
  readonly mention: number;
  readonly acknowledgement: number;
}

const LATEST_ROWS = `
  SELECT coalesce((SELECT max(rowid) FROM actor_channel_mentions), 0) AS mention,
    coalesce((SELECT max(rowid) FROM actor_channel_mention_reads), 0) AS acknowledgement`;

const SEEN_ROWS = "SELECT mention, acknowledgement FROM seen_mentions WHERE actor_id = ?";

const REMEMBER_ROWS = `
  INSERT INTO seen_mentions (actor_id, mention, acknowledgement) VALUES (?, ?, ?)
  ON CONFLICT (actor_id) DO UPDATE SET mention = excluded.mention, acknowledgement = excluded.acknowledgement`;

const DROP_ACKNOWLEDGED = `
  DELETE FROM waiting_mentions WHERE actor_id = ?1 AND (channel_id, seq) IN (
    SELECT message.channel_id, message.seq
    FROM actor_channel_mention_reads AS acknowledged
    CROSS JOIN actor_messages AS message ON message.id = acknowledged.message_id
    WHERE acknowledged.rowid > ?2 AND acknowledged.actor_id = ?1)`;

const ADD_WAITING = `
  INSERT INTO waiting_mentions (actor_id, channel_id, seq)
  SELECT ?1, message.channel_id, message.seq
  FROM actor_channel_mentions AS mention CROSS JOIN actor_messages AS message ON message.id = mention.message_id
  WHERE mention.actor_id = ?1 AND mention.rowid > ?2 AND NOT EXISTS (
      SELECT 1 FROM actor_channel_mention_reads AS acknowledged
      WHERE acknowledged.message_id = mention.message_id AND acknowledged.actor_id = ?1)
    AND message.target_kind = 'channel' AND message.author_id <> ?1
  ON CONFLICT DO NOTHING`;
