/*
 * Checks when an execution gets a git grant, when it gets null and when the call throws. The
 * methods run over a test vault with a stub in place of whoever admits executions, so a case
 * steers the outcome through what that stub returns. A null admission gives null, whereas one that
 * doesn't fit the locator, changes between reads or can't be asked for ends in the same 503 error.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestVault } from "../testing/test-vault.ts";
import { type ExecutionAdmission, executionGitMethods } from "./execution-git.ts";

const scope = {
  account: "actor:human://local/ann",
  hostId: "local-codex",
  threadId: "thread-1",
  inputId: "input-1",
  executionId: "execution-1",
  leaseGeneration: 1,
  actorGeneration: 1,
  membershipRevision: 0,
} as const;
const admission: ExecutionAdmission = { scope, native: { turnId: "turn-1" } };
const byInput = { hostId: "local-codex", threadId: "thread-1", inputId: "input-1" };
const byTurn = { hostId: "local-codex", threadId: "thread-1", turnId: "turn-1" };
const UNAVAILABLE = { name: "SandboxConfigurationError", code: "execution_unavailable", status: 503 };

/**
 * One callback answers both for running executions and for waiting inputs, so a case can call
 * either method against the same admission.
 */
const methodsFor = (admit: () => ExecutionAdmission | null) =>
  executionGitMethods(openTestVault().vault, { resolve: admit, reserve: admit });

test("an admitted execution gets its grant, by its input or by its turn", () => {
  const { executionGitGrant, executionGitReservation } = methodsFor(() => admission);
  for (const grant of [executionGitGrant(byInput), executionGitGrant(byTurn), executionGitReservation(byInput)]) {
    assert.deepEqual([grant?.scope, grant?.native], [scope, admission.native]);
    assert.match(grant!.authority, /^[0-9a-f]{64}$/);
    assert.match(grant!.capability, /^v3\./);
  }
});

test("an execution that isn't admitted gets none", () => {
  const { executionGitGrant, executionGitReservation } = methodsFor(() => null);
  assert.deepEqual([executionGitGrant(byTurn), executionGitReservation(byInput)], [null, null]);
});

// One field is off per case: thread and input must equal the locator's, and the account, which
// these locators don't carry, must be an actor's.
for (const [why, admitted] of [
  ["another thread", { ...admission, scope: { ...scope, threadId: "thread-2" } }],
  ["another input", { ...admission, scope: { ...scope, inputId: "input-2" } }],
  ["a principal's account", { ...admission, scope: { ...scope, account: "principal-1" } }],
] as const) {
  test(`a grant is refused when the admission names ${why}`, () => {
    assert.throws(() => methodsFor(() => admitted).executionGitGrant(byInput), UNAVAILABLE);
  });
}

test("a grant is refused when the admission changes between two reads", () => {
  // The admission is read twice per grant and compared as JSON. Here the first read says lease 1
  // and the second lease 2, so no capability is sealed.
  let leaseGeneration = 0;
  const { executionGitGrant } = methodsFor(() => {
    leaseGeneration += 1;
    return { ...admission, scope: { ...scope, leaseGeneration } };
  });
  assert.throws(() => executionGitGrant(byInput), UNAVAILABLE);
});

test("only inputs of this machine's own engine are reserved", () => {
  const { executionGitReservation } = methodsFor(() => admission);
  // The turn locator fails for want of an inputId, which a reservation needs, and the second for a
  // host other than local-codex.
  for (const locator of [byTurn, { ...byInput, hostId: "quillmoor-server" }, null]) {
    assert.throws(() => executionGitReservation(locator), UNAVAILABLE);
  }
});

test("where nobody admits executions, every one is refused", () => {
  const { executionGitGrant, executionGitReservation } = executionGitMethods(openTestVault().vault, undefined);
  for (const locator of [byInput, null]) {
    assert.throws(() => executionGitGrant(locator), UNAVAILABLE);
    assert.throws(() => executionGitReservation(locator), UNAVAILABLE);
  }
});
