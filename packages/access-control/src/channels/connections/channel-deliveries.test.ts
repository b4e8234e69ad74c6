/*
 * Drives claiming, settling and chunked file reads through a simulated outside connection and
 * checks what the outbox records. Most tests open a fresh world with one group mirrored as the
 * source "room", send messages through the service, then issue connection commands and look at the
 * returned delivery, the error or the stored state. The extension object is the one thing the
 * tests share, so hooks set by one have to be gone before the next begins. The last test replaces
 * fixed scenarios with 1,200 random steps and checks every state change against the list of
 * permitted moves at the end.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { randomNumbers } from "@quillmoor/encoding/testing/random-numbers";
import { OutsideConnection } from "../../testing/outside-connection.ts";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";
import { type CommunicationExtension, installCommunicationExtension } from "../communication-extension.ts";
import type { ChannelOutboundDelivery } from "./channel-deliveries.ts";

/** The extension of this file's process. A test gives it the hooks that it needs, and takes them back. */
const extension: { -readonly [Hook in keyof CommunicationExtension]: CommunicationExtension[Hook] } = {};
// Installed once and still empty. The hooks that tests assign later take effect because they are
// set on this same object.
installCommunicationExtension(extension);

const PNG = new Uint8Array([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 1, 2, 3]);

function openMirroredGroup() {
  const world = openTestCollaboration();
  const { service } = world;
  const [ann, ben, helper] = [world.human("Ann"), world.human("Ben"), world.bot("Helper")];
  const group = service.createChannelGroup(ann, "Group", [ben.actorId, helper.actorId], "g1").id;
  const outside = new OutsideConnection(world);
  outside.configure({ room: group });
  const say = (author = ann, text = "Hello") => service.sendChannel(author, group, crypto.randomUUID(), text).messageId;
  const claim = (): ChannelOutboundDelivery | null => outside.send("claim");
  // The delivery supplies the three values that name an attempt. The remaining params are spread
  // last, so they could also override those.
  const act = (method: string, { source, messageId, attemptId }: ChannelOutboundDelivery, params: object = {}) =>
    outside.send(method, { source, messageId, attemptId, ...params });
  // Reads the whole outbox, so a test can also look up messages that no claim ever returned.
  const states = () =>
    new Map(
      world.database
        .prepare<{ id: string; state: string }>("SELECT message_id AS id, state FROM actor_channel_outbox")
        .all()
        .map(({ id, state }) => [id, state]),
    );
  return { ...world, world, ann, ben, helper, group, outside, say, claim, act, states };
}

test("messages of a group are handed out in their order, each once, with all that goes with them", () => {
  const { service, ann, helper, group, outside, say, claim, act, states } = openMirroredGroup();
  const first = say();
  const second = say(helper, "Done");
  service.sendChannel(ann, group, "k1", "", undefined, undefined, { type: "image/png", bytes: PNG });
  const delivery = claim()!;
  // The attempt id is random and therefore taken from the result itself. A strict comparison also
  // fails on extra keys, which shows that mentions, replyTo, attachment and image are left out
  // when there is nothing to put in them.
  assert.deepEqual(delivery, {
    messageId: first,
    source: "room",
    attemptId: delivery.attemptId,
    text: "Hello",
    author: "Ann",
    presentation: { version: 1, sender: { id: ann.actorId, displayName: "Ann", role: "human" }, format: "text" },
  });
  assert.equal(states().get(first), "sending");
  // Claiming announces a change as well. Emptying the list leaves just the one from settling for
  // the next assertion.
  outside.changes.length = 0;
  act("settle", delivery, { status: "delivered" });
  assert.deepEqual([states().get(first), outside.changes], ["delivered", [{ channelId: group }]]);

  const answer = claim()!;
  assert.deepEqual([answer.messageId, answer.presentation.sender.role], [second, "agent"]);
  const picture = claim()!;
  assert.deepEqual(picture.image, { type: "image/png", bytes: PNG });
  // This outcome is stored with the image, not in the outbox, so the delivery itself stays
  // "sending".
  act("attribution", picture, { status: "delivered" });
  const { messages } = service.channels.history(ann, group);
  assert.deepEqual(messages.at(-1)!.image, { state: "ready", attribution: "delivered" });
  // The second and third deliveries were never settled, yet they are not offered again: a claim
  // looks for "queued" rows alone.
  assert.equal(claim(), null);
});

