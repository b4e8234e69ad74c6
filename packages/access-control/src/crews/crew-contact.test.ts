import assert from "node:assert/strict";
import { test } from "node:test";
import { openServerRepository } from "@quillmoor/storage-node/repository";
import { ActorStore } from "../identity/actors/actor-store.ts";
import { ROOT_SPACE } from "../spaces/space-core.ts";
import { openTestCrew } from "../testing/test-crew.ts";
import { CrewContact } from "./crew-contact.ts";

const denied = { code: "channel_denied", status: 403 };
const invalid = { code: "invalid_input", status: 400 };

/** Ann's space with Ben and two bots; Eve and the stray bot are in none. */
function openSpace(open = true) {
  const crew = openTestCrew();
  const { fixture } = crew;
  const [ann, ben, eve] = [fixture.human("Ann"), fixture.human("Ben"), fixture.human("Eve")];
  const [writer, tester, stray] = [fixture.bot("Writer"), fixture.bot("Tester"), fixture.bot("Stray")];
  const space = crew.space("Office", ann, [ben, writer, tester], open);
  return { crew, space, ann, ben, eve, writer, tester, stray };
}

for (const [what, who, whom, expected] of [
  ["people reach the bots of an open space", "ben", "writer", true],
  ["people reach each other in an open space", "ben", "ann", true],
  ["people outside need a grant", "eve", "writer", null],
  ["nobody is ruled when they address themselves", "ben", "ben", null],
  ["a bot of no space needs a grant", "stray", "ann", null],
  ["a bot doesn't reach a member who isn't in its phonebook", "writer", "ben", false],
  ["a bot doesn't reach outside its space, whatever its grants", "writer", "eve", false],
] as const) {
  test(what, () => {
    const office = openSpace();
    office.crew.fixture.grant(office.writer, office.eve.actorId, "message.send");
    assert.equal(office.crew.contact.decide(office[who], office[whom].actorId, "message.send"), expected);
    assert.equal(office.crew.contact.decide(office[who], office[whom].actorId, "conversation.read"), null);
  });
}

test("a closed space leaves its people to their grants", () => {
  const { crew, ben, writer } = openSpace(false);
  assert.equal(crew.contact.decide(ben, writer.actorId, "execution.queue"), null);
});

test("the owner of a space decides whom its bots reach", () => {
  const { crew, space, ann, ben, writer, tester } = openSpace();
  const set = (present: boolean, who = ann) => crew.contact.setPhonebook(who, writer.actorId, ben.actorId, present);
  const reaches = () => crew.contact.decide(writer, ben.actorId, "execution.queue");
  assert.deepEqual(
    set(true).map((entry) => ({ ...entry })),
    [{ actorId: ben.actorId, displayName: "Ben", kind: "human" }],
  );
  assert.equal(reaches(), true);
  const seen = crew.contact.view(ben, writer.actorId);
  assert.deepEqual(
    [seen.entries.length, seen.editable, crew.contact.view(ann, writer.actorId).editable],
    [1, false, true],
  );
  assert.deepEqual(
    seen.members.map(({ displayName }) => displayName),
    ["Ann", "Ben", "Tester"],
  );

  assert.throws(() => set(false, ben), denied);
  assert.throws(() => crew.contact.phonebook(tester, crew.fixture.human("Eve").actorId), denied);
  assert.throws(() => crew.contact.phonebook(crew.fixture.human("Eve"), writer.actorId), denied);
  assert.throws(() => crew.contact.view(ann, ""), invalid);
  assert.throws(() => crew.contact.setPhonebook(ann, writer.actorId, writer.actorId, true), invalid);

  crew.leave(space, ben);
  assert.deepEqual([crew.contact.phonebook(ann, writer.actorId), reaches()], [[], false]);
  assert.throws(() => set(true), invalid);
  set(false);
  assert.equal(crew.fixture.actors.can(writer, ben.actorId, "message.send"), false);
});

test("people see the teams they are in, owners and people first", () => {
  const { crew, ann, ben, eve, writer, tester } = openSpace();
  crew.space(ROOT_SPACE, ann, [ben, eve]);
  crew.fixture.actors.setEnabled(tester.actorId, false, "test");
  const [team, ...others] = crew.contact.teams(ben);
  assert.deepEqual([team!.name, team!.role, team!.openContact, others], ["Office", "member", true, []]);
  assert.deepEqual(
    team!.members.map(({ actorId, role, kind }) => [actorId, role, kind]),
    [
      [ann.actorId, "owner", "human"],
      [ben.actorId, "member", "human"],
      [writer.actorId, "member", "session"],
    ],
  );
  assert.deepEqual(crew.contact.teams(eve), []);
});

test("a database without spaces leaves every pair to their grants", (context) => {
  const { database, close } = openServerRepository(":memory:", "actor-collaboration");
  context.after(close);
  const actors = new ActorStore(":memory:");
  context.after(() => actors.close());
  const contact = new CrewContact(database, actors);
  const human = { actorId: "human://a/1", generation: 1, credentialId: null, expiresAt: Number.MAX_SAFE_INTEGER };
  assert.equal(contact.decide(human, "session://a/2", "message.send"), null);
  assert.deepEqual([contact.hasSpaces, contact.botSpace("session://a/2"), contact.teams(human)], [false, null, []]);
});
