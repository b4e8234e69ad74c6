import assert from "node:assert/strict";
import { test } from "node:test";
import { parsePrincipal } from "@quillmoor/identity-core/principal";
import { openTestServerDatabase, openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import { MembershipStore } from "./membership-store.ts";

const ADA = "human://server/ada";
const corp = (subject: string) => ({ provider: "corp", subject });
const person = (subject: string, aliases: string[] = []) =>
  parsePrincipal({ ...corp(subject), displayName: subject, expiresAt: 0, aliases });

test("memberships are set by login identity and by actor, and only an enabled one has a role", () => {
  const members = new MembershipStore(openTestServerDatabase());
  let changes = 0;
  members.onAuthorityChanged(() => {
    changes += 1;
  });
  members.set(corp("ada"), "admin", true, "operator");
  assert.equal(members.role(corp("ada")), "admin");
  members.set(corp("ada"), "admin", false, "operator");
  assert.equal(members.role(corp("ada")), null);
  assert.deepEqual(members.membership(corp("ada")), { role: "admin", enabled: false });
  members.setActor(ADA, "member", true, "operator");
  assert.deepEqual(members.actorMembership(ADA), { role: "member", enabled: true });
  assert.equal(members.actorMembership("human://server/bob"), null);

  assert.equal(changes, 3);
  assert.deepEqual(
    members.audit().map(({ operator, binding, action }) => [operator, binding, action]),
    [
      ["operator", ADA, '{"role":"member","enabled":true}'],
      ["operator", '["corp","ada"]', '{"role":"admin","enabled":false}'],
      ["operator", '["corp","ada"]', '{"role":"admin","enabled":true}'],
    ],
  );
});

test("malformed changes are refused", () => {
  const members = new MembershipStore(openTestServerDatabase());
  const owner = "owner" as "admin";
  const refusals: [() => void, string][] = [
    [() => members.set({ provider: "Corp", subject: "ada" }, owner, true, "operator"), "Invalid principal"],
    [() => members.set(corp("ada"), owner, true, "operator"), "Invalid membership change"],
    [() => members.set(corp("ada"), "member", true, ""), "Invalid membership change"],
    [() => members.setActor("session://server/bot", "member", true, "operator"), "Invalid actor membership"],
    [() => members.setActor(`${ADA}/x`, "member", true, "operator"), "Invalid actor membership"],
    [() => members.setActor(ADA, "member", true, "o".repeat(257)), "Invalid actor membership"],
    [() => members.importActorMembership(ADA, owner), "CHECK constraint failed: actor_members_check_1"],
  ];
  for (const [attempt, message] of refusals) assert.throws(attempt, { message });
  assert.deepEqual([members.list(), members.listActors(), members.audit()], [[], [], []]);
});

test("the revocation revision rises with every disable of the actor or its identities, and stays", () => {
  const members = new MembershipStore(openTestServerDatabase());
  const revision = () => members.revocationRevision(ADA, [corp("ada")]);
  members.set(corp("ada"), "member", true, "operator");
  members.set(corp("bob"), "member", false, "operator");
  assert.equal(revision(), 0);
  members.setActor(ADA, "member", false, "operator");
  assert.equal(revision(), members.audit()[0]?.id);
  members.set(corp("ada"), "member", false, "operator");
  const newest = members.audit()[0]?.id;
  members.setActor(ADA, "member", true, "operator");
  members.set(corp("ada"), "member", true, "operator");
  assert.equal(revision(), newest);
});

test("a membership moves from the first older subject that has one to the person's present identity", () => {
  const members = new MembershipStore(openTestServerDatabase());
  members.set(corp("gone"), "admin", false, "operator");
  members.set(corp("old"), "admin", true, "operator");
  members.set(corp("older"), "member", true, "operator");

  members.bindLegacyAlias(person("new", ["gone", "old", "older"]));
  assert.deepEqual(
    ["new", "old", "older"].map((subject) => members.role(corp(subject))),
    ["admin", null, "member"],
  );
  assert.equal(members.audit()[0]?.action, 'bind-legacy-alias:["corp","old"]');
  assert.equal(members.revocationRevision(ADA, [corp("old")]), 0);

  members.set(corp("new"), "admin", false, "operator");
  members.bindLegacyAlias(person("new", ["older"]));
  assert.equal(members.role(corp("new")), null, "a disabled membership of one's own is not replaced");
});

test("an import happens once and leaves what administrators decided", () => {
  const members = new MembershipStore(openTestServerDatabase());
  members.set(corp("ada"), "member", false, "operator");
  assert.throws(() => members.importBindings("old.json", [corp("bob"), corp("not valid")]));
  assert.equal(members.membership(corp("bob")), null, "one bad identity undoes the whole import");

  members.importBindings("old.json", [corp("ada"), corp("bob")]);
  assert.deepEqual([members.role(corp("ada")), members.role(corp("bob"))], [null, "member"]);
  members.importBindings("old.json", [corp("eve")]);
  assert.equal(members.membership(corp("eve")), null);

  members.importActorMembership(ADA, "admin");
  members.importActorMembership(ADA, "member");
  assert.deepEqual(members.actorMembership(ADA), { role: "admin", enabled: true });
  assert.equal(members.audit().filter(({ action }) => action.startsWith("import-legacy-actor")).length, 1);
});

test("what another thread committed is seen once it is announced", (context) => {
  const server = openTestServerFile(context);
  const members = new MembershipStore(server);
  const owner = new MembershipStore(server.connect(), { permissionProjection: false });
  owner.set(corp("ada"), "admin", true, "operator");
  assert.equal(members.role(corp("ada")), null);
  members.ownerCommitted();
  assert.equal(members.role(corp("ada")), "admin");
  members.close();
  assert.throws(() => members.role(corp("ada")), { message: "Permission repository is closed" });
});

test("a server with more members than fit into memory starts, and takes more", () => {
  const server = openTestServerDatabase();
  const members = new MembershipStore(server);
  server.database.exec(`
    WITH RECURSIVE numbers (n) AS (VALUES (1) UNION ALL SELECT n + 1 FROM numbers WHERE n < 5000)
    INSERT INTO members SELECT format('%04000d', n), 'member', 1 FROM numbers`);
  members.set(corp("ada"), "admin", true, "operator");
  for (const store of [members, new MembershipStore(server)]) assert.equal(store.role(corp("ada")), "admin");
});
