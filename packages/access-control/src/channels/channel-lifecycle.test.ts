/*
 * Runs the life of a group against a test world: repeated creation, ownership, the member limit,
 * leaving, dissolution, projection of an outside roster and change announcements. Many tests read
 * the lifecycle revision, because it shows whether a call really changed something. Outbox and
 * image rows are inserted directly to set up states that are then expected to be retired.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { TestChannels } from "../testing/test-channels.ts";
import type { ChannelChange } from "./channel-records.ts";

const denied = { message: "channel_denied" };

/**
 * Only the message and the state matter to these tests; the other columns are filled with fixed
 * values.
 */
function queueOutside(world: TestChannels, messageId: string, state: string): void {
  world.database
    .prepare(`
      INSERT INTO actor_channel_outbox
        (message_id, source, source_epoch, actor_generation, member_epoch, actor_expires_at, state)
      VALUES (?, 'source', 'epoch', 1, 'epoch', 1, ?)`)
    .run(messageId, state);
}

/**
 * Row order is insertion order here, so the result can be compared by position with the calls that
 * queued the entries.
 */
function outboxStates(world: TestChannels): string[] {
  return world.database
    .prepare<{ state: string }>("SELECT state FROM actor_channel_outbox ORDER BY rowid")
    .all()
    .map(({ state }) => state);
}

test("a creation that is repeated under its key finds the same group, whatever became of its members", () => {
  const world = new TestChannels();
  const { channels, actors } = world;
  const [ada, ben] = [world.human("Ada"), world.human("Ben")];
  // Ada names herself as a member as well. The next successful call omits her and must still
  // match, because the creator is added and duplicates are dropped before the comparison.
  const first = channels.createGroup(ada, "Plans", [ben.actorId, ada.actorId], "key");
  assert.equal(first.created, true);
  // With Ben disabled, a new group with him is impossible. The repeat under "key" succeeds all the
  // same, as the earlier group is looked up before eligibility is checked, while "another key"
  // gets as far as that check and is denied.
  actors.setEnabled(ben.actorId, false, "test");
  assert.deepEqual(channels.createGroup(ada, "Plans", [ben.actorId], "key"), { id: first.id, created: false });
  const conflict = { message: "idempotency_conflict", code: "idempotency_conflict" };
  assert.throws(() => channels.createGroup(ada, "Other", [ben.actorId], "key"), conflict);
  assert.throws(() => channels.createGroup(ada, "Plans", [ben.actorId], "another key"), denied);
  assert.throws(() => channels.createGroup(world.bot("Helper"), "Plans", [], "key"), denied, "bots create no groups");
});

test("only the owner changes a group, and everyone else may leave it", () => {
  const world = new TestChannels();
  const { channels } = world;
  const [ada, ben, eva] = [world.human("Ada"), world.human("Ben"), world.human("Eva")];
  const group = world.group(ada, ben);
  const direct = world.direct(ada, ben);

  assert.throws(() => channels.setMember(ben, group, eva.actorId, true), denied);
  assert.throws(() => channels.setMember(ada, group, ada.actorId, false), denied);
  assert.throws(() => channels.setMember(ada, direct, eva.actorId, true), denied);
  assert.throws(() => channels.rename(ben, group, "Mine"), denied);
  assert.throws(() => channels.dissolve(ben, group, 1, 1), denied);
  assert.throws(() => channels.setListHidden(ada, direct, true), denied);
  assert.throws(() => channels.leave(ada, group, 1), { message: "channel_owner_cannot_leave" });
  // An empty title, a line break, one character over the limit of 128, and a Unicode line
  // separator.
  for (const title of ["", "two\nlines", "x".repeat(129), "a\u2028b"]) {
    assert.throws(() => channels.rename(ada, group, title), { message: "invalid_input" });
  }
  // None of the refused calls above may have moved the revision from its start at 1.
  assert.equal(channels.lifecycle(group).revision, 1);

  assert.equal(channels.rename(ada, group, "Plans"), true);
  assert.equal(channels.rename(ada, group, "Plans"), false);
  assert.equal(channels.setMember(ada, group, eva.actorId, true), true);
  assert.equal(channels.setMember(ada, group, eva.actorId, true), false);
  channels.leave(ben, group, 1);
  // The rename, the addition and the leave each add one to the initial 1. The two calls that
  // returned false add nothing.
  assert.equal(channels.lifecycle(group).revision, 4);
});

test("a full group takes nobody new, and adding a member again stays harmless", () => {
  const world = new TestChannels();
  const ada = world.human("Ada");
  // 63 bots and the owner make exactly 64, the limit, which counts the owner.
  const others = Array.from({ length: 63 }, (_, index) => world.bot(`Bot ${index}`));
  const group = world.group(ada, ...others);
  const newcomer = world.bot("Newcomer").actorId;
  // The presence of the member is what lets this through at the limit; the newcomer in the next
  // lines is refused both by the owner's route and by the projection.
  assert.equal(world.channels.setMember(ada, group, others[0]!.actorId, true), false);
  assert.throws(() => world.channels.setMember(ada, group, newcomer, true), { message: "invalid_input" });
  assert.throws(() => world.channels.projectExternalGroup(group, { add: [newcomer] }), { message: "invalid_input" });
});

