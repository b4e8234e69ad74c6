import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import { countUnread } from "./group-unread.ts";

/** One conversation in an actor's inbox. Its text is compared, so each kind has its keys in one order. */
export type InboxItem = DirectInboxItem | GroupInboxItem;

interface DirectInboxItem {
  readonly channelId: string;
  readonly kind: "direct";
  readonly peerActorId: string;
  readonly latestMessage: InboxMessage | null;
  readonly unreadCount: number;
}

interface GroupInboxItem {
  readonly channelId: string;
  readonly kind: "group";
  readonly title: string | null;
  readonly unreadCount: number;
  /** Counts messages that mention the actor until it acknowledges them, read or not. */
  readonly mentionUnreadCount: number;
  readonly firstUnreadMentionSequence?: number;
  readonly latestMessage: InboxMessage | null;
}

interface InboxMessage {
  readonly id: string;
  readonly sequence: string;
  readonly authorId: string;
  readonly text: string;
  readonly at: number;
}

/** The conversations of an actor as they are now: direct ones, then groups, each kind in the order of their ids. */
export function inboxItems(database: SqlDatabase, actorId: string): InboxItem[] {
  const directs = preparedOnce<DirectRow>(database, DIRECTS).all(actorId);
  countUnread(database, actorId);
  const groups = preparedOnce<GroupRow>(database, GROUPS).all(actorId);
  return [...directs.map(directItem), ...groups.map(groupItem)];
}

interface LatestRow {
  /** Null, like all that follows, when the channel holds no message. */
  readonly id: string | null;
  readonly sequence: number;
  readonly authorId: string;
  readonly text: string;
  readonly at: number;
}

interface DirectRow extends LatestRow {
  readonly channelId: string;
  readonly peerActorId: string;
  readonly unreadCount: number;
}

interface GroupRow extends LatestRow {
  readonly channelId: string;
  readonly title: string | null;
  readonly unreadCount: number;
  readonly mentionUnreadCount: number;
  readonly firstUnreadMentionSequence: number | null;
}

function directItem(row: DirectRow): DirectInboxItem {
  const { channelId, peerActorId, unreadCount } = row;
  return { channelId, kind: "direct", peerActorId, latestMessage: latestMessage(row), unreadCount };
}

function groupItem(row: GroupRow): GroupInboxItem {
  const { channelId, title, unreadCount, mentionUnreadCount, firstUnreadMentionSequence } = row;
  return {
    channelId,
    kind: "group",
    title,
    unreadCount,
    mentionUnreadCount,
    ...(firstUnreadMentionSequence !== null && { firstUnreadMentionSequence }),
    latestMessage: latestMessage(row),
  };
}

function latestMessage({ id, sequence, authorId, text, at }: LatestRow): InboxMessage | null {
  return id === null ? null : { id, sequence: String(sequence), authorId, text, at };
}

const LATEST =
  "latest.id, latest.seq AS sequence, latest.author_id AS authorId, latest.content AS text, latest.created_at AS at";

// Deliveries have no index by receiver. All up to the read mark are read, so only what came after it is looked at.
const DIRECTS = `
  SELECT channel.id AS channelId, iif(channel.owner_id = ?1, channel.peer_id, channel.owner_id) AS peerActorId,
    (SELECT count(*) FROM actor_messages AS message
     CROSS JOIN actor_deliveries AS delivery ON delivery.message_id = message.id AND delivery.receiver_id = ?1
     WHERE message.channel_id = channel.id AND message.seq > coalesce(position.read_seq, 0)
       AND delivery.state = 'received') AS unreadCount, ${LATEST}
  FROM actor_channels AS channel
  LEFT JOIN actor_channel_reads AS position
    ON position.channel_id = channel.id AND position.actor_id = ?1 AND position.epoch = 'direct'
  LEFT JOIN actor_messages AS latest ON latest.seq = (
    SELECT seq FROM actor_messages WHERE channel_id = channel.id AND target_kind = 'actor' ORDER BY seq DESC LIMIT 1)
  WHERE channel.id IN (
    SELECT id FROM actor_channels WHERE owner_id = ?1 AND peer_id IS NOT NULL
    UNION ALL SELECT id FROM actor_channels WHERE peer_id = ?1)
  ORDER BY channel.id`;

// Mentions wait until they are acknowledged, whatever was read; those from before the membership don't concern it.
const WAITING = `
  waiting_mentions WHERE actor_id = ?1 AND channel_id = channel.id AND seq > coalesce(position.joined_seq, 0)`;

const GROUPS = `
  SELECT channel.id AS channelId, channel.title, unread.count AS unreadCount,
    (SELECT count(*) FROM ${WAITING}) AS mentionUnreadCount,
    (SELECT min(seq) FROM ${WAITING}) AS firstUnreadMentionSequence, ${LATEST}
  FROM actor_channel_members AS member
  JOIN actor_channels AS channel ON channel.id = member.channel_id AND channel.peer_id IS NULL
  JOIN unread_messages AS unread ON unread.actor_id = ?1 AND unread.channel_id = member.channel_id
  LEFT JOIN actor_channel_reads AS position
    ON position.channel_id = member.channel_id AND position.actor_id = ?1 AND position.epoch = member.epoch
  LEFT JOIN actor_messages AS latest ON latest.seq = (
    SELECT seq FROM actor_messages WHERE channel_id = channel.id AND target_kind = 'channel' ORDER BY seq DESC LIMIT 1)
  WHERE member.actor_id = ?1 AND NOT EXISTS (
    SELECT 1 FROM actor_channel_list_states AS list
    WHERE list.channel_id = member.channel_id AND list.actor_id = ?1 AND list.hidden = 1)
  ORDER BY member.channel_id`;
