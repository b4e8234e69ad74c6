/*
 * Checks which authority a turn or an input ends up under. The tests authorize inputs, report
 * turns as started or continued, and then ask the service who stands behind them. The order
 * matters: authorizing stores an authority for an input, and the reported start ties a turn to it.
 * The input behind a turn that the helper delegates is named after that turn, as in
 * "input-of-turn-1".
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { authorityOfTurn } from "../../ledger/authority-queries.ts";
import { insertAuthority, linkInput } from "../../ledger/authority-writes.ts";
import { openTestDelegation } from "../../testing/test-delegation.ts";

const required = { status: 403, code: "execution_delegation_required" };

test("whoever steers their own agent leaves it the tools that it has", () => {
  const world = openTestDelegation();
  const { fixture, ann } = world;
  const { service } = fixture;
  const started = world.delegate("thread", "turn");
  service.authorizeExecution(ann, "thread", "steering");
  // The new authority has no turn yet, so the answer is "required" and not "changed".
  assert.throws(() => service.executionSource("thread", { inputId: "steering", turnId: "turn" }), required);
  service.executionStarted("thread", "steering", "turn");

  const steered = service.delegation("thread", "turn");
  assert.notEqual(steered.id, started.id);
  assert.equal(steered.id, service.inputDelegation("thread", "steering"));
  assert.deepEqual(service.executionSource("thread", { turnId: "turn" }), { turnId: "turn", delegation: steered });
  // The earlier authority can still be used by its id, which is matched against the thread and not
  // against the turn's latest authority.
  assert.equal(service.delegation("thread", "turn", started.id).id, started.id);
});

test("turns without an authority of their own run under the thread's, as long as that holds", () => {
  const world = openTestDelegation();
  const { service, actors } = world.fixture;
  const { id } = world.delegate("thread", "turn-1");
  // No authority was stored for this input, so its turn takes the one that the thread has.
  service.executionStarted("thread", "by-the-engine", "turn-2");
  assert.equal(service.delegation("thread", "turn-2").id, id);
  assert.equal(service.inputDelegation("thread", "unheard-of"), id);
  actors.setEnabled(world.ann.actorId, false, "test");
  service.executionStarted("thread", "by-the-engine", "turn-3");
  // The two codes differ because of when each turn started. Turn-3 came after Ann was disabled and
  // got no authority at all; turn-2 was tied to one before that, which is found and then fails
  // validation.
  assert.throws(() => service.delegation("thread", "turn-3"), required);
  assert.throws(() => service.delegation("thread", "turn-2"), { status: 403, code: "execution_delegation_revoked" });
});

test("what continues a turn goes on in the same name, in nobody's words", () => {
  const world = openTestDelegation();
  const { service } = world.fixture;
  const { id } = world.delegate("thread", "turn-1");
  service.executionContinuing("thread", "turn-1", "more");
  service.executionContinued("thread", "turn-1", "turn-2");
  assert.equal(service.inputDelegation("thread", "more"), id);
  assert.equal(service.executionSource("thread", { inputId: "more", turnId: "turn-2" }).delegation.id, id);
  const origin = service.inputOrigin("thread", "more")!;
  // The author is null because nobody wrote this input, while the delegator stays Ann, whose
  // rights it uses.
  assert.deepEqual(
    [origin.kind, origin.authorActorId, origin.delegatorActorId, origin.senderTurnId],
    ["system", null, world.ann.actorId, "turn-1"],
  );
  // The new turn keeps the origin of the input that began the chain, not the system origin of
  // "more".
  assert.deepEqual(service.turnOrigin("thread", "turn-2"), service.inputOrigin("thread", "input-of-turn-1"));

  // An unknown turn can't be continued, even though the thread itself has an authority: the input
  // gets no origin.
  service.executionContinuing("thread", "no-turn", "stray");
  assert.equal(service.inputOrigin("thread", "stray"), null);
});

test("an input's authority has no say in the turns of another", () => {
  const world = openTestDelegation();
  const { service } = world.fixture;
  world.delegate("thread", "turn-1");
  world.delegate("thread", "turn-2");
  // The first input's authority is already tied to turn-1, so asking for turn-2 gives "changed".
  // Had it not run a turn yet, the answer would be "required".
  const source = () => service.executionSource("thread", { inputId: "input-of-turn-1", turnId: "turn-2" });
  assert.throws(source, { status: 403, code: "execution_delegation_changed" });
  assert.throws(() => service.delegation("elsewhere", "turn-1", service.delegation("thread", "turn-1").id), required);
});

test("turns whose id the engine doesn't tell run under the authority of the latest", () => {
  const world = openTestDelegation();
  const { service } = world.fixture;
  world.delegate("thread", "unknown");
  service.authorizeExecution(world.ann, "thread", "second");
  service.executionStarted("thread", "second", "unknown");
  // Both turns go by the name "unknown" in the same thread, and the later start wins.
  assert.equal(service.delegation("thread", "unknown").id, service.inputDelegation("thread", "second"));
  service.authorizeExecution(world.ann, "thread", "third");
  // Even without a turn id, the start makes the third authority the thread's own, and the
  // unheard-of input "next" falls back to that.
  service.executionStarted("thread", "third");
  assert.equal(service.inputDelegation("thread", "next"), service.inputDelegation("thread", "third"));
});

test("an automation's authority runs turns in several threads, whatever the engine calls them", () => {
  const { fixture, ann } = openTestDelegation();
  const { service, database, clock } = fixture;
  for (const run of ["run-1", "run-2"]) {
    // The authority is stored for "source" although its turn runs in another thread. The link made
    // below is what leads from the target's input to it.
    const made = { threadId: "source", inputId: `automation-${run}`, context: ann };
    const authorityId = insertAuthority(database, { ...made, expiresAt: ann.expiresAt, createdAt: clock.time });
    linkInput(database, `target-of-${run}`, "input", authorityId);
    service.executionStarted(`target-of-${run}`, "input", "unknown");
    // Both runs name their turn "unknown", so the thread has to tell them apart.
    assert.equal(authorityOfTurn(database, `target-of-${run}`, "unknown")?.id, authorityId);
  }
});
