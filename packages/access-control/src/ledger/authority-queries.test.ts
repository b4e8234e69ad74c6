/*
 * Checks the order in which the authority queries prefer one source over another. A single set of
 * rows gives the second input and the turn two candidates each, so a lookup that took the wrong
 * one would return the other id. Deleting the turn's binding at the end then shows the fallback.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import {
  authorityOfExecution,
  authorityOfInput,
  authorityOfThread,
  authorityOfTurn,
  authorityRunsTurn,
  delegationRoot,
} from "./authority-queries.ts";

test("inputs, turns and threads find the authority that they run under", () => {
  const { database } = openTestServerDatabase();
  // "steered" joined the turn that "started" had begun; "linked" continues "started".
  database.exec(`
    INSERT INTO conversation_authorities (id, thread_id, turn_id, input_id, actor_id, generation, expires_at, created_at)
    VALUES ('started', 't', 'turn', 'first', 'ann', 1, 2, 1), ('steered', 't', NULL, 'second', 'ben', 1, 2, 1);
    INSERT INTO quillmoor_input_authorities (thread_id, input_id, authority_id)
    VALUES ('t', 'linked', 'started'), ('t', 'second', 'started');
    INSERT INTO conversation_turn_authorities (thread_id, turn_id, authority_id) VALUES ('t', 'turn', 'steered');
    INSERT INTO quillmoor_thread_authorities (thread_id, authority_id) VALUES ('t', 'steered');
    INSERT INTO quillmoor_delegation_roots (authority_id, root_authority_id) VALUES ('steered', 'started')`);

  // This input has an authority of its own and a link to "started"; its own wins.
  assert.equal(authorityOfInput(database, "t", "second")?.id, "steered");
  assert.equal(authorityOfInput(database, "t", "linked")?.id, "started");
  assert.equal(authorityOfInput(database, "other", "first"), null);
  const steered = authorityOfTurn(database, "t", "turn")!;
  assert.equal(steered.id, "steered");
  // The row of "steered" names no turn, so the yes can come only from the binding.
  assert.equal(authorityRunsTurn(database, steered, "t", "turn"), true);
  assert.equal(authorityRunsTurn(database, steered, "t", "next"), false);
  assert.equal(authorityOfThread(database, "t")?.id, "steered");
  // The input decides when both are named: the turn alone would give "steered".
  assert.equal(authorityOfExecution(database, "t", { inputId: "first", turnId: "turn" })?.id, "started");
  assert.equal(authorityOfExecution(database, "t", {}), null);
  // "started" has no stored root and therefore counts as its own.
  assert.deepEqual([delegationRoot(database, "steered"), delegationRoot(database, "started")], ["started", "started"]);

  // With the binding gone, the turn is found through the `turn_id` that "started" itself carries.
  database.exec("DELETE FROM conversation_turn_authorities");
  assert.equal(authorityOfTurn(database, "t", "turn")?.id, "started");
});
