/*
 * Checks how a request for a new thread becomes a record, and when it is refused. `recordOf`
 * changes single members of a valid request and stands in for both lookups: the actor's current
 * epoch, and the project of a source thread.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { creationRecord } from "./creation-record.ts";

const request = {
  hostId: "quillmoor-server",
  operationId: "operation-1",
  actorId: "human://local/ann",
  incarnation: "1",
  actorGeneration: 2,
  source: null,
  projectId: null,
};
const epoch = { account: "actor:human://local/ann", actorGeneration: 2, membershipRevision: 5 };
/**
 * Passing null explicitly means an actor without an epoch; the default applies just when the
 * argument is left out.
 */
const recordOf = (change: object, current: typeof epoch | null = epoch) =>
  creationRecord(
    { ...request, ...change },
    () => current,
    (hostId, threadId) => `project of ${threadId} on ${hostId}`,
  );

test("a new thread belongs to its own project, or to that of the thread it comes from", () => {
  // The record has `project` in place of `projectId`, so that member is taken out before
  // comparing. The membership revision comes from the epoch, not from the request.
  const { projectId: _, ...facts } = request;
  assert.deepEqual(recordOf({}), { ...facts, membershipRevision: 5, project: null });
  assert.equal(recordOf({ projectId: "project-1" }).project, "project-1");
  assert.equal(recordOf({ source: "thread-1" }).project, "project of thread-1 on quillmoor-server");
});

// The last request is well formed: it fails later, when its generation 1 is compared with the
// epoch's 2.
for (const [message, why, change] of [
  ["invalid", "names a project and a thread", { source: "thread-1", projectId: "project-1" }],
  ["invalid", "has a further member", { note: "" }],
  ["invalid", "comes from another host", { hostId: "elsewhere" }],
  ["invalid", "has a line feed", { operationId: "a\nb" }],
  ["unavailable", "is from before the actor changed", { actorGeneration: 1 }],
] as const) {
  test(`a creation is refused as ${message} when its request ${why}`, () => {
    assert.throws(() => recordOf(change), { message });
  });
}

test("a creation is refused for an actor who has no rights now", () => {
  assert.throws(() => recordOf({}, null), { message: "unavailable" });
});
