/*
 * Checks how channel messages are paged, shown, marked read and searched, through the same
 * channels object that callers use. Each test opens its own group of Ada and Ben. Some rows, such
 * as attachments, outbox entries and outside messages, are written straight into the database to
 * set up states that the views must then reflect. Sequence numbers are looked up from the sent
 * messages, not assumed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { sha256Hex } from "@quillmoor/encoding/digests";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { insertActorMessage } from "../ledger/ledger-writes.ts";
import { TestChannels } from "../testing/test-channels.ts";
import type { ChannelChange } from "./channel-records.ts";

const invalid = { message: "invalid_input" };

function openGroup() {
  const world = new TestChannels();
  const [ada, ben] = [world.human("Ada"), world.human("Ben")];
  return { world, channels: world.channels, ada, ben, group: world.group(ada, ben) };
}

/** A message as an outside connection hands it in. */
function arrive(world: TestChannels, group: string, sender: string, name: string, content: string): void {
  // The id is derived from the sender and not from the name, so two senders who both call
  // themselves "benny" remain different authors.
  const authorId = `external:${sha256Hex(JSON.stringify(["bridge", sender]))}`;
  const messageId = insertActorMessage(world.database, {
    channelId: group,
    authorId,
    targetId: group,
    targetKind: "channel",
    content,
    createdAt: world.clock.time,
    authorDisplayName: name,
  });
  // This second row is what ties the message to an outside source. The message's own id doubles as
  // the external id, so no two arrivals collide.
  world.database
    .prepare(`
      INSERT INTO actor_channel_external_messages (message_id, source, external_id, sender_id, fingerprint)
      VALUES (?, 'bridge', ?, ?, '')`)
    .run(messageId, messageId, authorId);
}

test("history is read backwards in pages of fifty, what was said before the viewer joined included", () => {
  const { world, channels, ada, group } = openGroup();
  // 101 messages make two full pages and one message over, which shows hasEarlier both true and
  // false.
  const sequences = Array.from({ length: 101 }, (_, index) => world.sequenceOf(world.say(ada, group, `${index}`)));
  const eva = world.human("Eva");
  channels.setMember(ada, group, eva.actorId, true);
  // The upper bound is exclusive: texts(51, 101) runs from "51" to "100", fifty texts.
  const texts = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => `${from + index}`);
  const read = (before?: number) => {
    const { messages, hasEarlier } = channels.history(eva, group, before);
    return { texts: messages.map((message) => message.text), hasEarlier };
  };
  assert.deepEqual(read(), { texts: texts(51, 101), hasEarlier: true });
  // The given sequence is itself excluded, so asking before message 51 ends the page at "50" and
  // repeats nothing from the page above.
  assert.deepEqual(read(sequences[51]), { texts: texts(1, 51), hasEarlier: true });
  assert.deepEqual(read(sequences[1]), { texts: ["0"], hasEarlier: false });
  // The lowest accepted value has nothing before it and gives an empty page, not an error.
  assert.deepEqual(read(1), { texts: [], hasEarlier: false });

  const around = (index: number) => {
    const { messages, hasEarlier } = channels.around(eva, group, sequences[index]);
    return { texts: messages.map((message) => message.text), hasEarlier };
  };
  // Nothing is older than the first message, so the window holds only it and the 24 after it; the
  // missing older half is not made up with newer messages.
  assert.deepEqual(around(0), { texts: texts(0, 25), hasEarlier: false });
  // Exactly 25 messages are older. All of them fit, so there is nothing earlier to announce.
  assert.deepEqual(around(25), { texts: texts(0, 50), hasEarlier: false });
  assert.deepEqual(around(100), { texts: texts(75, 101), hasEarlier: true });
  // The last value is a proper number, but no message in the channel has it yet.
  for (const sequence of [0, 1.5, "1", sequences[100]! + 1]) {
    assert.throws(() => channels.around(eva, group, sequence), invalid);
  }
});

