/*
 * Drives the ledger through its public methods against a test database, with a clock that the
 * tests set by hand, so that waits and deadlines can be checked to the millisecond. Small builders
 * make a relation, a runtime report and a tool call with plain defaults, and a test changes just
 * the fields that it is about. A test opens its own ledger, so no state passes from one to the
 * next. Where the ledger has no method for it, a test reads or fills the tables directly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import { ThreadOrchestrationLedger } from "./orchestration-ledger.ts";
import type { RuntimeSnapshot } from "./runtime-views.ts";
import type { ThreadRelation } from "./thread-relations.ts";
import type { OrchestrationOperationRequest } from "./tool-calls.ts";

/**
 * The database and the clock must be those of the ledger: tests move `clock.time` and then expect
 * the ledger to see the new time.
 */
function openLedger() {
  const { database, clock } = openTestServerDatabase();
  return { ledger: new ThreadOrchestrationLedger(database, clock.now), database, clock };
}

/**
 * The parent is the lifecycle owner as well, so both ancestor chains are the same unless a test
 * overrides one.
 */
function thread(threadId: string, parentThreadId: string | null = null): ThreadRelation {
  return {
    threadId,
    parentThreadId,
    serverId: "server",
    driverKind: "engine",
    ownerActorId: "owner",
    lifecycleOwnerThreadId: parentThreadId,
    forkedFromId: null,
    visibility: "visible",
    engineHostGeneration: null,
    nativeSessionId: null,
    runtimeStatus: "starting",
    rootTurnId: null,
    turnId: null,
    delegationRevision: 0,
    autoExchangeDepth: 0,
    hasDirectUserInput: false,
    userInputExcerpt: null,
  };
}

/**
 * The root turn serves as the turn too. With null the report belongs to no run, and no notice can
 * come of it.
 */
function report(threadId: string, state: string, rootTurnId: string | null = "R"): RuntimeSnapshot {
  return { threadId, state, rootTurnId, turnId: rootTurnId };
}

test("a thread is registered once, and only its family counts on a repeat", () => {
  const { ledger } = openLedger();
  ledger.createThread(thread("child", "unregistered"));
  // Visibility isn't part of what a repeat is compared by, so the stored "visible" is answered and
  // "hidden" is dropped.
  const repeated = ledger.createThread({ ...thread("child", "unregistered"), visibility: "hidden" });
  assert.equal(repeated.visibility, "visible");
  // Each entry changes one of the compared fields, and one difference is enough to be refused.
  for (const other of [{ ownerActorId: "other" }, { serverId: "other" }, { lifecycleOwnerThreadId: null }]) {
    assert.throws(() => ledger.createThread({ ...thread("child", "unregistered"), ...other }), {
      message: "Thread relationship already registered",
    });
  }
  // The check for self-ownership runs before the walk up the ancestors, hence a message of its
  // own.
  assert.throws(() => ledger.createThread(thread("self", "self")), { message: "Thread cannot own itself" });
  // "child" already names "unregistered" as its parent, so the walk goes from "child" back to the
  // thread being registered.
  assert.throws(() => ledger.createThread(thread("unregistered", "child")), { message: "Cyclic thread relationship" });
  assert.deepEqual(
    ledger.threads().map(({ threadId }) => threadId),
    ["child"],
  );
});

test("children are paged in the order of their registration", () => {
  const { ledger } = openLedger();
  // The ids are out of alphabetical order on purpose: sorting by id would put "a" first.
  for (const id of ["c", "a", "b"]) ledger.createThread(thread(id, "parent"));
  // A cursor is exclusive: the page after that of "c" starts with the next registration.
  const [first] = ledger.children("parent", 0, 1);
  assert.equal(first?.thread_id, "c");
  assert.deepEqual(
    ledger.children("parent", first!.cursor, 10).map((child) => child.thread_id),
    ["a", "b"],
  );
  assert.throws(() => ledger.children("parent", 0, -1), TypeError);
});

