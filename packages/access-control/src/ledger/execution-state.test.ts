/*
 * Checks the guarded update of an execution request against a second statement of the same rule in
 * plain TypeScript. `rows()` and `changes()` yield each combination of a few telling values, and
 * for each pair the SQL result has to equal what `expected()` computes from the same row and
 * change. The two tables at the end cover the pure receipt functions, which need no database:
 * whether a receipt conflicts with a request, and whether it confirms a turn.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import {
  deliveredState,
  type ExecutionStateChange,
  receiptConflicts,
  updateExecutionRequest,
} from "./execution-state.ts";
import type { ExecutionState } from "./ledger-rows.ts";

/**
 * `satisfies` rejects a misspelt state but doesn't notice a left-out one, so a new state has to be
 * added here to be covered.
 */
const STATES = [
  "accepted",
  "transferring",
  "queued",
  "unknown",
  "submitted",
  "injected",
  "rejected",
  "cancelled",
] as const satisfies ExecutionState[];

/** What may follow on a settled request; an open one may become anything. "injected" twice is a matter of turns. */
const AFTER_SETTLING: Partial<Record<ExecutionState, readonly ExecutionState[]>> = {
  submitted: ["submitted", "injected"],
  injected: ["injected"],
  rejected: ["injected"],
  cancelled: ["injected"],
};

interface Row {
  readonly state: ExecutionState;
  readonly reason: string | null;
  readonly queue_id: string | null;
  readonly turn_id: string | null;
  readonly updated_at: number;
}

/** The rule, told step by step. */
function expected(row: Row, change: Omit<ExecutionStateChange, "id">): Row {
  // Undefined for the four open states, which skips the next check.
  const after = AFTER_SETTLING[row.state];
  if (after && !after.includes(change.state)) return row;
  if (row.queue_id !== null && change.queueId !== null && row.queue_id !== change.queueId) return row;
  // A recorded "unknown" gives way to a named turn only while the row isn't injected:
  // submitted/"unknown" takes injected/"t1", but injected/"unknown" refuses it. The same turn, or
  // null on either side, passes.
  if (change.state === "injected" && change.turnId !== null && row.turn_id !== null && row.turn_id !== change.turnId) {
    if (row.state === "injected" || row.turn_id !== "unknown") return row;
  }
  // A null reason overwrites the stored one, while a null queue id or turn keeps it.
  const next = {
    state: change.state,
    reason: change.reason,
    queue_id: change.queueId ?? row.queue_id,
    turn_id: change.turnId ?? row.turn_id,
  };
  const { updated_at, ...current } = row;
  // The comparison depends on member order, so `next` lists its members as `rows()` yields them.
  // `updated_at` is left out because a new time alone is no change.
  return JSON.stringify(next) === JSON.stringify(current) ? row : { ...next, updated_at: change.now };
}

test("every write over every stored row does what the rule says, and a refused one changes nothing", () => {
  const { database } = openTestServerDatabase();
  database.exec(`
    INSERT INTO actor_execution_requests (id, requester_id, requester_generation, target_id, target_generation,
      binding_epoch, thread_id, mode, state, created_at, updated_at)
    VALUES ('r', 'a', 1, 'b', 1, 1, 't', 'queue', 'accepted', 1, 1)`);
  const store = database.prepare(
    "UPDATE actor_execution_requests SET state = ?, reason = ?, queue_id = ?, turn_id = ?, updated_at = 1",
  );
  const read = database.prepare<Row>(
    "SELECT state, reason, queue_id, turn_id, updated_at FROM actor_execution_requests",
  );

  // One transaction spans all 96 × 288 = 27,648 pairs; otherwise each write would be a transaction
  // of its own.
  database.transaction(() => {
    for (const row of rows()) {
      for (const change of changes()) {
        // Puts the single row back to its starting values, `updated_at` 1 included, so that no
        // pair sees the result of the one before.
        store.run(row.state, row.reason, row.queue_id, row.turn_id);
        updateExecutionRequest(database, change);
        // Strict `deepEqual` compares prototypes too, so the spread turns the fetched row into a
        // plain object first. The message names the failing pair.
        assert.deepEqual({ ...read.get()! }, expected(row, change), JSON.stringify({ row, change }));
      }
    }
  });
});

function* rows(): Generator<Row> {
  for (const state of STATES)
    for (const reason of [null, "stored"])
      for (const queue_id of [null, "q1"])
        for (const turn_id of [null, "unknown", "t1"]) yield { state, reason, queue_id, turn_id, updated_at: 1 };
}

/**
 * "q2", "t2" and "new" are never stored, so they supply the conflicts and the changed reason.
 * `now` is 2 against the stored 1, which makes an applied write visible in `updated_at`.
 */
function* changes(): Generator<ExecutionStateChange> {
  for (const state of STATES)
    for (const reason of [null, "stored", "new"])
      for (const queueId of [null, "q1", "q2"])
        for (const turnId of [null, "unknown", "t1", "t2"]) yield { id: "r", state, reason, queueId, turnId, now: 2 };
}

const request = { mode: "queue", expected_turn_id: null, queue_id: "q1", turn_id: null } as const;
const receipt = { id: "q1", state: "delivered" } as const;

// Only two named turns can disagree: "t1" against "t2" conflicts, "t1" against "unknown" doesn't.
for (const [why, conflicts, row, targetTurnId] of [
  ["names the recorded queue id and turn", false, { ...request, turn_id: "t1" }, "t1"],
  ["names another queue id", true, { ...request, queue_id: "q2" }, "t1"],
  ["names another turn", true, { ...request, turn_id: "t1" }, "t2"],
  ["does not know the turn", false, { ...request, turn_id: "t1" }, "unknown"],
  ["is the first to name a turn", false, { ...request, queue_id: null, turn_id: "unknown" }, "t1"],
] as const) {
  test(`a receipt that ${why} ${conflicts ? "conflicts" : "fits"}`, () => {
    assert.equal(receiptConflicts(row, { ...receipt, targetTurnId }), conflicts);
  });
}

// In steer mode the turn must also equal `expected_turn_id`, so "t2" for an expected "t1" stays
// "submitted".
for (const [why, state, row, turn] of [
  ["into a named turn", "injected", request, { targetTurnId: "t1" }],
  ["without a turn", "submitted", request, {}],
  ["into a turn that the host can't name", "submitted", request, { targetTurnId: "unknown" }],
  ["into another turn than recorded", "submitted", { ...request, turn_id: "t1" }, { targetTurnId: "t2" }],
  ["into the turn to steer", "injected", { ...request, mode: "steer", expected_turn_id: "t1" }, { targetTurnId: "t1" }],
  [
    "past the turn to steer",
    "submitted",
    { ...request, mode: "steer", expected_turn_id: "t1" },
    { targetTurnId: "t2" },
  ],
] as const) {
  test(`a request delivered ${why} is ${state}`, () => {
    assert.equal(deliveredState(row, { ...receipt, ...turn }), state);
  });
}