test("the extension says whom a delivery answers and mentions, how it looks, and whether it goes out", (t) => {
  const { ann, say, claim, states } = openMirroredGroup();
  // Hooks left behind would change the tests that follow, since a refusing deliveryAllowed, for
  // one, would reject their messages.
  t.after(() => {
    for (const hook of Object.keys(extension)) delete extension[hook as keyof CommunicationExtension];
  });
  extension.replyTarget = (_database, messageId) => `answers ${messageId}`;
  extension.outboundMentions = (_service, _database, row) => [row.author_id];
  extension.outboundPresentation = () => ({ role: "host", format: "markdown" });
  const messageId = say();
  const { replyTo, mentions, presentation } = claim()!;
  assert.deepEqual([replyTo, mentions], [`answers ${messageId}`, [ann.actorId]]);
  assert.deepEqual([presentation.sender.role, presentation.format], ["host", "markdown"]);

  // Null is a decision too. Just undefined falls back to the built-in check of the author, and any
  // answer other than true refuses, so this message is rejected although Ann may still write.
  extension.deliveryAllowed = () => null;
  const refused = say();
  assert.deepEqual([claim(), states().get(refused)], [null, "rejected"]);
});

test("a file goes out in chunks up to its end", (t) => {
  const { service, ann, group, say, claim, act } = openMirroredGroup();
  extension.channelFiles = () => true;
  t.after(() => delete extension.channelFiles);
  // 251 does not divide the chunk size: byte 65,536 has the value 25, not 0, so a second chunk
  // read from the start of the file would not pass for the right one.
  const bytes = new Uint8Array(70_000).map((_, index) => index % 251);
  service.sendAttachment(ann, group, "k1", { name: "notes.txt", type: "text/plain", bytes });
  say();
  const delivery = claim()!;
  assert.deepEqual(delivery.attachment, { name: "notes.txt", type: "text/plain", size: 70_000 });
  const chunk = (offset: number, of = delivery) => act("attachmentChunk", of, { offset });
  // The file splits into 65,536 and 4,464 bytes. Asking at exactly 70,000 is allowed and gives an
  // empty chunk whose nextOffset stays put, which is how a reader recognises the end.
  const [first, rest, end] = [chunk(0), chunk(65_536), chunk(70_000)];
  assert.deepEqual(new Uint8Array([...first.bytes, ...rest.bytes]), bytes);
  // A view into the whole file would have the right length but a buffer of 70,000 bytes behind it.
  assert.equal(rest.bytes.buffer.byteLength, rest.bytes.length, "it takes nothing else of the file along");
  assert.deepEqual([first.nextOffset, rest.nextOffset, end.nextOffset, end.bytes.length], [65_536, 70_000, 70_000, 0]);
  assert.throws(() => chunk(70_001), { message: "channel_attachment_unavailable" });
  assert.throws(() => chunk(-1), { message: "invalid_input" });
  // This claim takes the second message. Its attempt is valid, so the refusal comes from the
  // message having no file.
  assert.throws(() => chunk(0, claim()!), { message: "channel_attachment_unavailable" });
});

