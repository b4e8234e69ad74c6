// An inbox sync on a server with 500,000 messages, held against raw SQL that reads the same rows.

import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { fillChannel } from "../../testing/many-messages.ts";
import { TestChannels } from "../../testing/test-channels.ts";
import { syncActorInbox } from "./actor-inbox-projection.ts";

const world = new TestChannels();
const { channels, database } = world;
const ada = world.human("Ada");
const reader = memberOfTen("Ben", 50_000);
const newcomer = memberOfTen("Cleo", 100);

const plain = rawInbox();
await reportComparedTimes(
  "with 500,000 unread messages",
  () => sync(reader.context),
  () => plain(reader.context.actorId),
  "raw SQL",
  0.5,
);
readAll(reader);
readAll(newcomer);
await reportComparedTimes(
  "with 500,000 read messages",
  () => sync(reader.context),
  () => plain(reader.context.actorId),
  "raw SQL",
  0.5,
);
await reportComparedTimes(
  "with 500,000 read messages",
  () => sync(reader.context),
  () => sync(newcomer.context),
  "the same with 1,000",
  1.25,
);

interface Member {
  readonly context: ActorContext;
  readonly channelIds: readonly string[];
  cursor?: string;
}

/** Someone who shares one direct channel and nine groups with Ada, each with so many messages of hers. */
function memberOfTen(name: string, messages: number): Member {
  const context = world.human(name);
  const groups = Array.from({ length: 9 }, () => world.group(ada, context));
  const channelIds = [world.direct(ada, context), ...groups];
  for (const channelId of channelIds) fillChannel(world, ada, channelId, messages, context);
  return { context, channelIds };
}

function readAll({ context, channelIds }: Member): void {
  for (const channelId of channelIds) {
    const { sequence } = channels.history(context, channelId).messages.at(-1)!;
    channels.markRead(context, channelId, sequence);
  }
  database
    .prepare(`
      INSERT INTO actor_channel_mention_reads (message_id, actor_id)
      SELECT message_id, actor_id FROM actor_channel_mentions WHERE actor_id = ?`)
    .run(context.actorId);
}

function sync({ actorId, generation }: ActorContext): unknown {
  return syncActorInbox(database, { actorId, generation, limit: 50 });
}

/** The newest message and the unread count of each channel, then the stored inbox and a page of it. */
function rawInbox(): (actorId: string) => void {
  const directs = database.prepare<{ id: string }>(
    "SELECT id FROM actor_channels WHERE peer_id = ?1 OR (owner_id = ?1 AND peer_id IS NOT NULL)",
  );
  const groups = database.prepare<{ id: string }>(
    "SELECT channel_id AS id FROM actor_channel_members WHERE actor_id = ?",
  );
  const position = database.prepare<{ floor: number }>(
    "SELECT max(joined_seq, read_seq) AS floor FROM actor_channel_reads WHERE channel_id = ? AND actor_id = ?",
  );
  const newest = database.prepare("SELECT * FROM actor_messages WHERE channel_id = ? ORDER BY seq DESC LIMIT 1");
  const unreadDirect = database.prepare(`
    SELECT count(*) FROM actor_messages AS message JOIN actor_deliveries ON message_id = message.id AND receiver_id = ?
    WHERE channel_id = ? AND seq > ? AND state = 'received'`);
  const unread = database.prepare(
    "SELECT count(*) FROM actor_messages WHERE author_id <> ? AND channel_id = ? AND seq > ?",
  );
  const mentions = database.prepare(`
    SELECT count(*) FROM actor_channel_mentions AS mention WHERE actor_id = ? AND NOT EXISTS (
      SELECT 1 FROM actor_channel_mention_reads AS seen
      WHERE seen.message_id = mention.message_id AND seen.actor_id = mention.actor_id)`);
  const stored = database.prepare("SELECT * FROM actor_inbox_rows WHERE actor_id = ?");
  const page = database.prepare(
    "SELECT * FROM actor_inbox_rows WHERE actor_id = ? AND revision > 0 ORDER BY revision LIMIT 51",
  );
  const read = (actorId: string, channelId: string, count: typeof unread) => {
    newest.get(channelId);
    count.get(actorId, channelId, position.get(channelId, actorId)?.floor ?? 0);
  };
  return (actorId) =>
    database.transaction(() => {
      for (const { id } of directs.all(actorId)) read(actorId, id, unreadDirect);
      for (const { id } of groups.all(actorId)) read(actorId, id, unread);
      mentions.get(actorId);
      stored.all(actorId);
      page.all(actorId);
    });
}
