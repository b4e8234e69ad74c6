/*
 * Runs the message writes against a test database and checks two orders: that of the messages by
 * `seq` and that of the change log by `revision`. The direct channel id is checked without a
 * database.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import { actorChannelId, announceMessage, insertActorMessage } from "./ledger-writes.ts";

test("messages are numbered across all channels, and an announced one moves to the end of the change log", () => {
  const { database } = openTestServerDatabase();
  const say = (channelId: string) =>
    insertActorMessage(database, {
      channelId,
      authorId: "ann",
      targetId: "ben",
      targetKind: "actor",
      content: "hello",
      createdAt: 1,
    });
  // Channel "one" comes twice with "two" between, so numbering per channel would give two messages
  // the same `seq`.
  const ids = [say("one"), say("two"), say("one")];
  const column = (sql: string) =>
    database
      .prepare(sql)
      .all()
      .map((row) => row.id);
  assert.deepEqual(column("SELECT id FROM actor_messages ORDER BY seq"), ids);
  announceMessage(database, ids[0]!);
  const log = column("SELECT message_id AS id FROM actor_channel_changes ORDER BY revision");
  // Only `ids[0]` is announced here, so the entries of the other two come with their insertion.
  // Its old entry is deleted first, so it appears once, at the end.
  assert.deepEqual(log, [ids[1], ids[2], ids[0]]);
});

test("two actors have one direct channel for ever, whoever writes first", () => {
  // A fixed value, since a change to the hash, the JSON form or the sorting would give existing
  // pairs of actors a new channel.
  const id = "dm:b1709963f07f81eeca4e45528534938a5aa515e80299bce82c8db341a92da92d";
  assert.equal(actorChannelId("human://server/a", "session://server/b"), id);
  assert.equal(actorChannelId("session://server/b", "human://server/a"), id);
});
