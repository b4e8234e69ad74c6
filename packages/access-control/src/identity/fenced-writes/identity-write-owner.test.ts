/*
 * Runs the owner's writes against a test database and reads the results back through separate
 * stores on that database. Each test gets its own pair from openOwner: the write methods, bound as
 * a worker would serve them, and the reading stores. Administrative writes pass a stub fence that
 * approves one token and insists on an open transaction. The sign-in test leaves the fence out,
 * and the last test also builds an owner that can't upgrade passwords.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { parsePrincipal } from "@quillmoor/identity-core/principal";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import { ActorStore } from "../actors/actor-store.ts";
import { HumanAccounts } from "../logins/human-accounts.ts";
import { localAccountPasswordUpgrade } from "../logins/local-account-password-upgrade.ts";
import type { LocalAccountRecord } from "../logins/local-accounts.ts";
import { MembershipStore } from "../permissions/membership-store.ts";
import { CommitFenceDenied } from "./commit-fence.ts";
import { IdentityWriteOwner, identityWriteMethods } from "./identity-write-owner.ts";

/**
 * The stub fence compares with APPROVED alone, so any other number would be denied just as DENIED
 * is.
 */
const APPROVED = 7;
const DENIED = 8;
const HOUR = 3_600_000;
const person = (subject: string) =>
  parsePrincipal({ provider: "corp", subject, displayName: subject, expiresAt: Date.now() + HOUR });

/** The stores read what the owner has written over the same database. */
function openOwner({ fenced = true } = {}) {
  const server = openTestServerDatabase();
  const { database } = server;
  const fence = {
    pass(token: number) {
      // Were the owner to ask before it opens its transaction, this assertion would fail in every
      // test that administers something.
      assert.ok(database.inTransaction, "the lock is held while the other thread is asked");
      if (token !== APPROVED) throw new CommitFenceDenied();
    },
  };
  // Handed in as an option, because an owner built without it refuses to upgrade passwords.
  const upgradeLocalPassword = localAccountPasswordUpgrade(database);
  const owner = new IdentityWriteOwner(server, fenced ? fence : undefined, { upgradeLocalPassword });
  const actors = new ActorStore(server, Date.now, { permissionProjection: false });
  const members = new MembershipStore(server, { permissionProjection: false });
  const accounts = new HumanAccounts(server, actors);
  return { writes: identityWriteMethods(owner), actors, members, accounts };
}

test("actors, their credentials, grants and memberships are administered behind the fence", () => {
  const { writes, actors, members } = openOwner();
  const { id } = writes.createSession(APPROVED, "Bot", "admin");
  const credential = writes.issueCredential(APPROVED, id, Date.now() + HOUR, "admin");
  const context = actors.authenticateSession(credential.token)!;
  // Nobody in this thread owns the resource, so only the other thread can have checked the grant.
  writes.setCheckedGrant(APPROVED, id, "task://board/1", "task.read", true, "admin");
  assert.equal(actors.can(context, "task://board/1", "task.read"), true);
  writes.revokeCredential(APPROVED, credential.credentialId, "admin");
  // The context was obtained while the credential was still valid. Revoking the credential has to
  // end it too, without another sign-in.
  assert.equal(actors.isCurrent(context), false);
  writes.setEnabled(APPROVED, id, false, "admin");
  assert.equal(actors.get(id)?.enabled, false);
  // No human has signed in here, so an actor's membership can be set before the actor exists.
  writes.setActorMembership(APPROVED, "human://server/ann", "admin", true, "admin");
  assert.equal(members.actorMembership("human://server/ann")?.role, "admin");
});