test("a dissolved group can be read by its members and does nothing more", () => {
  const world = new TestChannels();
  const { channels } = world;
  const [ada, ben, eva] = [world.human("Ada"), world.human("Ben"), world.human("Eva")];
  const group = world.group(ada, ben, eva);
  // Keeps revision 1 as a client would have seen it. Eva's leave then makes it 2, so dissolving
  // with the old number has to fail.
  const seen = channels.getGroup(ada, group);
  assert.ok(seen.kind === "group");
  channels.leave(eva, group, 1);
  const stale = () => channels.dissolve(ada, group, seen.lifecycle.revision, 5);
  assert.throws(stale, { message: "channel_revision_conflict" });

  // Leaves one image pending and one entry on its way, so that dissolution has something of both
  // to settle.
  const message = world.say(ben, group, "Bye");
  world.database
    .prepare("INSERT INTO actor_channel_images (message_id, media_id, state) VALUES (?, 'm', 'pending')")
    .run(message);
  queueOutside(world, message, "sending");
  channels.dissolve(ada, group, 2, 5);

  // Revision 2 was expected and matched, so dissolution stores 3. The spread gives a plain object
  // for the deep comparison.
  assert.deepEqual({ ...channels.lifecycle(group) }, { revision: 3, dissolvedAt: 5 });
  // Ben has no current epoch any more, yet the history below is still readable for him.
  assert.equal(channels.memberEpoch(group, ben.actorId), null);
  assert.deepEqual(channels.history(ben, group).messages[0]?.image, { state: "unavailable" });
  assert.equal(channels.history(ben, group).messages[0]?.status, "unknown");
  // The owner, a member and the outside projection all get the same error, whichever right they
  // would otherwise have.
  for (const write of [
    () => channels.assertWritable(ben, group),
    () => channels.leave(ben, group, 6),
    () => channels.rename(ada, group, "Again"),
    () => channels.setMember(ada, group, eva.actorId, true),
    () => channels.projectExternalGroup(group, { name: "Again" }),
  ]) {
    assert.throws(write, { message: "channel_dissolved" });
  }
});

test("what a leaving member has not yet sent outside is retired, and nobody else's", () => {
  const world = new TestChannels();
  const [ada, ben] = [world.human("Ada"), world.human("Ben")];
  const group = world.group(ada, ben);
  const say = (author: ActorContext, state: string) => queueOutside(world, world.say(author, group, "Hi"), state);
  say(ben, "queued");
  say(ben, "sending");
  say(ben, "delivered");
  say(ada, "queued");
  world.channels.setMember(ada, group, ben.actorId, false);
  // Ben's waiting entry is rejected, the one being sent becomes unknown and the delivered one
  // stays. Ada's entry in the same group remains queued.
  assert.deepEqual(outboxStates(world), ["rejected", "unknown", "delivered", "queued"]);
});

test("an outside roster never brings back who left, nor removes the owner", () => {
  const world = new TestChannels();
  const { channels } = world;
  // The cast gives the destructured names a definite type, which map on an array does not.
  const [ada, ben, cleo, dov] = ["Ada", "Ben", "Cleo", "Dov"].map((name) => world.human(name)) as [
    ActorContext,
    ActorContext,
    ActorContext,
    ActorContext,
  ];
  const group = world.group(ada, ben, cleo);
  channels.leave(ben, group, 1);
  const add = [ben.actorId, dov.actorId];
  // One call mixes every case: Ben left by himself and is skipped, Dov joins, Ada is protected as
  // owner and Cleo is removed.
  channels.projectExternalGroup(group, { name: "Outside", add, remove: [ada.actorId, cleo.actorId] });
  const memberIds = () => new Set(channels.members(ada, group).map((member) => member.actorId));
  assert.deepEqual(memberIds(), new Set([ada.actorId, dov.actorId]));
  assert.equal(channels.lifecycle(group).revision, 3, "one for the leave, one for the whole projection");
  // Repeating the name and the additions finds nothing to change, so the revision stays at 3.
  channels.projectExternalGroup(group, { name: "Outside", add });
  assert.equal(channels.lifecycle(group).revision, 3);
  // The text ends in half of a surrogate pair, which is no well-formed Unicode.
  assert.throws(() => channels.projectExternalGroup(group, { name: "half \ud83d" }), { message: "invalid_input" });

  channels.setMember(ada, group, ben.actorId, true);
  // Removal by the owner records no departure, unlike leave, so the projection may add Ben again.
  channels.setMember(ada, group, ben.actorId, false);
  channels.projectExternalGroup(group, { add: [ben.actorId] });
  assert.ok(memberIds().has(ben.actorId), "once the owner had added Ben again, the departure was forgotten");
});

test("an actor whose login changed is announced in each of its channels, past a failing listener", () => {
  const world = new TestChannels();
  const [ada, ben] = [world.human("Ada"), world.human("Ben")];
  const expected = new Set([world.group(ada, ben), world.direct(ada, ben)]);
  // A group without Ben, which must stay out of the announcements.
  world.group(ada);
  const heard: ChannelChange[] = [];
  // Registered first, so the listener after it hears the change only if the error is contained.
  world.channels.onChange(() => {
    throw new Error("broken");
  });
  const stop = world.channels.onChange((change) => heard.push(change));
  world.channels.identityChanged(ben.actorId);
  stop();
  // Sent after stop, this must not reach heard. Comparing the set and the length together also
  // rules out a channel announced twice.
  world.channels.identityChanged(ben.actorId);
  assert.deepEqual(new Set(heard.map(({ channelId }) => channelId)), expected);
  assert.equal(heard.length, 2);
});
