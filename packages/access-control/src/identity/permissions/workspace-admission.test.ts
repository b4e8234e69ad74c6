/*
 * Tests admissions from the shape that the gate accepts to the database changes that make one
 * stale. The stores write through the server's connection, while the authority reads the same file
 * through a query-only connection of its own, opened by the first check that gets past the
 * permits. Until then it knows no roles, so tests that ask for a role call `current` first. The
 * default admission fits a newly resolved human, and tests vary it to show what causes a denial.
 */
import assert from "node:assert/strict";
import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { type TestContext, test } from "node:test";
import { openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import { ActorStore } from "../actors/actor-store.ts";
import { MembershipStore } from "./membership-store.ts";
import { WorkspaceActorAuthority, type WorkspaceAdmission, workspaceAdmission } from "./workspace-admission.ts";

function permit(value = 1): Int32Array<SharedArrayBuffer> {
  const cell = new Int32Array(new SharedArrayBuffer(4));
  cell[0] = value;
  return cell;
}

/**
 * `changes` is spread last, so it can replace a default or add a key that the gate doesn't know.
 * Revision 0 fits an actor whose membership was never disabled.
 */
function admissionOf(actorId: string, changes: object = {}): WorkspaceAdmission {
  return {
    actorId,
    generation: 1,
    membershipRevision: 0,
    expiresAt: Date.now() + 60_000,
    resourcePermit: permit(),
    requestPermit: permit(),
    ...changes,
  };
}

function openServer(context: TestContext) {
  const server = openTestServerFile(context);
  const actors = new ActorStore(server);
  const members = new MembershipStore(server);
  const authority = new WorkspaceActorAuthority(dirname(server.location));
  context.after(() => authority.close());
  const identity = { provider: "corp", subject: "ada" };
  const verified = { ...identity, displayName: "Ada", expiresAt: Date.now() + 60_000 };
  const human = actors.resolveHuman(verified)!;
  return { server, actors, members, authority, identity, verified, human };
}

test("an admission holds exactly what it must", () => {
  const ada = "human://server/ada";
  const admission = workspaceAdmission(admissionOf(ada));
  assert.ok(Object.isFrozen(admission));
  // Null and the empty array fail for want of an actor id; the others spoil one field of a valid
  // admission. The long id has 15 + 256 = 271 characters against a limit of 256, and an expiry
  // equal to the present moment already counts as past.
  const malformed = [
    null,
    [],
    admissionOf("session://server/bot"),
    admissionOf(`human://server/${"a".repeat(256)}`),
    admissionOf(ada, { seventh: true }),
    admissionOf(ada, { generation: 0 }),
    admissionOf(ada, { membershipRevision: -1 }),
    admissionOf(ada, { expiresAt: Date.now() }),
    admissionOf(ada, { resourcePermit: permit(0) }),
    admissionOf(ada, { requestPermit: new Int32Array(new SharedArrayBuffer(8)).fill(1) }),
    admissionOf(ada, { requestPermit: Int32Array.of(1) }),
  ];
  for (const value of malformed) {
    assert.throws(() => workspaceAdmission(value), { message: "Workspace admission unavailable" });
  }
});

test("an admission holds while its permits are live; its expiry ends only what is still pending", (context) => {
  const { authority, human } = openServer(context);
  const admission = admissionOf(human.actorId);
  assert.equal(authority.role(human.actorId), null, "nobody has a role before the first check");
  assert.equal(authority.current(admission, true), true);
  assert.equal(authority.role(human.actorId), "member");

  // The copy shares its permits with `admission`, and they are still live here, so only the expiry
  // can cause the denial.
  const expired = { ...admission, expiresAt: Date.now() };
  assert.deepEqual([authority.current(expired, true), authority.current(expired, false)], [false, true]);
  // The request permit goes first because a dead resource permit denies both kinds of call and
  // would hide the difference.
  admission.requestPermit[0] = 0;
  assert.deepEqual([authority.current(admission, true), authority.current(admission, false)], [false, true]);
  admission.resourcePermit[0] = 0;
  assert.equal(authority.current(admission, false), false);

  authority.close();
  assert.equal(authority.current(admissionOf(human.actorId), false), false);
  assert.equal(authority.role(human.actorId), null);
});

test("an admission is stale once anything that it rested on has changed", (context) => {
  const { actors, members, authority, identity, verified, human } = openServer(context);
  const isCurrent = (changes = {}) => authority.current(admissionOf(human.actorId, changes), true);
  const revision = () => members.revocationRevision(human.actorId, actors.bindings(human.actorId));

  members.setActor(human.actorId, "member", true, "operator");
  assert.equal(isCurrent(), true);
  members.setActor(human.actorId, "member", false, "operator");
  // The claim carries the newest revision, so the disabled row alone denies it. Two lines on, the
  // row is enabled again and the old revision 0 alone denies.
  assert.equal(isCurrent({ membershipRevision: revision() }), false, "the membership is disabled");
  members.setActor(human.actorId, "member", true, "operator");
  assert.equal(isCurrent(), false, "it was disabled meanwhile");
  assert.equal(isCurrent({ membershipRevision: revision() }), true);

  // The actor's own membership stays enabled from here on, so this denial comes through the
  // identity's row in `members`.
  members.set(identity, "member", false, "operator");
  assert.equal(isCurrent({ membershipRevision: revision() }), false);
  members.set(identity, "member", true, "operator");
  // Kept from before the binding changes, so that the last checks differ in nothing but the
  // generation.
  const membershipRevision = revision();
  assert.equal(isCurrent({ membershipRevision }), true);

  // The identities end up as they were, yet the generation has gone from 1 to 2, which outdates
  // earlier admissions.
  actors.bindHuman(human, { ...verified, subject: "lovelace" });
  actors.unbindHuman(human, { provider: "corp", subject: "lovelace" });
  assert.equal(isCurrent({ membershipRevision }), false);
  assert.equal(isCurrent({ membershipRevision, generation: 2 }), true);
  assert.equal(authority.current(admissionOf("human://server/nobody"), true), false);
});

test("the actor's own membership decides its role, and its identities only where there is none", (context) => {
  const { members, authority, identity, human } = openServer(context);
  authority.current(admissionOf(human.actorId), true);
  members.set(identity, "admin", true, "operator");
  assert.equal(authority.administrator(human.actorId), true);
  members.setActor(human.actorId, "member", true, "operator");
  assert.equal(authority.role(human.actorId), "member");
  // The identity is still an admin, but a disabled membership of the actor gives null and doesn't
  // fall back to it.
  members.setActor(human.actorId, "admin", false, "operator");
  assert.equal(authority.role(human.actorId), null);
});

test("a server database that appears later is found by the next check", (context) => {
  const { server, human } = openServer(context);
  const directory = `${dirname(server.location)}/later`;
  const authority = new WorkspaceActorAuthority(directory);
  context.after(() => authority.close());
  // Opening fails while the directory is missing. The authority keeps no projection from that
  // attempt, so the later call opens anew.
  assert.equal(authority.current(admissionOf(human.actorId), true), false);
  mkdirSync(directory);
  // The copy brings the human along, so the same claim can hold there. Its file name has to match
  // the one that the authority opens.
  server.database.exec(`VACUUM INTO '${directory}/quillmoor-server.sqlite'`);
  assert.equal(authority.current(admissionOf(human.actorId), true), true);
});
