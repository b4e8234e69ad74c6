import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import { BoundedMap } from "../collaboration/network/bounded-map.ts";

const ACTORS_MAX = 10_000;

const remembered = new WeakMap<SqlDatabase, BoundedMap<string, GroupUnread>>();

/**
 * What an actor has not read in its groups, as it was last counted. Whoever asks must not have written messages or
 * mentions in the same transaction: a count would outlive their rollback.
 */
export function groupUnread(database: SqlDatabase, actorId: string): GroupUnread {
  let actors = remembered.get(database);
  if (!actors) {
    actors = new BoundedMap(ACTORS_MAX);
    remembered.set(database, actors);
  }
  let unread = actors.get(actorId);
  if (!unread) {
    unread = new GroupUnread(database, actorId);
    actors.set(actorId, unread);
  }
  return unread;
}

/**
 * Clients ask after every message, and some never read. Messages and mentions never change or go, so each is looked
 * at once and only what came since the last time is added.
 */
export class GroupUnread {
  readonly #database: SqlDatabase;
  readonly #actorId: string;
  readonly #counts = new Map<string, MessageCount>();
  /** The sequences of mentioning messages that wait for their acknowledgement, by channel and message id. */
  readonly #mentions = new Map<string, Map<string, number>>();
  #seen: MentionRows = { mention: 0, acknowledgement: 0 };

  constructor(database: SqlDatabase, actorId: string) {
    this.#database = database;
    this.#actorId = actorId;
  }

  /** How many messages of others a group holds after a sequence. `latest` is the group's last one. */
  messagesAfter(channelId: string, sequence: number, latest: number): number {
    const known = this.#counts.get(channelId);
    const { through, count } = known?.after === sequence ? known : { through: sequence, count: 0 };
    if (latest <= through) return count;
    const { added } = preparedOnce<{ added: number }>(
      this.#database,
      `SELECT count(*) AS added FROM actor_messages
       WHERE channel_id = ? AND seq > ? AND target_kind = 'channel' AND author_id <> ?`,
    ).get(channelId, through, this.#actorId)!;
    this.#counts.set(channelId, { after: sequence, through: latest, count: count + added });
    return count + added;
  }

  /** The group's messages after a sequence that mention the actor and wait for its acknowledgement. */
  mentionsAfter(channelId: string, sequence: number): { readonly count: number; readonly first: number | null } {
    let count = 0;
    let first: number | null = null;
    for (const mentioned of this.#mentions.get(channelId)?.values() ?? []) {
      if (mentioned <= sequence) continue;
      count += 1;
      first = Math.min(mentioned, first ?? mentioned);
    }
    return { count, first };
  }

  /** Takes in the mentions and acknowledgements that are new. */
  refreshMentions(): void {
    const latest = preparedOnce<MentionRows>(this.#database, LATEST_ROWS).get()!;
    if (this.#mentions.size > 0 && latest.acknowledgement > this.#seen.acknowledgement) {
      const acknowledged = preparedOnce<Omit<Mention, "sequence">>(this.#database, NEW_ACKNOWLEDGEMENTS);
      for (const { channelId, messageId } of acknowledged.all(this.#seen.acknowledgement, this.#actorId)) {
        this.#mentions.get(channelId)?.delete(messageId);
      }
    }
    if (latest.mention > this.#seen.mention) {
      const added = preparedOnce<Mention>(this.#database, NEW_MENTIONS).all(this.#actorId, this.#seen.mention);
      for (const { channelId, messageId, sequence } of added) {
        const waiting = this.#mentions.get(channelId);
        if (waiting) waiting.set(messageId, sequence);
        else this.#mentions.set(channelId, new Map([[messageId, sequence]]));
      }
    }
    this.#seen = latest;
  }
}

interface MessageCount {
  readonly after: number;
  /** The last message that was counted. */
  readonly through: number;
  readonly count: number;
}

interface Mention {
  readonly channelId: string;
  readonly messageId: string;
  readonly sequence: number;
}

/** Row ids grow, since no row of the two tables is ever deleted. */
interface MentionRows {
  readonly mention: number;
  readonly acknowledgement: number;
}

const LATEST_ROWS = `
  SELECT coalesce((SELECT max(rowid) FROM actor_channel_mentions), 0) AS mention,
    coalesce((SELECT max(rowid) FROM actor_channel_mention_reads), 0) AS acknowledgement`;

const NEW_MENTIONS = `
  SELECT message.channel_id AS channelId, message.id AS messageId, message.seq AS sequence
  FROM actor_channel_mentions AS mention CROSS JOIN actor_messages AS message ON message.id = mention.message_id
  WHERE mention.actor_id = ?1 AND mention.rowid > ?2 AND NOT EXISTS (
      SELECT 1 FROM actor_channel_mention_reads AS acknowledged
      WHERE acknowledged.message_id = mention.message_id AND acknowledged.actor_id = ?1)
    AND message.target_kind = 'channel' AND message.author_id <> ?1`;

const NEW_ACKNOWLEDGEMENTS = `
  SELECT message.channel_id AS channelId, message.id AS messageId
  FROM actor_channel_mention_reads AS acknowledged
  CROSS JOIN actor_messages AS message ON message.id = acknowledged.message_id
  WHERE acknowledged.rowid > ? AND acknowledged.actor_id = ?`;
