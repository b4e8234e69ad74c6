/*
 * Tests the group operations of the service: creation, changes, refusals and the member list. Each
 * test opens its own club with three people and a record of the announced changes, so the tests
 * share no groups. What they do share is the one extension object of the process: a hook set in
 * one test stays in force for the next until it is deleted.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ChannelChange } from "../../channels/channel-records.ts";
import { type CommunicationExtension, installCommunicationExtension } from "../../channels/communication-extension.ts";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";

/** The extension of this file's process. A test gives it the hooks that it needs, and takes them back. */
const extension: { -readonly [Hook in keyof CommunicationExtension]: CommunicationExtension[Hook] } = {};
// Installed while still empty. The tests later put hooks on this same object, so they rely on
// hooks being looked up at the time of a call.
installCommunicationExtension(extension);

test("a group is created once per key, with all that belongs to it or not at all", () => {
  const { service, ann, ben, changes, count } = openClub();
  const create = (onCreated?: () => void) =>
    service.createChannelGroup(ann, "  Reading club ", [ben.actorId], "g1", onCreated);
  const failing = () => {
    throw new Error("no room");
  };
  // The callback throws inside the transaction that creates the group, so the group is rolled back
  // with it.
  assert.throws(() => create(failing), { message: "no room" });
  assert.equal(count("actor_channels"), 0);

  const created: unknown[] = [];
  // The key "g1" is still free, because the failed attempt left nothing behind.
  const group = service.createChannelGroup(ann, "  Reading club ", [ben.actorId], "g1", (id, input) =>
    created.push([id, input]),
  );
  assert.deepEqual(created, [[group.id, { members: [ben.actorId], title: "Reading club" }]]);
  // The key is used now, so the callback is not run; if it were, `failing` would throw here.
  assert.deepEqual(create(failing), group);
  assert.deepEqual(changes, [{ channelId: group.id, directory: true }]);
});

test("each change of a group is made and announced once per key, and only when it changes something", () => {
  const { service, ann, ben, cid, changes, audited } = openClub();
  const { id } = service.createChannelGroup(ann, "Club", [ben.actorId], "g1");
  const entry = { channelId: id, directory: true };
  // Runs the same change twice under the same key. The array it returns is the live one, emptied
  // by the next call, so it must be compared at once.
  const twice = (change: () => unknown) => {
    changes.length = 0;
    change();
    change();
    return changes;
  };
  assert.deepEqual(
    twice(() => service.setChannelMember(ann, id, cid.actorId, true, "k1")),
    [{ ...entry, memberActorId: cid.actorId }],
  );
  // A new key, but Cid is a member already, so there is nothing to announce.
  assert.deepEqual(
    twice(() => service.setChannelMember(ann, id, cid.actorId, true, "k2")),
    [],
  );
  assert.deepEqual(
    twice(() => service.renameChannelGroup(ann, id, "Choir ", "k3")),
    [entry],
  );
  // The title "Choir " was trimmed when it was set, so "Choir" under a new key is no change.
  assert.deepEqual(
    twice(() => service.renameChannelGroup(ann, id, "Choir", "k4")),
    [],
  );
  assert.deepEqual(
    twice(() => service.setChannelListHidden(ann, id, true, "k5")),
    [entry],
  );
  // Ann has used "k1" before. Ben can use it too, since keys belong to their actor.
  assert.deepEqual(
    twice(() => service.leaveChannelGroup(ben, id, "k1")),
    [{ ...entry, memberActorId: ben.actorId }],
  );
  // Read only now, because the dissolve call must name the current revision and the changes above
  // may have moved it.
  const summary = service.channels.getGroup(ann, id);
  const { revision } = summary.kind === "group" ? summary.lifecycle : assert.fail();
  assert.deepEqual(
    twice(() => service.dissolveChannelGroup(ann, id, revision, "k6")),
    [entry],
  );
  // Each call was made twice but left one row. The changes of members, title and list state leave
  // none.
  assert.deepEqual(audited(), [
    { action: "channel.leave", actor: ben.actorId, resource: id, detail: "{}" },
    { action: "channel.dissolve", actor: ann.actorId, resource: id, detail: "{}" },
  ]);
});

