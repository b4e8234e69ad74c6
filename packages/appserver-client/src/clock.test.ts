/*
 * Checks that only forward steps count.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createElapsedNow } from "./clock.ts";

test("elapsed time grows with its source and stands still while the source steps back", () => {
  // Creation reads 1000; the steps after it are +10, -490, +20 and 0.
  const readings = [1000, 1010, 500, 520, 520];
  const now = createElapsedNow(() => readings.shift()!);
  assert.deepEqual([now(), now(), now(), now()], [10, 10, 30, 30]);
});
