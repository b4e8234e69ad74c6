/*
 * Steps a clock by hand to measure how long the pacing holds a request back, when a change
 * shortens the wait again, and which states are never held back.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { DeliveryPacing } from "./delivery-pacing.ts";

for (const [state, waits] of [
  ["queued", [500, 1000, 2000, 4000, 5000, 5000]],
  ["submitted", [500, 1000, 2000, 4000, 5000]],
  ["unknown", [500, 1000, 2000, 4000, 8000, 16_000, 30_000, 30_000]],
] as const) {
  test(`a request that stays ${state} is looked at ever more rarely, until something changes`, () => {
    let now = 0;
    const pacing = new DeliveryPacing(() => now);
    const progress = { state, reason: null, queue_id: "q1", turn_id: null };
    const waited = (change = {}) => {
      const start = now;
      pacing.pace("r1", { ...progress, ...change });
      // Every expected wait is a multiple of 250, so these steps meet the due time exactly.
      while (!pacing.isDue({ id: "r1", state })) now += 250;
      return now - start;
    };
    // The wait doubles after every four equal passes: 500 ms for the first four, 1000 for the next
    // four. For `queued` the fifth group would get 8000 and is cut to 5000.
    for (const wait of waits) assert.deepEqual([waited(), waited(), waited(), waited()], Array(4).fill(wait));
    assert.equal(waited({ turn_id: "t1" }), 500);
  });
}

test("a request is due again when the clock was put back", () => {
  let now = 3_600_000;
  const pacing = new DeliveryPacing(() => now);
  pacing.pace("r1", { state: "queued", reason: null, queue_id: "q1", turn_id: null });
  now = 0;
  assert.equal(pacing.isDue({ id: "r1", state: "queued" }), true);
});

test("a request that waits for its hand-off is always due", () => {
  const pacing = new DeliveryPacing(() => 0);
  pacing.pace("r1", { state: "unknown", reason: null, queue_id: null, turn_id: null });
  assert.equal(pacing.isDue({ id: "r1", state: "accepted" }), true);
  // Noting a state without a longest wait drops the entry, so even `unknown` is due at once
  // afterwards.
  pacing.pace("r1", { state: "accepted", reason: null, queue_id: null, turn_id: null });
  assert.equal(pacing.isDue({ id: "r1", state: "unknown" }), true);
});
