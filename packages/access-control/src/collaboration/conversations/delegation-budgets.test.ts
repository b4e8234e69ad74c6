/*
 * Checks how sends and spawns draw on one budget shared by an authority and its children, and that
 * a spawn is reserved under the authority stored with its operation.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestDelegation } from "../../testing/test-delegation.ts";

test("an authority is good for eight sends and spawns, those of its children included", () => {
  const world = openTestDelegation();
  const { fixture, ann } = world;
  const { service, database } = fixture;
  const reference = fixture.ownThread(ann, "target");
  fixture.ownThread(ann, "child");
  const send = (idempotencyKey: string, authorityId: string) =>
    service.sendConversation(ann, { reference, content: "Hello", idempotencyKey }, null, authorityId);
  const parent = world.delegate("source");
  // The child's authority derives from the parent's, so what either uses is counted at the parent.
  service.authorizeChild(parent, "child", "input");
  service.executionStarted("child", "input", "turn");
  const child = service.delegation("child", "turn");

  // Seven sends by the parent and one spawn by the child make eight. The second reservation finds
  // the spawn already marked and counts nothing.
  const first = send("send-1", parent.id);
  for (let count = 2; count <= 7; count += 1) send(`send-${count}`, parent.id);
  const reserved = world.spawn(child.id);
  service.reserveSpawn(reserved, child);
  service.reserveSpawn(reserved, child);

  const exhausted = { status: 429, code: "conversation_send_budget_exhausted" };
  assert.throws(() => send("send-8", parent.id), exhausted);
  assert.throws(() => service.reserveSpawn(world.spawn(child.id), child), exhausted);
  // The refused send left no message behind.
  assert.equal(database.prepare("SELECT count(*) AS count FROM actor_messages").get()!.count, 7);
  // A repeat returns the earlier result even though the budget is used up.
  assert.deepEqual(send("send-1", parent.id), { ...first, replayed: true });
  // The key of the refused send is still free, and another authority has a budget of its own.
  assert.equal(send("send-8", world.delegate("other").id).replayed, false);
});

test("a spawn is reserved under the authority that asked for it", () => {
  const world = openTestDelegation();
  const { service } = world.fixture;
  const changed = { status: 403, code: "execution_delegation_changed" };
  const delegation = world.delegate("source");
  // An operation that isn't stored gets the same answer as one that belongs to another authority.
  assert.throws(() => service.reserveSpawn("unknown", delegation), changed);
  assert.throws(() => service.reserveSpawn(world.spawn(world.delegate("other").id), delegation), changed);
});
