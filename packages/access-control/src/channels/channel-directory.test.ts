/*
 * Checks what a viewer gets to see of channels and people: summaries with the viewer's own rights,
 * the channel list, rosters, avatars, the people directory and the candidates for an invitation.
 * Each test builds a fresh TestChannels world, changes grants, membership or admission in it, and
 * reads the result through the viewer's context. Ids aren't known beforehand, so expected lists
 * are sorted by id or compared as sets and maps.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { TestChannels } from "../testing/test-channels.ts";
import { NativeChannels } from "./native-channels.ts";

const denied = { message: "channel_denied" };

/**
 * Writes the claim straight into the table. A bot without such a row is nobody's assistant and is
 * listed for everyone, as the crowd in the directory test shows.
 */
function assign(world: TestChannels, bot: ActorContext, owner: ActorContext): void {
  world.database
    .prepare(`
      INSERT INTO personal_assistants
        (bot_id, actor_id, owner_human_id, owner_generation, assignment_id, epoch, state, created_at)
      VALUES (?, ?, ?, 1, 'assignment', 'epoch', 'claimed', 1)`)
    .run(crypto.randomUUID(), bot.actorId, owner.actorId);
}

test("a group's summary says what its viewer may do there", () => {
  const world = new TestChannels();
  const { channels } = world;
  const [ada, ben] = [world.human("Ada"), world.human("Ben")];
  const { id } = channels.createGroup(ada, "Plans", [ben.actorId], "key");
  const participants = [ada, ben]
    .map(({ actorId }) => ({ actorId, displayName: world.actors.get(actorId)!.displayName, actorKind: "human" }))
    .sort((left, right) => (left.actorId < right.actorId ? -1 : 1));
  // The owner's view. An owner can dissolve the group but not leave it; for a member it is the
  // other way round.
  const expected = {
    id,
    title: "Plans",
    canSend: true,
    kind: "group",
    canManageMembers: true,
    canRename: true,
    lifecycle: { state: "active", revision: 1, dissolvedAt: null, canLeave: false, canDissolve: true },
    listState: { hidden: false },
    participants,
  };
  assert.deepEqual(channels.getGroup(ada, id), expected);
  channels.setListHidden(ben, id, true);
  assert.deepEqual(channels.getGroup(ben, id), {
    ...expected,
    canManageMembers: false,
    canRename: false,
    lifecycle: { ...expected.lifecycle, canLeave: true, canDissolve: false },
    listState: { hidden: true },
  });
  // An empty string is an answer, so the title must not be chosen by truthiness: that would bring
  // "Plans" back.
  channels.groupDisplayTitle = () => "";
  assert.equal(channels.getGroup(ada, id).title, "", "an empty display title replaces the stored one too");
});

test("a direct channel can be written into while its peer may be messaged", () => {
  const world = new TestChannels();
  const { channels } = world;
  const [ada, ben] = [world.human("Ada"), world.human("Ben")];
  const id = world.direct(ada, ben);
  // Read anew each time, because the right to send follows the grants and the admission of the
  // moment.
  const canSend = () => channels.get(ada, id).canSend;
  assert.equal(canSend(), true);
  assert.equal(channels.get(ada, id).title, "Ben");
  world.actors.setGrant(ada.actorId, ben.actorId, "message.send", false, "test");
  assert.equal(canSend(), false);
  // The grant is restored first, so that the refused peer alone explains the next false.
  world.actors.setGrant(ada.actorId, ben.actorId, "message.send", true, "test");
  world.refused.add(ben.actorId);
  assert.equal(canSend(), false);
  assert.throws(() => channels.getGroup(ada, id), denied);

  // A peer id without an actor behind it doesn't make the channel unreadable: the id stands in for
  // the title, and nobody is listed.
  channels.registerDirect("dm:lost", ada.actorId, "human://gone");
  const lost = channels.get(ada, "dm:lost");
  assert.deepEqual([lost.title, lost.participants, lost.canSend], ["human://gone", [], false]);
});

