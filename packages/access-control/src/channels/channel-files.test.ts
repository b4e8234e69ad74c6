/*
 * Checks reading of stored attachments and images through the channel API: chunk boundaries,
 * access after a departure, the pending and ready states of an image, and strict base64.
 * Attachment and image rows are written straight into the test database, and the reads go through
 * world.channels.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { TestChannels } from "../testing/test-channels.ts";
import { canonicalBase64 } from "./channel-files.ts";

/**
 * Puts the attachment row beside an ordinary message, since files are addressed by that message's
 * sequence.
 */
function sendFile(bytes: Uint8Array) {
  const world = new TestChannels();
  const [ada, ben] = [world.human("Ada"), world.human("Ben")];
  const group = world.group(ada, ben);
  const messageId = world.say(ada, group, "[Attachment: a.bin]");
  world.database
    .prepare("INSERT INTO actor_channel_attachments (message_id, name, mime, bytes) VALUES (?, 'a.bin', 'a/b', ?)")
    .run(messageId, bytes);
  return { world, ada, ben, group, messageId, sequence: world.sequenceOf(messageId) };
}

test("a file is read to its end in chunks of 64 KiB", () => {
  // Values wrap at 256 in a Uint8Array, so the content repeats, but the length is no multiple of a
  // chunk.
  const bytes = Uint8Array.from({ length: 150_000 }, (_, index) => index);
  const { world, ben, group, sequence } = sendFile(bytes);
  const chunks: Buffer[] = [];
  for (let offset = 0; offset < bytes.length; ) {
    const chunk = world.channels.attachmentChunk(ben, group, sequence, offset)!;
    assert.deepEqual([chunk.name, chunk.type, chunk.size], ["a.bin", "a/b", bytes.length]);
    chunks.push(Buffer.from(chunk.base64, "base64"));
    offset = chunk.nextOffset;
  }
  // Two full chunks make 131,072 bytes, which leaves 150,000 - 131,072 = 18,928 for the last.
  assert.deepEqual(
    chunks.map((chunk) => chunk.length),
    [65_536, 65_536, 18_928],
  );
  assert.ok(Buffer.concat(chunks).equals(bytes));
  // An offset equal to the size is a valid empty read; one byte more is refused.
  const end = world.channels.attachmentChunk(ben, group, sequence, bytes.length)!;
  assert.deepEqual([end.base64, end.nextOffset], ["", bytes.length]);
  assert.throws(() => world.channels.attachmentChunk(ben, group, sequence, bytes.length + 1), {
    message: "invalid_input",
  });
});

test("the file just read is no longer there for who left the group", () => {
  const { world, ada, ben, group, sequence } = sendFile(new Uint8Array(10));
  // This first read matters: it puts the file among the recently kept ones, so the second read
  // shows that access is checked before that store is used.
  assert.ok(world.channels.attachmentChunk(ben, group, sequence, 0));
  world.channels.setMember(ada, group, ben.actorId, false);
  assert.throws(() => world.channels.attachmentChunk(ben, group, sequence, 0), { message: "channel_denied" });
});

test("an image is served once it is ready, and never as a file", () => {
  const world = new TestChannels();
  const ada = world.human("Ada");
  const group = world.group(ada);
  const messageId = world.say(ada, group, "");
  const sequence = world.sequenceOf(messageId);
  // The chunk starts at offset 1, so of the bytes 1, 2, 3 it holds 2 and 3, which encode to
  // "AgM=".
  const read = () => [
    world.channels.attachment(ada, group, sequence),
    world.channels.image(ada, group, sequence)?.bytes,
    world.channels.attachmentChunk(ada, group, sequence, 1)?.base64,
  ];
  world.database
    .prepare("INSERT INTO actor_channel_images (message_id, media_id, state) VALUES (?, 'm', 'pending')")
    .run(messageId);
  assert.deepEqual(read(), [null, undefined, undefined]);
  world.database
    .prepare("UPDATE actor_channel_images SET mime = 'image/png', bytes = ?, state = 'ready'")
    .run(new Uint8Array([1, 2, 3]));
  assert.deepEqual(read(), [null, new Uint8Array([1, 2, 3]), "AgM="]);
});

test("base64 has one accepted form", () => {
  assert.deepEqual(canonicalBase64("AgM=", 4), new Uint8Array([2, 3]));
  assert.deepEqual(canonicalBase64("", 4), new Uint8Array());
  // In order: missing padding, leftover bits that are not zero, the URL alphabet, a space, eight
  // characters where four are allowed, and a value that is no text.
  for (const text of ["AgM", "AgN=", "_-==", "Ag M=", "AgMAAA==", null]) assert.equal(canonicalBase64(text, 4), null);
});