test("a change of a group is refused with values that say nothing, and when the extension objects", () => {
  const { service, ann, ben } = openClub();
  const { id } = service.createChannelGroup(ann, "Club", [], "g1");
  // With the creator, these 64 would make a group of 65.
  const many = Array.from({ length: 64 }, (_, index) => `member-${index}`);
  // These calls fail on their values before a key is used, which is why "k1" still works further
  // down.
  for (const refused of [
    () => service.createChannelGroup(ann, "Club", many, "g2"),
    () => service.createChannelGroup(ann, "Club", "all", "g2"),
    () => service.setChannelListHidden(ann, id, 1, "k1"),
    () => service.dissolveChannelGroup(ann, id, 0, "k1"),
    () => service.setChannelMember(ann, id, ben.actorId, "yes", "k1"),
  ]) {
    assert.throws(refused, { message: "invalid_input" });
  }

  const heard: unknown[] = [];
  extension.groupMutation = (_service, _database, _context, _channelId, key, mutation) => {
    heard.push([key, mutation]);
    // Objects to the first call only; later calls are just recorded.
    if (heard.length === 1) throw new Error("not now");
  };
  const add = () => service.setChannelMember(ann, id, ben.actorId, true, "k1");
  assert.throws(add, { message: "not now" });
  assert.equal(service.channels.members(ann, id).length, 1);
  // The refusal did not use up the key, so this call reaches the hook again and adds Ben. The one
  // after it is a replay that skips the hook, which leaves two entries in `heard`.
  add();
  add();
  delete extension.groupMutation;
  const expected = ["k1", { kind: "member", actorId: ben.actorId, present: true }];
  assert.deepEqual(heard, [expected, expected]);
});

test("a member list tells whom its reader can set to work", async () => {
  const fixture = openClub();
  const { service, ann, ben } = fixture;
  const [ready, strange] = [await fixture.boundBot("Ready"), await fixture.boundBot("Strange")];
  const [asleep, foreign] = [fixture.bot("Asleep"), fixture.bot("Foreign")];
  // The four bots cover each pairing of bound or not with granted or not. Foreign lacks both, and
  // the missing permission is the hint it gets.
  for (const bot of [ready, asleep]) fixture.grant(ann, bot.actorId, "execution.queue");
  const members = [ben, ready, strange, asleep, foreign].map((member) => member.actorId);
  const { id } = service.createChannelGroup(ann, "Club", members, "g1");
  extension.mentionDelivery = (_service, _database, _channelId, actorId) =>
    actorId === ben.actorId ? "by mail" : undefined;
  const views = service.channelMembers(ann, id);
  delete extension.mentionDelivery;
  const states = views.map((view) => [view.displayName, view.canWake, view.wakeHint, view.mentionDelivery]);
  // Sorted by name first, so the order in which the service lists members does not matter.
  assert.deepEqual(states.sort(), [
    ["Ann", false, undefined, undefined],
    ["Asleep", false, "host_offline", undefined],
    ["Ben", false, undefined, "by mail"],
    ["Foreign", false, "no_permission", undefined],
    ["Ready", true, undefined, undefined],
    ["Strange", false, "no_permission", undefined],
  ]);
});

function openClub() {
  const fixture = openTestCollaboration();
  const [ann, ben, cid] = [fixture.human("Ann"), fixture.human("Ben"), fixture.human("Cid")];
  const changes: ChannelChange[] = [];
  // Listens before any group exists, so creations are recorded too.
  fixture.service.channels.onChange((change) => changes.push(change));
  const count = (table: string) => fixture.database.prepare(`SELECT count(*) AS n FROM ${table}`).get()!.n;
  // Copies each row into a plain object, since the strict comparison also looks at prototypes.
  const audited = () =>
    fixture.database
      .prepare(`
        SELECT action, actor_id AS actor, resource_id AS resource, detail FROM actor_collaboration_audit ORDER BY rowid`)
      .all()
      .map((row) => ({ ...row }));
  return Object.assign(fixture, { ann, ben, cid, changes, count, audited });
}