test("the list holds the viewer's direct channels, then its groups, without the hidden ones", () => {
  const world = new TestChannels();
  const { channels } = world;
  const [ada, ben] = [world.human("Ada"), world.human("Ben")];
  const [shown, hidden, dissolved, left] = [1, 2, 3, 4].map(() => world.group(ada, ben)) as [
    string,
    string,
    string,
    string,
  ];
  // A group without Ben, which must not turn up in his list.
  world.group(ada);
  const direct = world.direct(ada, ben);
  channels.setListHidden(ben, hidden, true);
  // Dissolving takes away writing, not reading, so this group stays in the list.
  channels.dissolve(ada, dissolved, 1, 1);
  channels.leave(ben, left, 1);
  // Ben leaves the hidden group and is added again, and it is still missing below: the hidden mark
  // outlives the membership.
  channels.leave(ben, hidden, 1);
  channels.setMember(ada, hidden, ben.actorId, true);
  const ids = channels.list(ben).map((channel) => channel.id);
  assert.deepEqual(ids, [direct, ...[shown, dissolved].sort()]);
  // A viewer who isn't admitted gets an error, not an empty list.
  world.refused.add(ben.actorId);
  assert.throws(() => channels.list(ben), denied);
});

test("members who can't act are not shown, but for humans who are still expected", () => {
  const world = new TestChannels();
  const { channels, actors } = world;
  const ada = world.human("Ada");
  const bots = Array.from({ length: 6 }, (_, index) => world.bot(`Bot ${index}`));
  const group = world.group(ada, ...bots);
  const expected = actors.reserveHuman({
    binding: { provider: "people", subject: "eva" },
    loginProvider: "directory",
    alias: "eva",
  });
  // Eva is only reserved and has never signed in, yet she counts as a member to show. The two bots
  // below drop out for different reasons: one is disabled, the other not admitted.
  channels.projectExternalGroup(group, { add: [expected.id] });
  actors.setEnabled(bots[0]!.actorId, false, "test");
  world.refused.add(bots[1]!.actorId);

  const shown = [ada.actorId, expected.id, ...bots.slice(2).map((bot) => bot.actorId)].sort();
  const members = channels.members(ada, group);
  assert.deepEqual(
    members.map((member) => member.actorId),
    shown,
  );
  assert.deepEqual(
    members.filter((member) => member.role === "owner").map((member) => member.actorId),
    [ada.actorId],
  );
  // Six members can be shown, but a summary carries just the first four by id.
  assert.deepEqual(
    channels.get(ada, group).participants.map((participant) => participant.actorId),
    shown.slice(0, 4),
  );

  // The hook answers for whomever it is asked about, so the missing pictures of the four bots show
  // that rosters take avatars for humans alone.
  channels.avatarForSender = () => ({ kind: "photo", name: "portrait" });
  const pictured = channels.members(ada, group).filter((member) => member.avatar);
  assert.deepEqual(new Set(pictured.map((member) => member.actorId)), new Set([ada.actorId, expected.id]));
  assert.equal(channels.avatar({ actorId: expected.id }, new Map()), null, "only rosters show who hasn't signed in");
});

test("an avatar that can't be shown safely is left out", () => {
  const world = new TestChannels();
  const ada = world.actors.get(world.human("Ada").actorId)!;
  // In turn: a kind that is too long, a name with a line break, no name, no object, and nothing at
  // all. The cast gets them past the hook's type.
  for (const answer of [
    { kind: "x".repeat(65), name: "n" },
    { kind: "photo", name: "two\nlines" },
    { kind: "photo" },
    "photo",
    null,
  ]) {
    world.channels.avatarForSender = () => answer as never;
    // The strict comparison also rules out an avatar key that is present but undefined.
    assert.deepEqual(world.channels.participant(ada, new Map()), {
      actorId: ada.id,
      displayName: "Ada",
      actorKind: "human",
    });
  }
});