test("reports move the relation, and each outcome of a run tells the parent once", () => {
  const { ledger, database, clock } = openLedger();
  ledger.createThread(thread("child", "parent"));
  const updatedAt = () => database.prepare("SELECT updated_at_ms AS at FROM quillmoor_thread_relations").get()?.at;
  // Each row holds the engine's state, the status that the relation then shows, and the number of
  // notices so far. The last state is unknown to the ledger: it shows as an error and adds no
  // notice, so the count stays at 2.
  for (const [state, status, notices] of [
    ["active", "active", 0],
    ["awaiting_interaction", "awaiting_interaction", 1],
    ["completed", "idle", 2],
    ["something else", "error", 2],
  ] as const) {
    clock.time += 1;
    ledger.observeSnapshot(report("child", state));
    const written = clock.time;
    // Nine seconds exceed both the quiet time and the deadline, so a queued notice is due by now.
    // They also set the repeated report apart in time: had it written the relation, `updatedAt`
    // would no longer be `written`.
    clock.time += 9000;
    ledger.observeSnapshot(report("child", state));
    assert.equal(ledger.relation("child")?.runtimeStatus, status);
    assert.equal(updatedAt(), written);
    assert.equal(ledger.dueNotifications().length, notices);
  }
  assert.deepEqual(
    ledger.dueNotifications().map(({ outcomeKind, summary }) => [outcomeKind, summary]),
    [
      ["awaiting_interaction", { text: "awaiting_interaction" }],
      ["completed", { text: "completed" }],
    ],
  );

  // "failed" is a state that parents hear of, but without a root turn there is no run to tell of.
  // The stranger has no relation, so its report is kept as a view and goes no further.
  ledger.observeSnapshot(report("child", "failed", null));
  ledger.observeSnapshot(report("stranger", "completed"));
  assert.equal(ledger.dueNotifications().length, 2);
  assert.equal(ledger.runtimeSnapshot("stranger")?.state, "completed");
  // The last states are "failed" and "completed", neither of which counts as live.
  assert.deepEqual(ledger.observedRuntimeThreads(false), []);
  assert.deepEqual(ledger.observedRuntimeThreads(true).sort(), ["child", "stranger"]);
});

test("a person's input marks the run that it reached, and the notice of that run", () => {
  const { ledger, database, clock } = openLedger();
  ledger.createThread(thread("child", "parent"));
  // The origin of a turn is found in two steps: the authority leads from turn "R" to the input,
  // and the input's origin says that a user wrote it.
  database.exec(`
    INSERT INTO conversation_authorities (id, thread_id, turn_id, input_id, actor_id, generation, expires_at, created_at)
    VALUES ('authority', 'child', 'R', 'input', 'owner', 1, 0, 0)`);
  database
    .prepare("INSERT INTO quillmoor_input_origins (thread_id, input_id, origin_json) VALUES ('child', 'input', ?)")
    .run(JSON.stringify({ kind: "user", userInputExcerpt: "x".repeat(600) }));

  // The mark is set before the notice is queued within the same report, so the notice already
  // carries it, with the 600 letters cut to 512.
  ledger.observeSnapshot(report("child", "completed"));
  clock.time += 5000;
  const [notice] = ledger.dueNotifications();
  assert.deepEqual([notice?.hasDirectUserInput, notice?.userInputExcerpt], [true, "x".repeat(512)]);

  // An interruption marks the thread without an excerpt and takes precedence over the turn's
  // origin. The first such report therefore clears the excerpt, and the second finds status, turns
  // and mark as they are.
  ledger.observeSnapshot(report("child", "interrupted_by_user"));
  const interruptedAt = clock.time;
  clock.time += 1;
  ledger.observeSnapshot(report("child", "interrupted_by_user"));
  const updatedAt = database.prepare("SELECT updated_at_ms AS at FROM quillmoor_thread_relations").get()?.at;
  assert.equal(updatedAt, interruptedAt, "a repeated report writes nothing");

  // The new root turn clears the mark, and no authority leads from "next" to an input that could
  // set it again.
  ledger.observeSnapshot(report("child", "active", "next"));
  assert.deepEqual(
    [ledger.relation("child")?.hasDirectUserInput, ledger.relation("child")?.userInputExcerpt],
    [false, null],
  );
  // The interruption alone counts as a person's input, even though this turn has no known origin.
  ledger.observeSnapshot(report("child", "interrupted_by_user", "next"));
  assert.equal(ledger.relation("child")?.hasDirectUserInput, true);
});