test("a view shows its own sender, delivery, file and quote", () => {
  const { world, channels, ada, ben, group } = openGroup();
  const elsewhere = world.say(ada, world.group(ada), "Elsewhere");
  // One emoji more than a quote holds. The quote below keeps 120 whole emoji, 240 UTF-16 units, so
  // it is measured in characters and splits none.
  const long = world.say(ben, group, "😀".repeat(121));
  const reply = world.say(ada, group, "Yes", { replyTo: long });
  world.say(ada, group, "No", { replyTo: elsewhere });
  world.database
    .prepare(
      "INSERT INTO actor_channel_attachments (message_id, name, mime, bytes) VALUES (?, 'a.txt', 'text/plain', ?)",
    )
    .run(reply, new Uint8Array(3));
  // The queued outbox row is what makes Ada's own view say "sending"; Ben sees the same message as
  // received.
  world.database
    .prepare(`
      INSERT INTO actor_channel_outbox
        (message_id, source, source_epoch, actor_generation, member_epoch, actor_expires_at, state)
      VALUES (?, 'source', 'epoch', 1, 'epoch', 1, 'queued')`)
    .run(reply);

  const [, own, misquoted] = channels.history(ada, group).messages;
  // The revision is taken from the view itself, so the comparison below leaves its value open.
  const revision = own!.revision;
  assert.deepEqual(own, {
    sequence: world.sequenceOf(reply),
    messageId: reply,
    revision,
    author: "Ada",
    text: "Yes",
    at: world.clock.time,
    status: "sending",
    attachment: { name: "a.txt", type: "text/plain", size: 3 },
    sender: { id: ada.actorId, displayName: "Ada", kind: "quillmoor", actorKind: "human", isSelf: true },
    replyToMessageId: long,
    replyTo: { author: "Ben", text: "😀".repeat(120) },
  });
  assert.equal(misquoted!.replyToMessageId, elsewhere);
  assert.equal(misquoted!.replyTo, undefined, "a message of another channel is not quoted");
  assert.equal(channels.history(ben, group).messages[1]!.status, "received");
});

test("an outside sender who is known to be a human is shown as that human, and stays the author", () => {
  const { world, channels, ada, ben, group } = openGroup();
  // In the first arrival the sender id equals the display name; in the second it is a separate id.
  // The two later differ in whose name they show.
  arrive(world, group, "benny", "benny", "known by name alone");
  arrive(world, group, "u-17", "benny", "known by an id");
  const senders = (viewer: ActorContext) =>
    channels.history(viewer, group).messages.map(({ author, status, sender }) => [author, status, sender.isSelf]);

  assert.deepEqual(senders(ben), [
    ["benny", "received", false],
    ["benny", "received", false],
  ]);
  // The hook now names Ben for both senders, so both count as his own. Only the one known by name
  // alone takes over his display name.
  channels.humanForExternalSender = () => ben.actorId;
  assert.deepEqual(senders(ben), [
    ["Ben", "received", true],
    ["benny", "received", true],
  ]);
  assert.deepEqual(senders(ada)[0], ["Ben", "received", false]);
  // An unknown actor, a bot and a hook that throws must all leave the view as it was without a
  // hook.
  for (const hook of [() => "nobody", () => world.bot("Helper").actorId, () => assert.fail()]) {
    channels.humanForExternalSender = hook;
    assert.deepEqual(senders(ben)[0], ["benny", "received", false]);
  }
});

