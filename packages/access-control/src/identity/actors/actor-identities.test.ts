/*
 * Follows human logins through an ActorStore: first registration, return, renaming, and the
 * binding and unbinding of further identities. openRegistry supplies logins of one provider that
 * expire an hour after the test clock's time. Contexts are compared as whole objects, so the tests
 * show which operations leave a human's generation alone and which end earlier contexts. Audit
 * entries and listener calls show what was written and announced.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { VerifiedPrincipal } from "@quillmoor/identity-core/principal";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import { ActorStore } from "./actor-store.ts";

const HOUR = 60 * 60 * 1000;

function openRegistry() {
  const server = openTestServerDatabase();
  const actors = new ActorStore(server, server.clock.now);
  const verified = (subject: string, displayName = subject): VerifiedPrincipal => ({
    provider: "corp",
    subject,
    displayName,
    expiresAt: server.clock.time + HOUR,
    attributes: {},
    aliases: [],
  });
  // The assertion drops null, so this helper is for logins that are expected to succeed.
  const signIn = (subject: string) => actors.resolveHuman(verified(subject))!;
  const actions = () => actors.audit().map((entry) => entry.action);
  return { server, actors, verified, signIn, actions };
}

test("the first login registers a human, and everyone who waits for humans hears of it", (context) => {
  // Replacing console.warn keeps the output quiet and records the message, which carries neither
  // the error nor the login.
  const warn = context.mock.method(console, "warn", () => {});
  const { actors, verified, server } = openRegistry();
  const heard: unknown[] = [];
  // The failing listener is registered first, to show that it stops neither the listener after it
  // nor the login itself.
  actors.onHumanRegistered(() => {
    throw new Error("adapter is down");
  });
  actors.onHumanRegistered((principal, login) => heard.push([principal.subject, login.actorId]));

  const login = actors.resolveHuman(verified("ada", "Ada"))!;

  assert.ok(actors.isCurrent(login));
  assert.equal(login.expiresAt, server.clock.time + HOUR);
  assert.equal(actors.get(login.actorId)?.displayName, "Ada");
  assert.deepEqual(actors.bindings(login.actorId), [{ provider: "corp", subject: "ada" }]);
  assert.deepEqual(heard, [["ada", login.actorId]]);
  assert.deepEqual(
    warn.mock.calls.map((call) => call.arguments),
    [["Human registration credential adapter failed"]],
  );
});

test("a known human comes back as the same actor, under the name of the latest login", () => {
  const { actors, verified, signIn, actions } = openRegistry();
  const first = signIn("ada");
  let changes = 0;
  actors.onAuthorityChanged(() => {
    changes += 1;
  });

  // Equal contexts include an equal expiry, which holds because the test clock is not moved
  // between the two logins.
  assert.deepEqual(signIn("ada"), first);
  assert.equal(changes, 0, "an unchanged human is resolved without a write");

  // Renaming changes neither the generation nor the audit, so contexts from before the new name
  // stay valid.
  assert.deepEqual(actors.resolveHuman(verified("ada", "Ada L.")), first);
  assert.equal(actors.get(first.actorId)?.displayName, "Ada L.");
  assert.deepEqual(actions(), ["register"]);
});

test("a login that may not act resolves to nobody", () => {
  const { server, actors, verified, signIn } = openRegistry();
  // The second store works without the projection, so the refusal of a disabled human is tried
  // both on the early read and inside the write.
  const direct = new ActorStore(server, server.clock.now, { permissionProjection: false });
  // An expiry equal to the current time already counts as expired.
  const expired = { ...verified("new"), expiresAt: server.clock.time };
  assert.equal(actors.resolveHuman(expired), null);
  assert.equal(actors.findHuman(expired), null);

  const ada = signIn("ada");
  actors.setEnabled(ada.actorId, false, "operator");
  assert.equal(actors.resolveHuman(verified("ada", "Renamed")), null);
  assert.equal(direct.resolveHuman(verified("ada", "Renamed")), null);
  // The refused logins carried a new name, which must not reach the record.
  assert.equal(actors.get(ada.actorId)?.displayName, "ada");
});

test("a first login whose name is refused leaves nothing behind", () => {
  const { actors, verified } = openRegistry();
  // The name is refused in the middle of registration, so the actor, its audit entry and its
  // binding must all be absent afterwards.
  assert.throws(() => actors.resolveHuman(verified("ada", "A\nda")), { message: "Invalid actor name" });
  assert.deepEqual([actors.list(), actors.audit(), actors.findHuman(verified("ada"))], [[], [], null]);
});

test("a human signs in with every identity bound to them, until it is unbound", () => {
  const { actors, verified, signIn, actions } = openRegistry();
  const ada = signIn("ada");
  const changed: string[] = [];
  actors.onIdentityChanged((actorId) => changed.push(actorId));

  assert.equal(actors.bindHuman(ada, verified("lovelace", "ada")), true);
  assert.equal(actors.bindHuman(ada, verified("lovelace")), false, "it is theirs already");
  // The login carries the name "ada" to avoid a rename. Binding left the generation alone, so the
  // context equals the first one.
  assert.deepEqual(actors.resolveHuman(verified("lovelace", "ada")), ada);

  actors.unbindHuman(ada, { provider: "corp", subject: "ada" });
  assert.equal(actors.isCurrent(ada), false, "every context from before is dead, the caller's own too");
  assert.deepEqual(actors.bindings(ada.actorId), [{ provider: "corp", subject: "lovelace" }]);
  // The unbound identity belongs to nobody now, and its next login registers a new human.
  assert.notEqual(signIn("ada").actorId, ada.actorId);
  // One call for the bind and one for the unbind; the bind that returned false announced nothing.
  assert.deepEqual(changed, [ada.actorId, ada.actorId]);
  assert.deepEqual(actions(), ["register", "unbind-identity", "bind-identity", "register"]);
});

test("identities are bound and unbound only by their own current human", () => {
  const { actors, verified, signIn, server } = openRegistry();
  const [ada, bob] = [signIn("ada"), signIn("bob")];
  // All attempts share one registry and none may change it, so Ada still has a single identity
  // when the loop below starts.
  const refusals: [() => void, string][] = [
    [() => actors.bindHuman({ ...ada, generation: 2 }, verified("x")), "Human verification required"],
    [() => actors.bindHuman(ada, { ...verified("x"), expiresAt: server.clock.time }), "Human verification required"],
    [() => actors.bindHuman(ada, verified("bob")), "Identity already belongs to another human"],
    [() => actors.unbindHuman(ada, verified("bob")), "Human verification required"],
    [() => actors.unbindHuman(bob, verified("bob")), "Cannot remove the last login identity"],
  ];
  for (const [attempt, message] of refusals) assert.throws(attempt, { message });

  // Ada starts with one identity, and counts 2 to 32 add 31 more, which fills the limit of 32
  // exactly.
  for (let count = 2; count <= 32; count += 1) actors.bindHuman(ada, verified(`ada-${count}`));
  assert.throws(() => actors.bindHuman(ada, verified("ada-33")), { message: "Too many login identities" });
  assert.equal(actors.bindings(ada.actorId).length, 32);
});