test("a delivery lapses with the authority of its author", () => {
  const { service, actors, clock, ann, ben, helper, group, say, claim, act, states } = openMirroredGroup();
  // Both messages are sent before the first claim, and claims follow sending order, so the first
  // delivery is Ben's and the second Helper's.
  const claimed = [say(ben), say(helper)].map(() => claim()!);
  const waiting = [say(ben), say(helper)];
  service.setChannelMember(ann, group, ben.actorId, false, "k1");
  // Ben is a member again, but under a new member epoch, while his queued row keeps the old one.
  service.setChannelMember(ann, group, ben.actorId, true, "k2");
  actors.revokeCredential(helper.credentialId!, "test");
  assert.equal(claim(), null, "a new membership revives nothing");
  assert.deepEqual(
    waiting.map((id) => states().get(id)),
    ["rejected", "rejected"],
  );

  const [ofBen, ofHelper] = claimed as [ChannelOutboundDelivery, ChannelOutboundDelivery];
  assert.equal(states().get(ofBen.messageId), "unknown");
  // An "unknown" delivery accepts no status but "rejected", and that only because its author has
  // lost the authority to send it.
  assert.throws(() => act("settle", ofBen, { status: "delivered" }), { message: "channel_attempt_retired" });
  act("settle", ofBen, { status: "rejected" });
  assert.equal(states().get(ofBen.messageId), "rejected");
  // Helper's delivery is still "sending", so the attempt is found and the revoked credential is
  // what stops it. Settling does not ask about authority, so an outcome can still be reported.
  assert.throws(() => act("check", ofHelper), { message: "channel_denied" });
  act("settle", ofHelper, { status: "delivered" });

  say(ann);
  // The clock stands exactly at the expiry time, which already counts as over.
  clock.time = ann.expiresAt;
  assert.equal(claim(), null, "the author's login has ended");
});

test("only the present attempt moves a delivery, and one that may still go out is never given up twice", () => {
  const { world, group, say, claim, act } = openMirroredGroup();
  say();
  const delivery = claim()!;
  const stale = { ...delivery, attemptId: crypto.randomUUID() };
  // The attempt is checked before the other parameters: even the invalid status "odd" yields the
  // error about the attempt.
  for (const method of ["check", "settle", "attribution", "attachmentChunk"]) {
    assert.throws(
      () => act(method, stale, { status: "odd", offset: 0 }),
      { message: "channel_attempt_retired" },
      method,
    );
  }
  assert.throws(() => act("settle", delivery, { status: "queued" }), { message: "invalid_input" });

  const next = new OutsideConnection(world, "run-2");
  next.configure({ room: group });
  assert.equal(next.send("claim"), null);
  // Even "rejected" is refused here, because the author's authority is intact and the message
  // might still have gone out.
  assert.throws(() => next.send("settle", { ...delivery, status: "rejected" }), { message: "channel_attempt_retired" });
});

test("a claim gives up after 32 messages that may not go out, and the next one goes on", () => {
  const { actors, ben, say, claim } = openMirroredGroup();
  for (let count = 0; count < 32; count += 1) say(ben);
  const last = say();
  actors.setEnabled(ben.actorId, false, "test");
  // The 32 rejections use up the rounds of one claim, so null does not prove that the queue is
  // empty; the 33rd message needs another call.
  assert.equal(claim(), null);
  assert.equal(claim()?.messageId, last);
});

