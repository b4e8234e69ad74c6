/*
 * Tests the commit fence across two real threads: a worker blocks in pass, while this thread
 * serves the requests or answers them by hand. The tests reach into the shared slots to see that
 * the fence is idle again, or to hit a moment that timing alone wouldn't reliably give. A denial
 * arrives as a rejected call and is turned into false, so each case comes down to whether the
 * write may pass.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setTimeout as after } from "node:timers/promises";
import { WorkerOwner } from "@quillmoor/worker-owner/client";
import { answerPending, type CommitFenceCheck, CommitFenceDenied, serveCommitFence } from "./commit-fence.ts";

/** So long that a test would fail before it: whatever is denied was denied by an answer. */
const PATIENT = 60_000;

/** A fence with its writer in a thread of its own. */
async function openFence(context: TestContext) {
  // 16 bytes hold the four 32-bit slots, and their initial zeros mean an idle fence.
  const buffer = new SharedArrayBuffer(16);
  const { owner } = await WorkerOwner.open<{ pass(token: number, timeoutMs: number): void }>(
    new URL("./commit-fence.fixture.ts", import.meta.url),
    { name: "Writer", workerData: buffer, errors: [CommitFenceDenied] },
  );
  context.after(() => owner.close());
  const passes = (token: number, timeoutMs = PATIENT) =>
    owner.call.pass(token, timeoutMs).then(
      () => true,
      (error: unknown) => {
        // Only a denial counts as false. Any other error fails the test instead of passing for
        // one.
        assert.ok(error instanceof CommitFenceDenied);
        return false;
      },
    );
  return { buffer, passes, slots: new Int32Array(buffer) };
}

test("only an approval that is exactly true lets a write pass", async (context) => {
  const { buffer, passes, slots } = await openFence(context);
  const fail = () => {
    throw new Error("The check failed");
  };
  const checks: [CommitFenceCheck | (() => unknown), boolean][] = [
    [() => true, true],
    [() => after(10, true), true],
    [() => false, false],
    [() => 1, false],
    [() => after(1, "true"), false],
    [fail, false],
    [() => after(1).then(fail), false],
  ];
  // The token is the index of the check to run, so one serving loop covers all cases. The cast
  // lets answers through that the type forbids, such as 1.
  const stop = serveCommitFence(buffer, (token) => checks[token]![0](token) as boolean);
  context.after(stop);
  for (const [token, [, expected]] of checks.entries()) assert.equal(await passes(token), expected, `check ${token}`);
  // The writer resets the state after a denial as well as after an approval.
  assert.equal(slots[0], 0);
});

test("a token is a signed 32-bit number, and every other one is denied", async (context) => {
  const { buffer, passes } = await openFence(context);
  context.after(serveCommitFence(buffer, () => true));
  // In its slot 2 ** 31 wraps to -2147483648. The check approves that number, but the writer
  // compares it with the 2147483648 it was given and denies.
  assert.deepEqual([await passes(2 ** 31 - 1), await passes(-1), await passes(2 ** 31)], [true, true, false]);
});

test("without an answer in time a write is denied, and a late answer is for no other write", async (context) => {
  const { buffer, passes, slots } = await openFence(context);
  assert.equal(await passes(1, 20), false, "nobody serves");
  assert.equal(slots[0], 0);

  const late = Promise.withResolvers<boolean>();
  // After the writer has given up on token 1, the loop still hangs on this promise and can't take
  // up the next request.
  context.after(serveCommitFence(buffer, (token) => (token === 1 ? late.promise : true)));
  assert.equal(await passes(1, 20), false);
  const next = passes(2);
  // Goes on only when the slot holds the new token. The late false for token 1 then finds token 2
  // there and is dropped, and the loop moves on to approve token 2.
  while (Atomics.load(slots, 1) !== 2) await after(1);
  late.resolve(false);
  assert.equal(await next, true);
});

test("a write that waits is denied at once when the serving side stops", async (context) => {
  const { buffer, passes } = await openFence(context);
  const asked = Promise.withResolvers<void>();
  const stop = serveCommitFence(buffer, () => {
    asked.resolve();
    // This verdict never settles, so the denial can only come from stop, well before the writer's
    // minute is up.
    return new Promise(() => {});
  });
  const passed = passes(1);
  await asked.promise;
  stop();
  assert.equal(await passed, false);
});

test("a notification that comes too late for one write doesn't deny the next", async (context) => {
  const { buffer, passes, slots } = await openFence(context);
  const passed = passes(1);
  // notify returns how many waiters it woke. Anything but 0 means that the writer was asleep and
  // has been woken without an answer, after which it has to go back to waiting.
  while (Atomics.notify(slots, 0) === 0) await after(1);
  answerPending(buffer, () => true);
  assert.equal(await passed, true);
});

test("a blocked thread answers the write that it waits for", async (context) => {
  const { buffer, passes, slots } = await openFence(context);
  const asked: number[] = [];
  const check = (token: number) => {
    asked.push(token);
    return token === 1;
  };
  context.after(serveCommitFence(buffer, check));
  // With the state idle this returns without calling the check.
  answerPending(buffer, check);
  assert.deepEqual(asked, [], "nobody waits");
  for (const token of [1, 2]) {
    const passed = passes(token);
    // As long as this thread doesn't return to its event loop, the serving loop stands still.
    while (asked.length < token) answerPending(buffer, check);
    assert.equal(await passed, token === 1);
  }
  // Each token was judged once, although the serving loop and the direct calls share the check.
  assert.deepEqual([asked, slots[0]], [[1, 2], 0]);
});