test("outcomes that come close together reach the parent together, at most 5 s after the first", () => {
  const { ledger, clock } = openLedger();
  const start = clock.time;
  const queue = (at: number, child: string) => {
    clock.time = start + at;
    return ledger.queueNotification({
      parentThreadId: "parent",
      childThreadId: child,
      childRootTurnId: "R",
      outcomeKind: "completed",
      hasDirectUserInput: false,
      userInputExcerpt: null,
      summary: { text: "done" },
    });
  };
  // At 0 ms "a" is due at 2000 with its deadline at 5000. "b" at 1500 moves both to 3500, and "c"
  // at 3000 moves all three to 5000, where the deadline stops them.
  const first = queue(0, "a");
  queue(1500, "b");
  queue(3000, "c");
  // A repeat answers the batch that is there and doesn't prolong the wait.
  assert.equal(queue(3500, "a").batchId, first.batchId);
  clock.time = start + 4999;
  assert.deepEqual(ledger.dueNotifications(), []);
  clock.time = start + 5000;
  const due = ledger.dueNotifications().map(({ batchId }) => batchId);
  assert.equal(due.length, 3);

  ledger.markNotificationsDelivered(due, "message");
  // Only pending batches are marked, so the second call changes nothing and the first message id
  // stays.
  ledger.markNotificationsDelivered(due, "another");
  assert.equal(queue(5500, "a").clientMessageId, "message");
  // Delivered batches no longer count as a group, so "d" starts a new one: 6000 + 2000 and 6000 +
  // 5000.
  const next = queue(6000, "d");
  assert.deepEqual([next.deliverAfterMs - start, next.maxDeadlineMs - start], [8000, 11_000]);
  // An hour back, the deadline lies more than 5 s ahead, which no deadline set by this clock
  // could, so the batch counts as due.
  clock.time = start - 3_600_000;
  assert.deepEqual(ledger.dueNotifications(), [next], "it is due once the clock was put back");
});

function call(
  toolCallKey: string,
  changes: Partial<OrchestrationOperationRequest> = {},
): OrchestrationOperationRequest {
  // There is no idempotency key by default, so such a call can be found again by its tool call key
  // alone.
  return {
    toolCallKey,
    arguments: { title: "Hello", options: { a: 1, b: 2 } },
    delegationId: "authority",
    issuerActorId: "owner",
    kind: "send",
    senderThreadId: "T",
    targetThreadId: null,
    clientMessageId: null,
    mode: "queue",
    ...changes,
  };
}

test("a tool call is accepted once, by whichever of its keys it comes again", () => {
  const { ledger } = openLedger();
  const first = ledger.accept(call("k1", { idempotencyKey: "once" }));
  // The same arguments with their properties in another order, at both levels, still count as
  // equal.
  const reordered = { options: { b: 2, a: 1 }, title: "Hello" };
  const refuse = () => assert.fail("a repeat is not validated anew");
  assert.deepEqual(ledger.accept(call("k1", { idempotencyKey: "once", arguments: reordered }), refuse), first);
  // A new tool call key with a known idempotency key leads to the first operation, and from then
  // on "k2" finds it too.
  assert.deepEqual(ledger.accept(call("k2", { idempotencyKey: "once" }), refuse), first);
  assert.deepEqual(ledger.operation("k2"), first);
  // An idempotency key holds within its sender thread, so another sender may use the same one.
  const elsewhere = ledger.accept(call("k3", { idempotencyKey: "once", senderThreadId: "other" }));
  assert.notEqual(elsewhere.operationId, first.operationId);

  ledger.accept(call("plain"));
  // Each call reuses at least one known key but doesn't match what that key stands for, so it is
  // refused instead of being answered with the first operation.
  for (const [why, conflicting] of [
    ["other arguments", call("k1", { idempotencyKey: "once", arguments: {} })],
    ["another identity", call("k1", { idempotencyKey: "once", mode: "steer" })],
    ["keys of two operations", call("plain", { idempotencyKey: "once" })],
    ["a key that the first call lacked", call("plain", { idempotencyKey: "new" })],
  ] as const) {
    assert.throws(() => ledger.accept(conflicting), { status: 409, code: "orchestration_idempotency_conflict" }, why);
  }
});

