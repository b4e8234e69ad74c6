/*
 * Covers how an actor is bound to an engine thread: the epoch that goes up with each move, the one
 * actor per thread, the input that is refused, and changes that happen while the host is still
 * validating. The failing cases are as important as the others, since a refused binding must leave
 * nothing stored.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestCollaboration, openTwoSides } from "../../testing/test-collaboration.ts";

test("an actor moves from thread to thread, one epoch at a time", async () => {
  const fixture = openTestCollaboration();
  const { service, host } = fixture;
  const { actorId } = fixture.bot("Helper");
  assert.equal(service.binding(actorId), null);
  const first = await service.bind(actorId, "thread-1", 0, () => {});
  assert.deepEqual(first, { actorId, hostId: host.hostId, threadId: "thread-1", epoch: 1 });
  // The same call as before now fails, because it still names epoch 0 while the actor is at 1.
  await assert.rejects(
    service.bind(actorId, "thread-1", 0, () => {}),
    { status: 409, code: "binding_changed" },
  );
  await service.bind(actorId, "thread-2", 1, () => {}, "ann");
  // The spread makes a plain object of the row, as the strict comparison also looks at prototypes.
  assert.deepEqual({ ...service.binding(actorId) }, { ...first, threadId: "thread-2", epoch: 2 });

  const audit = fixture.database.prepare("SELECT actor_id, resource_id, detail FROM actor_collaboration_audit").all();
  // The first call named nobody as the one who made the change, so the audit has the default.
  assert.deepEqual(
    { ...audit[0] },
    { actor_id: "local-operator", resource_id: actorId, detail: JSON.stringify(first) },
  );
  assert.equal(audit[1]?.actor_id, "ann");
});

test("a thread runs one actor", async () => {
  const fixture = openTestCollaboration();
  await fixture.boundBot("First", "thread");
  await assert.rejects(fixture.boundBot("Second", "thread"), { status: 409, code: "thread_already_bound" });
});

test("only an enabled session actor is bound, to a thread with a name, from a real epoch", async () => {
  const fixture = openTestCollaboration();
  const { service } = fixture;
  const { actorId } = fixture.bot("Helper");
  const bind = (id: string, threadId: string, epoch: number) => service.bind(id, threadId, epoch, () => {});
  const required = { status: 400, code: "session_required" };
  await assert.rejects(bind(fixture.human("Ann").actorId, "thread", 0), required);
  // An unknown actor gets the same answer as one of the wrong kind.
  await assert.rejects(bind("nobody", "thread", 0), required);
  await assert.rejects(bind(actorId, " ", 0), { code: "invalid_field" });
  await assert.rejects(bind(actorId, "thread", -1), { code: "invalid_epoch" });
});

test("what changes while the engine host looks at a binding stops it", async () => {
  const fixture = openTestCollaboration();
  const { service, host, actors } = fixture;
  const { actorId } = fixture.bot("Helper");
  // The hook applies to one validation only: the next attempt gets past it and fails with
  // "operator left".
  host.during("validate", () => {
    throw new Error("no such thread");
  });
  await assert.rejects(
    service.bind(actorId, "thread", 0, () => {}),
    { message: "no such thread" },
  );
  const refuse = () => {
    throw new Error("operator left");
  };
  await assert.rejects(service.bind(actorId, "thread", 0, refuse), { message: "operator left" });
  // The actor was enabled when the call began, so only the second look after the validation can
  // notice this.
  host.during("validate", () => actors.setEnabled(actorId, false, "test"));
  await assert.rejects(
    service.bind(actorId, "thread", 0, () => {}),
    { status: 403, code: "actor_action_denied" },
  );
  assert.equal(service.binding(actorId), null);
});

test("of two bindings at once one is refused", async (t) => {
  const fixture = openTwoSides(t);
  const { service } = fixture;
  const { actorId } = fixture.bot("Helper");
  // Both name epoch 0 and pass the first checks. Whichever is stored first moves the actor to
  // epoch 1, and the other no longer matches.
  const outcomes = await Promise.allSettled([
    service.bind(actorId, "thread-1", 0, () => {}),
    service.bind(actorId, "thread-2", 0, () => {}),
  ]);
  // Sorted, because it doesn't matter which of the two wins.
  assert.deepEqual(outcomes.map(({ status }) => status).toSorted(), ["fulfilled", "rejected"]);
  assert.equal(service.binding(actorId)?.epoch, 1);
});
