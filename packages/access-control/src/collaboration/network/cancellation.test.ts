/*
 * Cancels execution requests through the collaboration service and checks what is left in the
 * database and on the test engine host. A table pairs the stored state of a request with the
 * receipt the host holds for it, which together decide whether the cancel goes through. The other
 * tests vary the caller: who has a right to cancel, and what happens when admission is lost while
 * the host is answering. They share `openOffice`, whose `ask` puts a request directly into the
 * wanted state instead of driving a delivery to it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ExecutionReceipt } from "../../ledger/execution-port.ts";
import { updateExecutionRequest } from "../../ledger/execution-state.ts";
import type { ExecutionState } from "../../ledger/ledger-rows.ts";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";

/**
 * Never throws, so the caller counts as admitted at each check that `cancel` makes.
 */
const admitted = () => {};

// A null receipt means that the host holds nothing, and a null code that the cancel succeeds. The
// state alone doesn't decide: `queued` can be cancelled with a `queued` receipt but not with a
// `dispatching` one.
for (const [what, state, receipt, code] of [
  ["nobody has handed it over", "accepted", null, null],
  ["the engine host still holds it", "queued", "queued", null],
  ["the engine host has begun with it", "queued", "dispatching", "execution_already_claimed"],
  ["nobody knows whether it was handed over", "transferring", null, "execution_outcome_unknown"],
  ["it is settled", "injected", "delivered", "execution_already_settled"],
] as const) {
  test(`a request is ${code ? "not " : ""}cancelled when ${what}`, async () => {
    const { service, ann, state: stateOf, ask, database } = await openOffice();
    const id = ask(state, receipt);
    const audits = () => database.prepare("SELECT * FROM actor_collaboration_audit WHERE resource_id = ?").all(id);
    if (code) {
      await assert.rejects(service.cancel(ann, id, admitted), { status: 409, code });
      // A refusal must keep the stored state and leave no audit row behind.
      assert.deepEqual([stateOf(id), audits().length], [state, 0]);
      return;
    }
    assert.equal(service.canCancel(ann, id), true);
    await service.cancel(ann, id, admitted);
    assert.equal(stateOf(id), "cancelled");
    const [audit] = audits();
    assert.deepEqual([audit!.action, audit!.actor_id, audit!.detail], ["execution.cancel", ann.actorId, "{}"]);
    assert.equal(service.canCancel(ann, id), false);
    // Cancelling isn't idempotent: `cancelled` is itself a settled state, so a repeated call is a
    // conflict.
    await assert.rejects(service.cancel(ann, id, admitted), { status: 409, code: "execution_already_settled" });
  });
}

test("a request is cancelled by whom it concerns, and its target needs a right for it", async () => {
  const office = await openOffice();
  const { service, helper, ask } = office;
  const id = ask("accepted", null);
  const stranger = office.human("Stranger");
  assert.equal(service.canCancel(stranger, id), false);
  // The stranger gets the same answer as for a request that doesn't exist, whereas the helper, as
  // target, can see it and is told that a right is lacking.
  await assert.rejects(service.cancel(stranger, id, admitted), { status: 404, code: "missing" });
  await assert.rejects(service.cancel(helper, id, admitted), { status: 403, code: "actor_action_denied" });
  office.grant(helper, helper.actorId, "execution.cancel");
  await service.cancel(helper, id, admitted);
});

test("a caller who is turned away while the engine host answers changes nothing", async () => {
  const { service, host, ann, ask, state } = await openOffice();
  const id = ask("queued", "queued");
  let isAdmitted = true;
  // Admission is lost between the two checks in `cancel`: the one before the receipt still passes,
  // the one after it throws.
  host.during("receipt", () => {
    isAdmitted = false;
  });
  const assertAdmission = () => {
    if (!isAdmitted) throw new Error("signed out");
  };
  await assert.rejects(service.cancel(ann, id, assertAdmission), { message: "signed out" });
  assert.equal(state(id), "queued");
  // The throw comes before the withdrawal, so the host's entry stays queued as well.
  assert.equal(host.inputs.get(id)!.receipt.state, "queued");
});

async function openOffice() {
  const office = openTestCollaboration();
  const { service, database, host } = office;
  const ann = office.human("Ann");
  const helper = await office.boundBot("Helper");
  office.grant(ann, helper.actorId, "message.send", "execution.queue");
  return Object.assign(office, {
    ann,
    helper,
    grant: office.grant.bind(office),
    /** A request that got as far as it says, with what the engine host holds of it. */
    ask(state: ExecutionState, receipt: ExecutionReceipt["state"] | null): string {
      const execution = { mode: "queue" };
      const body = { targetActorId: helper.actorId, content: "Hello", idempotencyKey: "k1", execution };
      const id = service.send(ann, body).requestId!;
      // Overwrites whatever state the send left, which also reaches states such as `transferring`
      // that are hard to stop at otherwise.
      updateExecutionRequest(database, { id, state, reason: null, queueId: null, turnId: null, now: 1 });
      const binding = { ...service.binding(helper.actorId)!, mode: "queue" } as const;
      // Stored under the request id, because that is what `cancel` asks the host for; the
      // receipt's own id is a different one.
      if (receipt) host.inputs.set(id, { binding, text: "Hello", receipt: { id: "queue-1", state: receipt } });
      return id;
    },
    state: (id: string) => service.getRequest(ann, id).state,
  });
}
