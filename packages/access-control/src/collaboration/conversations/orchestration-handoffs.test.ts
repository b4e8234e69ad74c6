/*
 * Runs child authorities, parent notices and spawn settings against a test fixture whose clock is
 * moved by hand. The tests act through the service and read the ledger tables directly where the
 * service shows too little. Order matters within a test: later assertions build on the clock, the
 * batch state and the bound authorities that earlier steps left behind.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestDelegation } from "../../testing/test-delegation.ts";

const MINUTE = 60_000;

test("a child thread works as long as its parent's authority, under the same root", () => {
  const world = openTestDelegation();
  const { fixture, ann } = world;
  const { service, database, clock } = fixture;
  for (const threadId of ["child", "grandchild"]) fixture.ownThread(ann, threadId);
  const parent = world.delegate("source");
  // Moves the clock off the parent's creation time, so that a child expiry counted afresh from now
  // could not pass for the inherited one.
  clock.time += MINUTE;
  service.authorizeChild(parent, "child", "first");
  // Authorizing the same input again must add nothing: the list of roots below has a single row
  // for the child.
  service.authorizeChild(parent, "child", "first");
  service.executionStarted("child", "first", "turn-1");
  const child = service.delegation("child", "turn-1");
  assert.equal(child.expiresAtMs, parent.expiresAtMs);
  // The grandchild is authorized from the child's delegation, yet its root must be the parent's
  // id. The parent has no row of its own in the roots table.
  service.authorizeChild(child, "grandchild", "first");
  const grandchildId = service.inputDelegation("grandchild", "first");
  const roots = database.prepare("SELECT authority_id, root_authority_id FROM quillmoor_delegation_roots").all();
  assert.deepEqual(
    roots.map((row) => Object.values(row)).toSorted(),
    [
      [child.id, parent.id],
      [grandchildId, parent.id],
    ].toSorted(),
  );

  // The next input to the same child is the one that its later turns run under.
  service.authorizeChild(parent, "child", "second");
  // This input never got an authority, so the turn falls back to the one current for the thread,
  // which the second authorizeChild call has just set.
  service.executionStarted("child", "no-authority", "turn-2");
  assert.equal(service.delegation("child", "turn-2").id, service.inputDelegation("child", "second"));
});

test("only a standing authority is passed on, and only to threads of its actor", () => {
  const world = openTestDelegation();
  const { fixture, ann } = world;
  const { service, actors } = fixture;
  const parent = world.delegate("source");
  fixture.ownThread(fixture.human("Ben"), "bens");
  fixture.ownThread(ann, "child");
  const denied = { status: 403, code: "conversation_action_denied" };
  assert.throws(() => service.authorizeChild(parent, "bens", "input"), denied);
  // A thread without a relation has no owner to match, so it is refused just like somebody else's.
  assert.throws(() => service.authorizeChild(parent, "unknown", "input"), denied);
  const revoked = { status: 403, code: "execution_delegation_revoked" };
  // The id is looked up in the ledger, so an otherwise valid context and expiry don't help.
  assert.throws(() => service.authorizeChild({ ...parent, id: "unknown" }, "child", "input"), revoked);
  actors.setEnabled(ann.actorId, false, "test");
  assert.throws(() => service.authorizeChild(parent, "child", "input"), revoked);
});

test("a notice to a parent goes out under the authority that it was given, else that of the spawn", () => {
  const world = openTestDelegation();
  const { service, database, clock, actors } = world.fixture;
  const spawned = world.delegate("source");
  world.spawn(spawned.id, "child");
  // The same child is spawned again under a later authority, but the notice must still fall back
  // to that of the first spawn.
  world.spawn(world.delegate("source", "later").id, "child");
  const { batchId } = service.orchestration.queueNotification({
    parentThreadId: "source",
    childThreadId: "child",
    childRootTurnId: "turn",
    outcomeKind: "completed",
    hasDirectUserInput: false,
    userInputExcerpt: null,
    summary: null,
  });
  const setState = (state: string) =>
    database.prepare("UPDATE quillmoor_parent_notification_batches SET state = ?").run(state);
  assert.deepEqual(service.notificationDelegation(batchId), spawned);

  setState("expired");
  assert.equal(service.notificationDelegation(batchId), null);
  const given = world.delegate("other");
  // Binding an authority turns the expired batch pending again, and from then on it takes
  // precedence over that of the spawn.
  service.notificationAuthority(batchId, given.id);
  assert.deepEqual(service.notificationDelegation(batchId), given);
  setState("expired");
  // The batch already has an authority, so this second binding changes nothing and the batch stays
  // expired.
  service.notificationAuthority(batchId, spawned.id);
  assert.equal(service.notificationDelegation(batchId), null);

  // An authority that has run out gives no second chance.
  database.exec("DELETE FROM quillmoor_notification_authorities");
  // At exactly the expiry time the authority counts as run out, because the update asks for an
  // expiry later than now.
  clock.time = spawned.expiresAtMs;
  service.notificationAuthority(batchId, spawned.id);
  assert.equal(database.prepare("SELECT state FROM quillmoor_parent_notification_batches").get()!.state, "expired");
  clock.time -= MINUTE;
  setState("pending");
  assert.deepEqual(service.notificationDelegation(batchId), spawned);
  actors.setEnabled(world.ann.actorId, false, "test");
  assert.equal(service.notificationDelegation(batchId), null);
});

test("a spawn keeps its first settings, and its outcome is acknowledged once", () => {
  const world = openTestDelegation();
  const { service } = world.fixture;
  const { id } = world.delegate("source");
  // One more than the 16 acknowledgements that are handed out at a time.
  const operations = Array.from({ length: 17 }, () => world.spawn(id));
  const [first, second] = operations as [string, string];
  assert.equal(service.spawnPreparation(first), null);
  assert.deepEqual(service.prepareSpawn(first, { model: "a" }), { model: "a" });
  assert.deepEqual(service.prepareSpawn(first, { model: "b" }), { model: "a" });

  // The first operation is queued twice but must be listed once.
  for (const operation of [first, ...operations]) service.queueOrchestrationAck(operation);
  assert.deepEqual(service.pendingOrchestrationAcks(), operations.slice(0, 16));
  service.acknowledgeOrchestration(second);
  // Acknowledging one makes room for the seventeenth: the first plus the 15 from index 2 on.
  assert.deepEqual(service.pendingOrchestrationAcks(), [first, ...operations.slice(2)]);
});
