/*
 * Exercises the life of an execution through the gateway: beginning, repeating, closing, revoking,
 * delegating and steering. Each test opens its own gateway and moves time by changing the ledger's
 * clock. Refusals are matched by kind, which also pins the order of the checks where several could
 * apply.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { begin, HOUR_MS, openTestGateway } from "../testing/test-gateway.ts";

test("an execution can be repeated and reopened, but not changed", () => {
  const ledger = openTestGateway();
  const { gateway } = ledger;
  const execution = begin(ledger, "t", "e", { executor: "bot" });
  assert.equal(execution.state, "active");
  // No execution is named, so the turn is bound to the thread's head; finishing the turn closes
  // what it was bound to.
  gateway.startedExecution("t", "turn");
  gateway.finishedExecution("t", "turn");
  assert.equal(gateway.execution("t")?.state, "closed");
  assert.throws(() => begin(ledger, "t", "e"), { kind: "gateway_execution_changed", status: 409 });
  // The repeat reopens the row before it compares the executor, so only the rollback of the
  // transaction leaves it closed.
  assert.equal(gateway.execution("t")?.state, "closed", "a refused repeat reopens nothing");
  begin(ledger, "t", "e", { executor: "bot" });
  assert.deepEqual({ ...gateway.execution("t") }, { ...execution });
});

test("one execution governs a thread until it ends", () => {
  const ledger = openTestGateway();
  const { gateway, clock } = ledger;
  begin(ledger, "t", "e1");
  assert.throws(() => begin(ledger, "t", "e2"), { kind: "gateway_execution_busy", status: 409 });
  // A deadline equal to the present has already passed, so e1 no longer blocks the thread though
  // nobody ended it.
  clock.now += HOUR_MS;
  begin(ledger, "t", "e2");
  gateway.endExecution("t", "e2", true);
  // Closing after revoking must change nothing, or the repeat below could reopen e2.
  gateway.endExecution("t", "e2");
  assert.equal(gateway.execution("t")?.state, "revoked", "revoked for good");
  assert.throws(() => begin(ledger, "t", "e2"), { kind: "gateway_execution_expired" });
  begin(ledger, "t", "e3");
  // e1 is no longer the head, so it counts as a new start and meets the active e3.
  assert.throws(() => begin(ledger, "t", "e1"), { kind: "gateway_execution_busy" });
});

test("an execution lasts a day at most", () => {
  const ledger = openTestGateway();
  const { now } = ledger.clock;
  for (const expiresAt of [now, now + 24 * HOUR_MS + 1, now + 0.5, Number.NaN]) {
    assert.throws(() => begin(ledger, "t", "e", { expiresAt }), { kind: "gateway_execution_expired", status: 403 });
  }
  begin(ledger, "t", "e", { expiresAt: now + 24 * HOUR_MS });
});

test("what is delegated keeps the payer, the model and the deadline, and ends with what it came from", () => {
  const ledger = openTestGateway();
  const { gateway, clock } = ledger;
  begin(ledger, "t", "parent");
  // The parent is closed before anything is delegated, which shows that closing alone does not
  // forbid delegation.
  gateway.endExecution("t", "parent");
  for (const changes of [{ authorizer: "ben" }, { model: "n" }, { expiresAt: clock.now + HOUR_MS + 1 }]) {
    assert.throws(() => begin(ledger, "u", "child", { parent: "parent", ...changes }), {
      kind: "gateway_delegation_forbidden",
    });
  }
  begin(ledger, "u", "child", { parent: "parent" });
  // The child holds although its parent is closed; the parent asked for directly holds only when
  // closed ones are allowed.
  gateway.currentExecution("child");
  assert.throws(() => gateway.currentExecution("parent"), { kind: "gateway_execution_expired" });
  gateway.currentExecution("parent", true);
  // Revocation reaches the child through the walk up its parents; the child's own row is not
  // touched.
  gateway.endExecution("t", "parent", true);
  assert.throws(() => gateway.currentExecution("child"), { kind: "gateway_execution_expired" });
});

test("an execution has at most 63 above it", () => {
  const ledger = openTestGateway();
  begin(ledger, "t1", "e1");
  // Even e65 can begin, since its start walks only from e64, a chain of 64; walking from e65
  // itself makes 65 and fails.
  for (let depth = 2; depth <= 65; depth += 1) begin(ledger, `t${depth}`, `e${depth}`, { parent: `e${depth - 1}` });
  ledger.gateway.currentExecution("e64");
  assert.throws(() => ledger.gateway.currentExecution("e65"), { kind: "gateway_execution_invalid" });
});

test("a running thread is steered by its payer, or as the shared execution that the caller saw", () => {
  const ledger = openTestGateway();
  const { gateway } = ledger;
  assert.throws(() => gateway.steerExecution("t", "ann"), { kind: "gateway_execution_required" });
  assert.throws(() => gateway.steerSharedExecution("t", "e"), { kind: "gateway_execution_changed", status: 403 });
  begin(ledger, "t", "e");
  gateway.steerExecution("t", "ann");
  gateway.steerSharedExecution("t", "e");
  assert.throws(() => gateway.steerExecution("t", "ben"), { kind: "gateway_execution_owner_required" });
  assert.throws(() => gateway.steerSharedExecution("t", "other"), { kind: "gateway_execution_changed" });
  gateway.endExecution("t", "e");
  // The payer is right here, but the closed execution is refused before payers are compared.
  assert.throws(() => gateway.steerExecution("t", "ann"), { kind: "gateway_execution_expired" });
});

test("the newest execution of an authority is found", () => {
  const { gateway, clock } = openTestGateway();
  const input = { authorizer: "ann", executor: null, model: "m", authorityId: "a", expiresAt: clock.now + HOUR_MS };
  assert.equal(gateway.executionForAuthority("a"), null);
  gateway.beginExecution("t", { id: "e1", ...input });
  // The clock is not moved between the two starts, so the order of insertion has to decide which
  // is newest.
  gateway.beginExecution("u", { id: "e2", ...input });
  assert.equal(gateway.executionForAuthority("a"), "e2");
});
