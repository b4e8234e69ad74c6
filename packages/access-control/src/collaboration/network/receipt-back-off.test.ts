/*
 * Drives the back-off with a clock set by hand, so that waits are exact and no test sleeps.
 * Failures go in through failed, and the effect is read from its result, status and canAttempt.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ReceiptReconciliation } from "./receipt-back-off.ts";

const UNAVAILABLE = { status: 503 };

// Waits are in seconds. For a host that is away they double, the sixth would be 32 and is cut to
// 30, and from the eighth failure on they are 300. The other kinds wait 30 times the count and
// reach 300 at the third.
for (const [why, error, reason, waits] of [
  ["is away", UNAVAILABLE, "unavailable", [1, 2, 4, 8, 16, 30, 30, 300, 300]],
  ["refuses the service", { status: 403 }, "authority", [30, 60, 300, 300]],
  ["refuses its credential", { code: 401 }, "authority", [30, 60, 300]],
  ["doesn't understand the call", { code: -32601 }, "protocol", [30, 60, 300]],
  ["fails with no error at all", null, "unavailable", [1, 2]],
] as const) {
  test(`a host that ${why} is asked ever more rarely`, () => {
    let now = 1_000_000;
    const reconciliation = new ReceiptReconciliation(() => now);
    for (const [index, seconds] of waits.entries()) {
      const status = reconciliation.failed("r1", error);
      assert.deepEqual(status, {
        state: seconds === 300 ? "recovery_required" : "waiting",
        reason,
        failures: index + 1,
        lastAttemptAt: now,
        nextAttemptAt: now + seconds * 1000,
      });
      // One millisecond early is still too soon, while the exact time of the next attempt is
      // enough.
      now = status.nextAttemptAt! - 1;
      assert.equal(reconciliation.canAttempt("r1"), false);
      now += 1;
      assert.equal(reconciliation.canAttempt("r1"), true);
    }
  });
}

test("another kind of failure counts from one again, and a success forgets them all", () => {
  const reconciliation = new ReceiptReconciliation(() => 0);
  reconciliation.failed("r1", { status: 403 });
  reconciliation.failed("r1", { status: 403 });
  // The two refusals before this don't count towards it, since the reason has changed.
  assert.equal(reconciliation.failed("r1", UNAVAILABLE).failures, 1);
  reconciliation.succeeded("r1");
  assert.deepEqual(reconciliation.status("r1"), { state: "ready" });
  assert.equal(reconciliation.canAttempt("r1"), true);
});

test("a failure noted before the clock was put back keeps nobody waiting", () => {
  let now = 3_600_000;
  const reconciliation = new ReceiptReconciliation(() => now);
  reconciliation.failed("r1", UNAVAILABLE);
  // The next attempt was due at 3,601,000, but the failure now lies in the future and is
  // disregarded.
  now = 0;
  assert.equal(reconciliation.canAttempt("r1"), true);
});

test("of more requests than it can hold, those that failed last are remembered", () => {
  const reconciliation = new ReceiptReconciliation(() => 0);
  for (let request = 0; request < 4096; request += 1) reconciliation.failed(`r${request}`, UNAVAILABLE);
  // Failing again moves r0 behind the others, so the entry for "new" pushes out r1, which is now
  // the oldest.
  reconciliation.failed("r0", UNAVAILABLE);
  reconciliation.failed("new", UNAVAILABLE);
  const states = ["r0", "r1", "r2", "new"].map((id) => reconciliation.status(id).state);
  assert.deepEqual(states, ["waiting", "ready", "waiting", "waiting"]);
});