test("the people directory shows everyone but the assistants of others, in pages by id", () => {
  const world = new TestChannels();
  const { channels } = world;
  const [ada, ben] = [world.human("Ada"), world.human("Ben")];
  const [own, other] = [world.bot("Ada's helper"), world.bot("Ben's helper")];
  assign(world, own, ada);
  assign(world, other, ben);
  world.direct(ada, ben);
  const { people, next } = channels.people(ada);
  // Nobody can message themselves, so Ada's own entry says false. Her assistant is listed, Ben's
  // is not.
  assert.deepEqual(
    new Map(people.map((person) => [person.displayName, [person.kind, person.canMessage]])),
    new Map([
      ["Ada", ["human", false]],
      ["Ben", ["human", true]],
      ["Ada's helper", ["bot", false]],
    ]),
  );
  assert.equal(next, null);
  // The search ignores case. "Ben's helper" would match as well, but stays hidden from Ada.
  assert.deepEqual(
    channels.people(ada, "BEN").people.map((person) => person.displayName),
    ["Ben"],
  );
  assert.throws(() => channels.people(own), denied, "bots don't look people up");
  assert.throws(() => channels.people(ada, "x".repeat(129)), { message: "invalid_input" });

  const crowd = Array.from({ length: 120 }, (_, index) => world.bot(`Crowd ${index}`).actorId).sort();
  // Refusing the first of the sorted ids shows that a page is cut before such people are dropped.
  // The first 100 ids, 0 to 99, give 99 people, and the cursor is the last id read, crowd[99].
  // After it come 100 to 119, which makes 20.
  world.refused.add(crowd[0]!);
  const first = channels.people(ada, "crowd");
  assert.equal(first.people.length, 99);
  assert.equal(first.next, crowd[99]);
  assert.equal(channels.people(ada, "crowd", first.next).people.length, 20);
});

test("an assistant of somebody else is listed for those who share a space with it", () => {
  const world = new TestChannels();
  const [ada, ben, eva] = [world.human("Ada"), world.human("Ben"), world.human("Eva")];
  const helper = world.bot("Ben's helper");
  assign(world, helper, ben);
  world.database.exec(
    "INSERT INTO collaboration_spaces (id, name, owner_actor_id, created_at) VALUES ('space', 'Space', 'owner', 1)",
  );
  const join = world.database.prepare(
    "INSERT INTO collaboration_space_members (space_id, actor_id, role, joined_at) VALUES ('space', ?, 'member', 1)",
  );
  // Ben, the owner, stays outside the space: what counts is that the viewer and the assistant are
  // both in it.
  for (const member of [ada, helper]) join.run(member.actorId);
  const listed = (viewer: ActorContext, sharesSpaces: boolean) => {
    // Whether spaces exist is a hook of the constructor, so each case needs its own instance. The
    // undefined keeps the default rule for messaging.
    const channels = new NativeChannels(
      world.database,
      world.actors,
      () => true,
      undefined,
      () => sharesSpaces,
    );
    return channels.people(viewer, "helper").people.length === 1;
  };
  // The second case has the same rows as the first, but with the hook saying no they are left out
  // of account. Eva fails because she isn't in the space.
  assert.deepEqual([listed(ada, true), listed(ada, false), listed(eva, true)], [true, false, false]);
});

test("whom to invite: everyone who could join and isn't there yet", () => {
  const world = new TestChannels();
  const { channels } = world;
  const [ada, ben, eva] = [world.human("Ada"), world.human("Ben"), world.human("ÉVA")];
  assign(world, world.bot("Ben's helper"), ben);
  const group = world.group(ada, ben);
  const candidates = (query: string) =>
    channels.inviteCandidates(ada, query, group).map((candidate) => candidate.actorId);
  // Ada and Ben are in the group already, and the helper is Ben's assistant, which leaves Eva.
  assert.deepEqual(candidates(""), [eva.actorId]);
  // Spaces around the query are dropped and É matches é. SQLite's own lower() folds ASCII letters
  // only, so it wouldn't be enough here.
  assert.deepEqual(candidates(" éva "), [eva.actorId]);
  assert.deepEqual(candidates("Ben"), []);
  // Without a group there are no members to leave out, so Ben is found; his helper still isn't,
  // though its name matches.
  assert.equal(channels.inviteCandidates(ada, "ben").length, 1);
  // Ben is a member but not the owner, so he may not look for people to invite.
  assert.throws(() => channels.inviteCandidates(ben, "", group), denied);
  assert.throws(() => channels.inviteCandidates(ada, "", world.direct(ada, ben)), denied);
  for (let index = 0; index < 40; index += 1) world.bot(`Bot ${index}`);
  // 40 bots match, and the answer stops at 30.
  assert.equal(candidates("bot").length, 30);
  // Once the group is dissolved, even its owner gets the plain refusal, not the channel_dissolved
  // of a write.
  channels.dissolve(ada, group, 1, 1);
  assert.throws(() => candidates(""), denied);
});
