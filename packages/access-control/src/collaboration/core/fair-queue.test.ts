/*
 * Drives the queue through 5000 pseudo-random steps beside a plain model of the rule. A step asks
 * for at most one operation or ends one; the model notes in `expected` what should begin, the
 * queue's callbacks fill `begun`, and the two must agree before the next step. A second, small
 * test covers an operation that throws at once.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as everythingElse } from "node:timers/promises";
import { randomNumbers } from "@quillmoor/encoding/testing/random-numbers";
import { FairQueue } from "./fair-queue.ts";

interface Operation {
  readonly actorId: string;
  readonly askedAt: number;
  readonly end: PromiseWithResolvers<void>;
}

test("next is always the oldest operation of whoever has gone without for longest", async () => {
  const [places, maxWaiting] = [3, 5];
  const queue = new FairQueue(places, maxWaiting);
  const [begun, expected]: [Operation[], Operation[]] = [[], []];

  // The rule, word for word.
  const [running, waiting]: [Operation[], Operation[]] = [[], []];
  const lastBegan = new Map<string, number>();
  // An actor that last began at 40 counts from 40 even for an operation asked at 12, so another
  // actor's first operation, asked at 30, goes ahead of it.
  const withoutSince = ({ actorId, askedAt }: Operation) => Math.max(askedAt, lastBegan.get(actorId) ?? 0);
  const begin = (operation: Operation, now: number) => {
    expected.push(operation);
    running.push(operation);
    lastBegan.set(operation.actorId, now);
  };

  const random = randomNumbers(1);
  let refusals = 0;
  for (let now = 0; now < 5000; now += 1) {
    const isRushHour = now % 1000 < 500;
    if (random(10) < (isRushHour ? 7 : 3)) {
      const operation: Operation = {
        actorId: `actor ${Math.min(random(6), random(6))}`,
        askedAt: now,
        end: Promise.withResolvers(),
      };
      const outcome = queue.run(operation.actorId, () => {
        begun.push(operation);
        return operation.end.promise;
      });
      if (running.length < places) begin(operation, now);
      else if (waiting.filter(({ actorId }) => actorId === operation.actorId).length < maxWaiting) {
        waiting.push(operation);
      } else {
        refusals += 1;
        await assert.rejects(outcome, { message: "Orchestration storage queue is full" });
      }
      // Operations that end with "It failed" reject here too, and Node would report them as
      // unhandled.
      outcome.catch(() => {});
    } else if (running.length > 0) {
      const [ended] = running.splice(random(running.length), 1);
      if (random(2) === 0) ended!.end.resolve();
      else ended!.end.reject(new Error("It failed"));
      // Ties occur only between operations of one actor that began after both were asked; the
      // older one then goes first.
      const [next] = waiting.toSorted((a, b) => withoutSince(a) - withoutSince(b) || a.askedAt - b.askedAt);
      if (next) {
        waiting.splice(waiting.indexOf(next), 1);
        begin(next, now);
      }
    }
    // The queue hands a place on in promise callbacks, which have run before the next immediate
    // resolves.
    await everythingElse();
    assert.deepEqual(begun.splice(0), expected.splice(0));
  }
  assert.ok(refusals > 10);
});

test("an operation that fails before it has begun to wait leaves its place to the next", async () => {
  const queue = new FairQueue(1, 1);
  // The throw comes before any await, so the place is already free again when ben asks for it.
  const failing = queue.run("ann", () => {
    throw new Error("It can't begin");
  });
  const next = queue.run("ben", async () => "done");
  await assert.rejects(failing, { message: "It can't begin" });
  assert.equal(await next, "done");
});
