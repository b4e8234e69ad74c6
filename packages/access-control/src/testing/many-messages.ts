/*
 * Bulk-inserts messages with one recursive SQL statement and then, depending on whether the author
 * has a direct peer in the channel, adds deliveries for that peer or mentions for a group.
 */
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { TestChannels } from "./test-channels.ts";

/**
 * For benchmarks: writes thousands of messages into a channel at once. Every tenth answers an earlier one, and every
 * fiftieth of a group mentions the given member.
 */
export function fillChannel(
  world: TestChannels,
  author: ActorContext,
  channelId: string,
  count: number,
  mentioned: ActorContext = author,
): void {
  const { database, channels } = world;
  const receiverId = channels.directPeer(author, channelId);
  // Seqs go on from the highest one in the whole table, not just in this channel: with a latest of
  // 30, n = 10 gets seq 40 and replies to seq 39. The recursion starts at 1 before it compares
  // with the count, so a count of 0 still writes one message.
  database
    .prepare(`
      WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ?1)
      INSERT INTO actor_messages
        (id, seq, channel_id, author_id, target_id, content, reply_to, created_at, target_kind, author_display_name)
      SELECT ?2 || ':' || (latest + n), latest + n, ?2, ?3, ?4,
        'Message ' || n || ' says a few words to the others.',
        CASE WHEN n % 10 = 0 THEN ?2 || ':' || (latest + n - 1) END, n, iif(?5, 'actor', 'channel'), 'Ada'
      FROM numbers, (SELECT coalesce(max(seq), 0) AS latest FROM actor_messages)`)
    .run(count, channelId, author.actorId, receiverId ?? channelId, receiverId ? 1 : 0);
  if (receiverId) {
    database
      .prepare(`
        INSERT INTO actor_deliveries (message_id, receiver_id, state, received_at)
        SELECT id, ?, 'received', 1 FROM actor_messages WHERE channel_id = ?
        ON CONFLICT DO NOTHING`)
      .run(receiverId, channelId);
  } else {
    // Picks by seq, not by n: after a latest of 30, a count of 100 fills 31 to 130, and the
    // mentions fall on 50 and 100.
    database
      .prepare(`
        INSERT INTO actor_channel_mentions (message_id, actor_id, start, "end", display_name, actor_kind)
        SELECT id, ?, 0, 4, 'Ada', 'human' FROM actor_messages WHERE channel_id = ? AND seq % 50 = 0
        ON CONFLICT DO NOTHING`)
      .run(mentioned.actorId, channelId);
  }
}