test("a read mark never goes back, reads the deliveries up to it, and tells the reader's other clients", () => {
  const { world, channels, ada, ben } = openGroup();
  const direct = world.direct(ada, ben);
  const sequences = ["1", "2", "3"].map((text) => world.sequenceOf(world.say(ada, direct, text)));
  const heard: ChannelChange[] = [];
  channels.onChange((change) => heard.push(change));
  // Shows the time of reading for read deliveries and the state for the others, so one list proves
  // both.
  const deliveries = () =>
    world.database
      .prepare<{ state: string; read_at: number | null }>("SELECT state, read_at FROM actor_deliveries ORDER BY rowid")
      .all()
      .map((row) => (row.state === "read" ? row.read_at : row.state));

  const first = world.clock.time;
  // Zero is accepted although no message has it, and reads nothing.
  channels.markRead(ben, direct, 0);
  assert.deepEqual(deliveries(), ["received", "received", "received"]);
  channels.markRead(ben, direct, sequences[1]);
  // The clock moves on before the later marks. Had they touched the first two deliveries again,
  // those would show the new time; only the third does.
  world.clock.time += 1_000;
  channels.markRead(ben, direct, sequences[0]);
  channels.markRead(ben, direct, sequences[2]);
  assert.deepEqual(deliveries(), [first, first, first + 1_000]);
  assert.deepEqual(heard.at(-1), { channelId: direct, directory: true, memberActorId: ben.actorId });

  // A real sequence from another channel that Ben can read is still refused for this one.
  const elsewhere = world.sequenceOf(world.say(ada, world.group(ada, ben), "Elsewhere"));
  for (const through of [elsewhere, -1, 0.5, "1"])
    assert.throws(() => channels.markRead(ben, direct, through), invalid);
});

test("a search finds the plain text, in ASCII letters of either case", () => {
  const { world, channels, ada, group } = openGroup();
  for (const text of ["100% ÄPFEL", "100 äpfel", "none"]) world.say(ada, group, text);
  const found = (query: string) => channels.search(ada, group, query).messages.map((message) => message.text);
  // The percent sign is matched literally, so "100 äpfel" is not found.
  assert.deepEqual(found("100% "), ["100% ÄPFEL"]);
  assert.deepEqual(found("PFEL"), ["100% ÄPFEL", "100 äpfel"]);
  // Lowering only ASCII letters leaves "Ä" and "ä" different, while "PFEL" above matches both.
  assert.deepEqual(found("äpfel"), ["100 äpfel"]);
  assert.deepEqual(found(" none"), []);
  assert.equal(channels.searchAll(ada, " none ").matches.length, 1, "only the search over all channels trims");
  // Each row spoils one argument and leaves the other two valid. The limit may run from 1 to 50.
  for (const [query, before, limit] of [
    ["  ", 1, 1],
    ["x".repeat(257), 1, 1],
    ["x", 0, 1],
    ["x", "9", 1],
    ["x", 1, 51],
    ["x", 1, 0],
  ]) {
    assert.throws(() => channels.search(ada, group, query, before, limit), invalid);
    assert.throws(() => channels.searchAll(ada, query, before, limit), invalid);
  }
});

test("a search over all channels covers exactly those that the viewer can read now", () => {
  const { world, channels, ada, ben, group } = openGroup();
  const eva = world.human("Eva");
  const [left, dissolved, direct] = [world.group(ada, ben), world.group(ada, ben), world.direct(ben, ada)];
  // The last two channels do not include Ben, so their needles must stay out of his results.
  for (const id of [group, left, dissolved, direct, world.group(ada, eva), world.direct(ada, eva)]) {
    world.say(ada, id, "needle");
  }
  channels.leave(ben, left, 1);
  channels.dissolve(ada, dissolved, 1, 1);
  channels.setListHidden(ben, group, true);

  // Matches come newest first, the reverse of the order in which the needles were said. The group
  // he left is missing; the hidden and the dissolved ones are not.
  const all = channels.searchAll(ben, "needle");
  assert.deepEqual(
    all.matches.map((match) => match.channel.id),
    [direct, dissolved, group],
  );
  assert.equal(all.nextBefore, null);
  const first = channels.searchAll(ben, "needle", undefined, 2);
  // The cursor is the last match shown. As it is exclusive, the next page starts with the third
  // match.
  assert.equal(first.nextBefore, first.matches[1]!.message.sequence);
  assert.equal(channels.searchAll(ben, "needle", first.nextBefore, 2).matches[0]!.channel.id, group);
});
