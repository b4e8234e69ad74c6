/*
 * Checks when the engine may go on with an input, through the three questions it can ask: for
 * models, for admission and for capabilities. The tests take away one condition at a time.
 * "Revoked" then means that the authority or an actor no longer holds, and "denied" that the actor
 * lost the right to the conversation.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import { inputIdOf } from "../../ledger/input-origins.ts";
import { openTestCollaboration, openTwoSides } from "../../testing/test-collaboration.ts";

const DAY = 86_400_000;
const revoked = { status: 403, code: "execution_delegation_revoked" };
const denied = { status: 403, code: "conversation_action_denied" };

test("models run in the name of whoever authorized the input, while all of that holds", async () => {
  const fixture = openTestCollaboration();
  const { service, actors } = fixture;
  const ann = fixture.human("Ann");
  const helper = await fixture.boundBot("Helper", "thread");
  service.authorizeExecution(ann, "thread", "input");
  const authorityId = service.inputDelegation("thread", "input")!;
  const authority = () => service.modelExecutionAuthority("thread", "input");
  const { actorId: authorizer, expiresAt } = ann;
  // Ann's authority has no parent, so the key is left out; the strict comparison would notice even
  // an undefined one.
  assert.deepEqual(authority(), { authorizer, executor: helper.actorId, expiresAt, authorityId });
  actors.setEnabled(helper.actorId, false, "test");
  assert.throws(authority, revoked);
  // The helper is enabled again so that the next refusal can't be due to it.
  actors.setEnabled(helper.actorId, true, "test");
  // Ann's authority still holds, but the thread now has another owner, so the conversation check
  // fails.
  fixture.ownThread(fixture.human("Ben"), "thread");
  assert.throws(authority, denied);
  // The thread is still Ben's, yet the code changes, because the actor is checked before the
  // conversation.
  fixture.refused.add(ann.actorId);
  assert.throws(authority, revoked);
});

test("a request to a bot lets it use models for a day", async () => {
  const fixture = openTestCollaboration();
  const { service, clock } = fixture;
  const ann = fixture.human("Ann");
  const helper = await fixture.boundBot("Helper", "thread");
  fixture.grant(ann, helper.actorId, "message.send", "execution.queue");
  const execution = { mode: "queue" };
  const body = { targetActorId: helper.actorId, content: "Hello", idempotencyKey: "1", execution };
  const inputId = inputIdOf(service.send(ann, body).requestId!);
  const authority = () => service.modelExecutionAuthority("thread", inputId);
  const { actorId: authorizer } = ann;
  // No authority is stored for a request, hence no authority id. The day is counted from the
  // request's creation, which is the clock's present time here.
  assert.deepEqual(authority(), { authorizer, executor: helper.actorId, expiresAt: clock.time + DAY });
  // The request's grants are looked up again at each question, so losing one ends an input that
  // was accepted before.
  fixture.revoke(ann, helper.actorId, "execution.queue");
  assert.throws(authority, revoked);
  assert.throws(() => service.modelExecutionAuthority("elsewhere", inputId), revoked);
});

test("an execution is admitted by what the storage knows of its authority", async (t) => {
  const fixture = openTwoSides(t);
  const { service } = fixture;
  const ann = fixture.human("Ann");
  const helper = fixture.bot("Helper");
  const ref = fixture.ownThread(ann, "thread");
  // The thread is Ann's, so the bot depends on this grant to work in it.
  fixture.grant(helper, encodeConversationRef(ref), "execution.delegate");
  service.authorizeExecution(ann, "thread", "by-ann");
  service.authorizeExecution(helper, "thread", "by-bot");
  // The turn stays null until a start is reported for the input.
  assert.deepEqual(await service.admittedExecution("thread", "by-ann"), { turnId: null });
  service.executionStarted("thread", "by-ann", "turn");
  assert.deepEqual(await service.admittedExecution("thread", "by-ann"), { turnId: "turn" });
  const { context, turnId } = await service.executionContext("thread", { turnId: "turn" });
  assert.deepEqual([context, turnId], [ann, "turn"]);
  assert.deepEqual(await service.admittedExecution("thread", "by-bot"), { turnId: null });
  // Capabilities are used for people, so the bot is refused here although the line above admits
  // the same input.
  await assert.rejects(service.executionContext("thread", { inputId: "by-bot" }), revoked);
  await assert.rejects(service.admittedExecution("thread", "unknown"), revoked);
  // The bot's authority itself still holds, so this ends in "denied" and not in "revoked".
  fixture.revoke(helper, encodeConversationRef(ref), "execution.delegate");
  await assert.rejects(service.admittedExecution("thread", "by-bot"), denied);
});

test("however many bots work at once, each is admitted", async (t) => {
  const fixture = openTwoSides(t);
  const { service } = fixture;
  const ann = fixture.human("Ann");
  const threads = Array.from({ length: 200 }, (_, index) => `thread-${index}`);
  for (const thread of threads) service.authorizeExecution(ann, thread, "input");
  // Starts 400 calls before awaiting one, two for each of the 200 threads, so that they pile up in
  // the storage queue.
  const admissions = threads.flatMap((thread) => [
    service.admittedExecution(thread, "input"),
    service.executionContext(thread, { inputId: "input" }),
  ]);
  await Promise.all(admissions);
});
