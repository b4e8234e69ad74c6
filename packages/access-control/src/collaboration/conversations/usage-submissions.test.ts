/*
 * Sends three inputs into one thread, one authorized directly, one sent by a person and one sent
 * on behalf of another conversation, and compares whom `usageSubmission` counts each to.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { inputIdOf } from "../../ledger/input-origins.ts";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";

test("usage is counted to whoever wrote the input", () => {
  const fixture = openTestCollaboration();
  const { service, clock } = fixture;
  const ann = fixture.human("Ann");
  const reference = fixture.ownThread(ann, "thread");
  const at = clock.time;
  service.authorizeExecution(ann, "thread", "typed");
  const execution = { mode: "steer", expectedTurnId: "turn" };
  const body = { reference, content: "Hello", idempotencyKey: "1", execution };
  const sent = inputIdOf(service.sendConversation(ann, body).requestId!);
  const source = { ...reference, threadId: "source" };
  // The third argument names a source conversation, which makes this an automated send without an
  // actor.
  const automated = inputIdOf(service.sendConversation(ann, { ...body, idempotencyKey: "2" }, source).requestId!);
  // The time moves on so that the answers show when the input was submitted, not when usage was
  // asked for.
  clock.time += 1000;
  const usage = (inputId: string) => {
    const submission = service.usageSubmission("thread", inputId);
    // Drops `threadId` and `inputId`, which come first in both results, so this relies on their
    // property order.
    return submission && Object.values(submission).slice(2);
  };
  assert.deepEqual(usage("typed"), [ann.actorId, "human", "start", "human", at]);
  assert.deepEqual(usage(sent), [ann.actorId, "human", "steer", "human", at]);
  assert.deepEqual(usage(automated), [null, "session", "steer", "system", at]);
  assert.equal(usage("never-seen"), null);
});