test("through any joins, runs and retirements a message goes out at most once and under the authority it was sent with", () => {
  const { world, service, database, ann, ben, helper, group } = openMirroredGroup();
  const random = randomNumbers(3);
  const people = [ann, ben, helper];
  const other = service.createChannelGroup(ann, "Other", [ben.actorId, helper.actorId], "g2").id;
  const groups = { room: group, hall: other };
  const sources = Object.keys(groups) as (keyof typeof groups)[];
  const sent = new Map<string, string>();
  const claims: ChannelOutboundDelivery[] = [];
  let outside = new OutsideConnection(world);
  let runs = 1;
  let known = new Map<string, string>();

  // Repeating a step raises its odds: sending is drawn in 4 of 12 cases, a new run in 1.
  const steps = [send, send, send, send, claim, claim, settle, settle, membership, run, retire, add];
  for (let step = 0; step < 1_200; step += 1) {
    steps[random(steps.length)]!();
    compare();
  }
  // Refused commands are tolerated below, so without this floor the test could pass while hardly
  // anything was claimed.
  assert.ok(claims.length > 50);

  /** What a delivery needs to be the same: the author's membership, and the life of the source. */
  function authority(source: keyof typeof groups, authorId: string) {
    const epoch = service.channels.memberEpoch(groups[source], authorId);
    const life = database.prepare("SELECT epoch FROM actor_channel_sources WHERE source = ?").get(source)?.epoch;
    return JSON.stringify([epoch, life]);
  }

  function send() {
    const [source, author] = [sources[random(2)]!, people[random(3)]!];
    if (!service.channels.isMember(groups[source], author.actorId)) return;
    const { messageId } = service.sendChannel(author, groups[source], crypto.randomUUID(), "Hello");
    sent.set(messageId, authority(source, author.actorId));
  }

  function claim() {
    const delivery: ChannelOutboundDelivery | null = whileServed(() => outside.send("claim"));
    if (!delivery) return;
    const { messageId, source, presentation } = delivery;
    // Compared with the claims of earlier runs too, and before this delivery joins the list, where
    // it would match itself.
    assert.ok(claims.every((earlier) => earlier.messageId !== messageId));
    assert.equal(authority(source as keyof typeof groups, presentation.sender.id), sent.get(messageId));
    claims.push(delivery);
  }

  function settle() {
    // Picks among the last three claims, so superseded attempts get settled as well. With a single
    // claim the index can be -2, which finds nothing and skips the step.
    const delivery = claims[claims.length - 1 - random(3)];
    if (!delivery) return;
    const status = ["delivered", "rejected", "unknown"][random(3)];
    whileServed(() => outside.send("settle", { ...delivery, status }));
  }

  function membership() {
    const id = Object.values(groups)[random(2)]!;
    // Index 1 or 2 means Ben or Helper; Ann stays out of it because she makes the changes. Two
    // draws in three set membership to true, which keeps authors available.
    service.setChannelMember(ann, id, people[1 + random(2)]!.actorId, random(3) > 0, crypto.randomUUID());
  }

  function run() {
    // Mostly the new run takes over without the old one having signed off.
    if (random(3) === 0) outside.send("deactivate");
    runs += 1;
    outside = new OutsideConnection(world, `run-${runs}`);
    outside.configure(random(3) === 0 ? { room: group } : groups);
  }

  function retire() {
    if (random(3) === 0) whileServed(() => outside.send("retireSource", { source: sources[random(2)] }));
  }

  function add() {
    const source = sources[random(2)]!;
    whileServed(() => outside.send("addSource", { binding: { source, channelId: groups[source] } }));
  }

  /** Commands may come after the run, the source or the attempt that they belong to. */
  function whileServed<Answer>(command: () => Answer): Answer | null {
    try {
      return command();
    } catch (error) {
      // Any other message, such as "channel_denied", fails the test instead of counting as a late
      // command.
      assert.match((error as Error).message, /^channel_(connection|source|attempt)_retired$/);
      return null;
    }
  }

  function compare() {
    const rows = database.prepare<{ id: string; state: string }>(
      "SELECT message_id AS id, state FROM actor_channel_outbox",
    );
    const now = new Map(rows.all().map(({ id, state }) => [id, state]));
    for (const [id, state] of now) {
      // A row seen for the first time has no earlier state, which gives the move "undefined to
      // queued". Comparing after each step keeps a message from being queued and claimed between
      // two looks.
      const before = known.get(id);
      if (before !== state) assert.ok(MOVES.has(`${before} to ${state}`), `${before} to ${state}`);
    }
    known = now;
  }
});

/** No delivery returns to "queued", and a settled one stays. */
const MOVES = new Set([
  "undefined to queued",
  "queued to sending",
  "queued to rejected",
  "sending to delivered",
  "sending to rejected",
  "sending to unknown",
  "unknown to rejected",
]);
