/*
 * Puts the asynchronous and the synchronous closer through the same case: two of four steps throw,
 * the steps around them must still run, and the first error must win. The synchronous one is
 * wrapped in an async function, which turns its throw into the rejection that `assert.rejects`
 * needs.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { closeAll, closeAllSync } from "./close-all.ts";

for (const [name, close] of [
  ["closeAll", closeAll],
  ["closeAllSync", async (steps: Iterable<() => void>) => closeAllSync(steps)],
] as const) {
  test(`${name} goes on after a step that failed, and raises the first failure at the end`, async () => {
    const closed: string[] = [];
    const fail = (message: string) => () => {
      throw new Error(message);
    };
    const steps = [() => closed.push("store"), fail("first"), fail("second"), () => closed.push("lock")];
    await assert.rejects(close(steps), { message: "first" });
    assert.deepEqual(closed, ["store", "lock"]);
  });
}
