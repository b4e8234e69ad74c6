/*
 * Walks receipts of conversation creations through their states and checks that steps out of turn
 * are refused without changing the row. A table of cases drives the main test: each case gives the
 * steps that lead to a state, the receipt expected there and the steps that must fail. The other
 * tests cover repeated claims, values that the table's constraints refuse, and a row damaged
 * behind the methods' back.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestServerDatabase } from "../testing/server-database.ts";
import { type ConversationCreationReceipt, conversationCreationMethods } from "./conversation-creations.ts";

const key = { actorId: "human://a/1", operationKey: "op" };
const claim = { ...key, serverId: "server", fingerprint: "digest" };
/**
 * The same error stands for a missing receipt and for one in the wrong state.
 */
const stuck = { message: "Conversation creation receipt did not advance" };

test("a repeated creation finds its receipt, another request under its key a conflict", () => {
  const { creations } = openReceipts();
  assert.deepEqual(creations.claimConversationCreation(claim), { kind: "fresh" });
  assert.deepEqual(creations.claimConversationCreation(claim), { kind: "existing", receipt: { state: "claimed" } });
  // The key is the same each time, and one differing field, digest or server, is enough for a
  // conflict.
  for (const other of [{ fingerprint: "another" }, { serverId: "another" }]) {
    assert.deepEqual(creations.claimConversationCreation({ ...claim, ...other }), { kind: "conflict" });
  }
  assert.deepEqual(creations.readConversationCreation(claim), { state: "claimed" });
  // A receipt of another server reads as null, just like one that doesn't exist.
  assert.equal(creations.readConversationCreation({ ...claim, serverId: "another" }), null);
  assert.equal(creations.readConversationCreation({ ...claim, operationKey: "another" }), null);
});

type Creations = ReturnType<typeof conversationCreationMethods>;
const allocate = (creations: Creations) => creations.recordConversationAllocation(key, "thread");
const submit = (creations: Creations) => creations.recordConversationFirstInput(key, "submitted");
const refuseFirst = (creations: Creations) => creations.recordConversationFirstInput(key, "first_rejected");
const reject = (creations: Creations) => creations.rejectConversationAllocation(key, 403, "forbidden");

// Steps that are allowed in a state aren't listed as refused: a claimed receipt may still be
// allocated or rejected, and a created one may take either result of the first input.
for (const [steps, receipt, refused] of [
  [[], { state: "claimed" }, [submit, refuseFirst]],
  [[allocate], { state: "created", threadId: "thread" }, [allocate, reject]],
  [[allocate, submit], { state: "submitted", threadId: "thread" }, [allocate, submit, refuseFirst, reject]],
  [[allocate, refuseFirst], { state: "first_rejected", threadId: "thread" }, [allocate, submit, refuseFirst, reject]],
  [[reject], { state: "rejected", status: 403, code: "forbidden" }, [allocate, submit, refuseFirst, reject]],
] satisfies [((creations: Creations) => void)[], ConversationCreationReceipt, ((creations: Creations) => void)[]][]) {
  test(`a receipt that is ${receipt.state} takes no step out of turn`, () => {
    const { creations } = openReceipts();
    // Nothing is claimed yet, so no step finds a row to update, not even those that are valid
    // later.
    for (const step of [...steps, ...refused]) assert.throws(() => step(creations), stuck);
    creations.claimConversationCreation(claim);
    for (const step of steps) step(creations);
    for (const step of refused) assert.throws(() => step(creations), stuck);
    // Read after the refused steps, which shows that none of them altered the receipt.
    assert.deepEqual(creations.readConversationCreation(claim), receipt);
  });
}

test("what the table refuses leaves the receipt as it was", () => {
  const { creations } = openReceipts();
  // The missing digest reaches the table as null, and its constraint refuses the row, so the
  // complete claim below can still be made.
  const { fingerprint: _, ...incomplete } = claim;
  assert.throws(() => creations.claimConversationCreation(incomplete as typeof claim), /NOT NULL constraint/);
  creations.claimConversationCreation(claim);
  allocate(creations);
  // The cast gets a wrong state past the type. The receipt is "created", so the update does find
  // its row, and it is the table that stops it.
  assert.throws(() => creations.recordConversationFirstInput(key, "rejected" as "submitted"), /CHECK constraint/);
  assert.deepEqual(creations.readConversationCreation(claim), { state: "created", threadId: "thread" });
});

test("a damaged receipt is refused", () => {
  const { creations, database } = openReceipts();
  creations.claimConversationCreation(claim);
  // With the checks off, the row says "created" but has no thread, a pair that the reader must not
  // pass on.
  database.exec("PRAGMA ignore_check_constraints = ON; UPDATE conversation_creation_receipts SET state = 'created'");
  assert.throws(() => creations.readConversationCreation(claim), {
    message: "Invalid conversation creation receipt",
  });
});

function openReceipts() {
  const { database } = openTestServerDatabase();
  return { database, creations: conversationCreationMethods(database) };
}