test("a refused new call leaves nothing behind", () => {
  const { ledger } = openLedger();
  const refusal = new Error("No budget");
  const refuse = () => {
    throw refusal;
  };
  // The error of the validation reaches the caller as it is, and the operation can be found
  // neither by its key nor among the pending ones.
  assert.throws(() => ledger.accept(call("k"), refuse), refusal);
  assert.equal(ledger.operation("k"), null);
  assert.deepEqual(ledger.pendingOperations(), []);
});

test("an operation has one final result, null included", () => {
  const { ledger } = openLedger();
  ledger.accept(call("k", { targetThreadId: "target" }));
  // No target is given here, and the one from the accepted call stays.
  const finished = ledger.finish("k", null);
  assert.deepEqual([finished.state, finished.result, finished.targetThreadId], ["completed", null, "target"]);
  // The same result again answers the finished operation, and the differing state and target are
  // ignored. Another result is refused below.
  assert.deepEqual(ledger.finish("k", null, "failed", "other"), finished);
  assert.deepEqual(ledger.pendingOperations(), []);
  assert.throws(() => ledger.finish("k", {}), { message: "Orchestration receipt already finalized" });
  assert.throws(() => ledger.finish("none", {}), { message: "Orchestration operation missing" });
  // The operation is missing here too, so the message shows that the result is checked first.
  assert.throws(() => ledger.finish("none", undefined), { message: "Orchestration result must be JSON" });
});

test("an item of a turn leads to its call, a replayed one too, and never to another thread's", () => {
  const { ledger } = openLedger();
  const plain = ledger.accept(call("T:turn:1"));
  // A replayed call has a longer key that ends in the sender, the turn and the item, here
  // "T:turn:2".
  const replayed = ledger.accept(call("replay:T:9:T:turn:2"));
  ledger.accept(call("T:turn:3", { senderThreadId: "other" }));
  const items = ["1", "2", "3", "4"].map((itemId) => ({ turnId: "turn", itemId }));
  // Item 3 has a matching key but another sender, and item 4 has no call. Both leave null in their
  // place, so answers and items stay aligned.
  assert.deepEqual(ledger.callsForItems("T", items), [plain, replayed, null, null]);
  assert.deepEqual(ledger.callForItem("T", "turn", "2"), replayed);
});

test("a wait runs until it is settled or its time is over", () => {
  const { ledger, clock } = openLedger();
  const request = {
    waitTicketId: "w",
    callerThreadId: "T",
    callerTurnId: "turn",
    targetThreadIds: ["a", "b"],
    waitFor: "all_settled" as const,
    expiresAtMs: clock.time + 10,
  };
  const ticket = ledger.createWait(request);
  ledger.createWait({ ...request, waitTicketId: "settled" });
  ledger.settleWait("settled", "satisfied");
  assert.deepEqual(ledger.activeWaits(), [ticket]);
  // The time is over at `expiresAtMs` itself, not one millisecond later.
  clock.time += 10;
  assert.deepEqual(ledger.activeWaits(), []);
  // The ticket has expired by now, and settling it doesn't change that. Creating it again answers
  // the stored ticket with its state.
  ledger.settleWait("w", "satisfied");
  assert.equal(ledger.createWait(request).state, "expired");
  // The order of the targets counts: the same two threads the other way round make a different
  // request.
  assert.throws(() => ledger.createWait({ ...request, targetThreadIds: ["b", "a"] }), {
    message: "Wait ticket already registered",
  });
});