test("a write that is denied leaves no trace, and neither does one that its store refuses", () => {
  const { writes, actors, members } = openOwner();
  assert.throws(() => writes.createSession(DENIED, "Bot", "admin"), CommitFenceDenied);
  // The store would refuse "nobody" with "Invalid actor". The denial comes instead, so the fence
  // is passed before the store is called.
  assert.throws(() => writes.setEnabled(DENIED, "nobody", true, "admin"), CommitFenceDenied, "asked first");
  assert.throws(() => writes.setEnabled(APPROVED, "nobody", true, "admin"), { message: "Invalid actor" });
  // The login identity's membership is written first, and only then does the store refuse a
  // session as the actor. The transaction must take the first write back.
  const both = () => writes.setMembership(APPROVED, person("ann"), "member", true, "admin", "session://server/bot");
  assert.throws(both, { message: "Invalid actor membership" });
  // The audit trails are empty as well, so a rolled-back write doesn't leave a record of itself.
  assert.deepEqual([actors.list(), actors.audit(), members.list(), members.audit()], [[], [], [], []]);
});

test("a membership is that of a login identity, and of its actor where one is named", () => {
  const { writes, members } = openOwner();
  writes.setMembership(APPROVED, person("ann"), "member", true, "admin");
  assert.deepEqual([members.role(person("ann")), members.listActors()], ["member", []]);
  // The same identity again, now with its actor: the role moves from member to admin, and the
  // actor gets its own membership in the same transaction.
  writes.setMembership(APPROVED, person("ann"), "admin", true, "admin", "human://server/ann");
  assert.deepEqual(
    [members.role(person("ann")), members.actorMembership("human://server/ann")?.role],
    ["admin", "admin"],
  );
});

test("people sign in and manage their login identities without a fence; administration needs one", () => {
  const { writes, actors, accounts } = openOwner({ fenced: false });
  // Null is the account version of any provider but the local one. Passing it explicitly keeps
  // issue from working it out itself.
  const { token, login } = writes.issueLogin(person("ann"), null);
  assert.equal(writes.bindHuman(login.context, person("ann-at-home")), true);
  assert.equal(actors.findHuman(person("ann-at-home"))?.id, login.context.actorId);
  writes.unbindHuman(login.context, person("ann-at-home"));
  assert.equal(actors.findHuman(person("ann-at-home")), null);
  writes.rememberLabel(person("ann"), "Ann at work");
  assert.equal(accounts.bindingLabel(person("ann")), "Ann at work");
  writes.revokeLogin(token);
  assert.equal(accounts.authenticate(token), null);
  // Even the approved token doesn't help: without a fence the owner throws before it opens a
  // transaction.
  assert.throws(() => writes.createSession(APPROVED, "Bot", "admin"), {
    message: "Actor administration requires a commit fence",
  });
});

test("a password's digest is renewed only while the account is as it was when the password was verified", () => {
  const { writes, accounts } = openOwner();
  const repository = accounts.localAccountRepository;
  const account: LocalAccountRecord = {
    id: "ann",
    username: "ann",
    displayName: "Ann",
    salt: "old salt",
    passwordDigest: "old digest",
    enabled: true,
    version: 3,
  };
  repository.insert(account);
  const upgrade = (expected: LocalAccountRecord) =>
    writes.upgradeLocalPassword("ann", expected, "new salt", "new digest");
  // Each variant differs from the stored account in one field, such as version 2 against 3, so
  // each of the three must be compared.
  for (const other of [{ version: 2 }, { salt: "other" }, { passwordDigest: "other" }]) {
    assert.equal(upgrade({ ...account, ...other }), false);
  }
  assert.equal(upgrade(account), true);
  // The version stays 3. Logins are held against the version, so a renewed digest doesn't sign
  // anybody out.
  assert.deepEqual(repository.byId("ann"), { ...account, salt: "new salt", passwordDigest: "new digest" });
  // The same expectation fails the second time, since the stored salt and digest are now the new
  // ones.
  assert.equal(upgrade(account), false);
  repository.setEnabled("ann", false);
  // The expectation is freshly read and matches in full, so what refuses the upgrade is that the
  // account is disabled.
  assert.equal(upgrade(repository.byId("ann")!), false);

  const owner = new IdentityWriteOwner(openTestServerDatabase());
  assert.throws(() => owner.upgradeLocalPassword("ann", account, "", ""), {
    message: "Local password upgrade unavailable in this owner",
  });
});
