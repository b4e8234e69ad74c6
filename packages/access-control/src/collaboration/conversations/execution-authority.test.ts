/*
 * Checks what authorizing an input stores and what the start of its turn then changes: the
 * authority with its expiry, the input's origin and excerpt, the thread's relation and the state
 * of a request. Several tests are about what must not happen, such as a half-written
 * authorization, a request marked as delivered to the wrong turn, or a needless wait for the
 * database's write lock.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import { openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import { type InputOrigin, inputIdOf } from "../../ledger/input-origins.ts";
import { openTestCollaboration, openTwoSides, TestCollaboration } from "../../testing/test-collaboration.ts";
import type { AssistantThreads } from "../core/attached-parts.ts";

const DAY = 86_400_000;
const denied = { status: 403, code: "conversation_action_denied" };

test("an input is authorized once, by one actor, for a day at most", () => {
  const fixture = openTestCollaboration();
  const { service, database, clock } = fixture;
  // Ann's sign-in lasts two days here, so the one day found below has to come from the limit on
  // authorities.
  const ann = { ...fixture.human("Ann"), expiresAt: clock.time + 2 * DAY };
  service.authorizeExecution(ann, "thread", "input");
  // A repeat by the same actor passes and adds no second row.
  service.authorizeExecution(ann, "thread", "input");
  const rows = database.prepare("SELECT expires_at FROM conversation_authorities").all();
  assert.deepEqual(
    rows.map((row) => row.expires_at),
    [clock.time + DAY],
  );
  // The input already has Ann's authority, so another actor gets a conflict instead of replacing
  // it.
  const byBen = () => service.authorizeExecution(fixture.human("Ben"), "thread", "input");
  assert.throws(byBen, { status: 409, code: "execution_authority_changed" });
  assert.throws(() => service.authorizeExecution(ann, "thread", "other", [], "elsewhere"), denied);
});

test("a person's own input takes their thread over, and a short excerpt of it is kept", () => {
  const fixture = openTestCollaboration();
  const { service } = fixture;
  const ann = fixture.human("Ann");
  const helper = fixture.bot("Helper");
  fixture.grant(helper, encodeConversationRef(fixture.ownThread(ann, "thread")), "execution.delegate");
  const invalidated: unknown[] = [];
  service.attachAssistantThreads({
    invalidate: (threadId) => invalidated.push(threadId),
  } as Partial<AssistantThreads> as AssistantThreads);
  // Two parts count towards the excerpt. The image has a text too but is the wrong type, and the
  // null must be skipped without failing.
  const input = [
    { type: "text", text: "One" },
    { type: "image", text: "no" },
    null,
    { type: "text", text: "x".repeat(600) },
  ];

  // The bot goes first, while the list is empty and the flag is false, to show that its input
  // changes neither and leaves no excerpt.
  service.authorizeExecution(helper, "thread", "by-bot", input);
  assert.deepEqual([invalidated, service.orchestration.relation("thread")!.hasDirectUserInput], [[], false]);
  assert.equal("userInputExcerpt" in service.inputOrigin("thread", "by-bot")!, false);
  service.authorizeExecution(ann, "thread", "by-ann", input);
  assert.deepEqual([invalidated, service.orchestration.relation("thread")!.hasDirectUserInput], [["thread"], true]);
  // The excerpt is cut at 512 characters: 3 for "One", 1 for the line break, and 508 of the 600
  // that follow.
  const excerpt = `One\n${"x".repeat(508)}`;
  assert.equal(service.inputOrigin("thread", "by-ann")!.userInputExcerpt, excerpt);
  service.executionStarted("thread", "by-ann", "turn");
  // Once the input's turn has started, the excerpt is found on the thread's relation as well.
  assert.equal(service.orchestration.relation("thread")!.userInputExcerpt, excerpt);
});

test("an authorization that fails half-way leaves nothing behind, and its repeat does all of it", () => {
  const fixture = openTestCollaboration();
  const { service, database } = fixture;
  const ann = fixture.human("Ann");
  fixture.ownThread(ann, "thread");
  // Makes the write of the origin fail, so that what the authorization wrote before it has to be
  // rolled back too.
  database.exec(`
    CREATE TRIGGER full_disk BEFORE INSERT ON quillmoor_input_origins BEGIN SELECT raise(ABORT, 'disk full'); END`);
  assert.throws(() => service.authorizeExecution(ann, "thread", "input"), { message: "disk full" });
  database.exec("DROP TRIGGER full_disk");
  // The repeat has to write the origin and the direct-input flag, not just settle for an authority
  // that is already there.
  service.authorizeExecution(ann, "thread", "input");
  assert.equal(service.inputOrigin("thread", "input")!.authorActorId, ann.actorId);
  assert.equal(service.orchestration.relation("thread")!.hasDirectUserInput, true);
});

test("a request is known to have reached the turn that its input started", async (t) => {
  const fixture = openTwoSides(t);
  const { service, host } = fixture;
  const ann = fixture.human("Ann");
  const reference = fixture.ownThread(ann, "thread");
  const ask = (idempotencyKey: string, execution: object) =>
    service.sendConversation(ann, { reference, content: "Go on", idempotencyKey, execution }).requestId!;
  const [queued, unnamed, steered] = [
    ask("1", { mode: "queue" }),
    ask("2", { mode: "queue" }),
    ask("3", { mode: "steer", expectedTurnId: "turn-1" }),
  ];
  service.executionStarted("thread", inputIdOf(queued), "turn-1");
  // A start without a real turn id doesn't mark the request as delivered, so it can still be
  // cancelled below.
  service.executionStarted("thread", inputIdOf(unnamed), "unknown");
  // The request was to steer turn-1, so a start of turn-2 isn't taken as its arrival, and it stays
  // accepted without a turn.
  service.executionStarted("thread", inputIdOf(steered), "turn-2");
  // The input belongs to "thread", so a start reported for another thread leaves its request
  // alone.
  service.executionStarted("elsewhere", inputIdOf(unnamed), "turn-3");
  // A cancellation waits for the writes of the turns before it.
  await service.cancel(ann, unnamed, () => {});
  const outcome = (id: string) => [service.getRequest(ann, id).state, service.getRequest(ann, id).turn_id];
  assert.deepEqual([queued, unnamed, steered].map(outcome), [
    ["injected", "turn-1"],
    ["cancelled", null],
    ["accepted", null],
  ]);
  // One receipt is all that the host was asked for; no input was handed to it.
  assert.deepEqual(
    host.calls.map(({ member }) => member),
    ["receipt"],
  );
});

test("a turn of which there is nothing to note doesn't wait for another connection that writes", (t) => {
  const file = openTestServerFile(t);
  const { service } = new TestCollaboration(file, file.clock);
  // This connection holds SQLite's write lock and doesn't release it. If one of the calls below
  // began a write, it would wait for the lock or fail as busy.
  file.connect().database.exec("BEGIN IMMEDIATE");
  service.executionStarted("thread", "input", "turn");
  service.executionContinuing("thread", "turn", "next");
  service.executionContinued("thread", "turn", "turn-2");
});

test("an automation's turn needs the authority of its run", () => {
  const { service } = openTestCollaboration();
  // The system origin with an operation id makes this an automation's input, but no authority is
  // linked to it. The start has to fail instead of leaving a turn that nobody stands behind.
  service.recordInputOrigin("thread", "input", { kind: "system", operationId: "run-1" } as InputOrigin);
  const start = () => service.executionStarted("thread", "input", "turn");
  assert.throws(start, { status: 403, code: "automation_authority_missing" });
});

test("without an engine host nothing is authorized", () => {
  // Ann's rights aren't the problem here: the missing host gives a 409, where a lack of rights
  // would give a 403.
  const fixture = openTestCollaboration({ port: null });
  const authorize = () => fixture.service.authorizeExecution(fixture.human("Ann"), "thread", "input");
  assert.throws(authorize, { status: 409, code: "execution_unavailable" });
});
