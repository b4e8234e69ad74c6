/*
 * Runs the admission receiver against a real issuer and an in-memory record, and checks when a
 * sealed environment comes out and when the one uniform error does. `makeReceiver` builds the
 * pair: `replyFor` seals a capsule for the receiver's target, and `read` decides what the process
 * finds at each numbered look. A successful open looks three times: once before the reply is
 * examined, then before and after decryption. The failing cases pick their look number by that
 * sequence.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { EnvironmentLaunchIssuer } from "./environment-launch-issuer.ts";
import { type EnvironmentLaunchAdmission, locatorOf } from "./launch-admission.ts";
import {
  createEnvironmentLaunchAdmissionReceiver,
  type EnvironmentLaunchAdmissionReceiver,
} from "./launch-admission-receiver.ts";
import { creation, turn } from "./testing/launches.ts";

const UNAVAILABLE = { message: "environment_launch_unavailable" };
const locator = locatorOf(turn);

/** A process with one record, which `read` may change at each look, and an issuer that it trusts. */
function makeReceiver(read: (look: number) => unknown = () => turn) {
  const issuer = new EnvironmentLaunchIssuer();
  let looks = 0;
  const receiver = createEnvironmentLaunchAdmissionReceiver({
    purpose: "acp",
    instance: "run-1",
    issuer: issuer.key,
    admission: {
      // Being async, this turns whatever `read` throws or rejects with into a rejected lookup.
      turn: async () => {
        looks += 1;
        return read(looks);
      },
    },
  });
  const replyFor = (admission: EnvironmentLaunchAdmission = turn) => {
    const context = { version: 2, admission } as const;
    const capsule = issuer.seal(
      receiver.target,
      context,
      () => ({ A: "1" }),
      () => {},
    );
    return { context, capsule };
  };
  return { receiver, replyFor };
}

test("a launch on record gets its environment, however often its record is read", async () => {
  // Each look returns a fresh clone, so records have to match by content, not by identity. A
  // fourth look would find null and fail the open.
  const { receiver, replyFor } = makeReceiver((look) => (look > 3 ? null : structuredClone(turn)));
  assert.deepEqual((await receiver.open(locator, replyFor())).overlay(), { A: "1" });
});

test("a launch without a person gets no variables, when its own record agrees", async () => {
  const { receiver, replyFor } = makeReceiver(() => undefined);
  const snapshot = await receiver.open(locator, { context: null });
  assert.deepEqual(snapshot.toJSON(), { configured: false });
  const { hostId, threadId } = turn;
  assert.deepEqual(snapshot.scope, { account: null, hostId, projectId: null, threadId });
  // A `capsule` member counts even when its value is undefined: a reply without a context may have
  // no other member.
  await assert.rejects(receiver.open(locator, { context: null, capsule: undefined }), UNAVAILABLE);
  // The two sides disagree in both directions here: first a sealed reply without a record, then a
  // null context although a turn is on record.
  await assert.rejects(receiver.open(locator, replyFor()), UNAVAILABLE);
  await assert.rejects(makeReceiver().receiver.open(locator, { context: null }), UNAVAILABLE);
});

// Look 3 comes after decryption and look 2 just before it. A changed `actorGeneration` still fits
// the locator, so the comparison with the reply's context refuses it, while a changed `inputId`
// already fails against the locator.
for (const [why, read] of [
  ["is used while its capsule is opened", (look) => (look === 3 ? null : turn)],
  ["is replaced before its capsule is opened", (look) => (look === 2 ? { ...turn, leaseGeneration: 2 } : turn)],
  ["is of a later generation", () => ({ ...turn, actorGeneration: 2 })],
  ["belongs to another launch", () => ({ ...turn, inputId: "input-2" })],
  ["can't be read", () => Promise.reject(new Error("busy"))],
] satisfies [string, (look: number) => unknown][]) {
  test(`a launch gets nothing when its record ${why}`, async () => {
    const { receiver, replyFor } = makeReceiver(read);
    await assert.rejects(receiver.open(locator, replyFor()), UNAVAILABLE);
  });
}

test("a receiver opens only the launches that its process keeps records of", async () => {
  const { receiver, replyFor } = makeReceiver();
  assert.deepEqual(receiver.kinds, ["turn"]);
  await assert.rejects(receiver.open(locatorOf(creation), replyFor(creation)), UNAVAILABLE);
  await assert.rejects(receiver.open(locator, { ...replyFor(), more: 1 }), UNAVAILABLE);
});

test("a receiver that is closed while a record is read opens nothing", async () => {
  // The callback needs a receiver that doesn't exist until `makeReceiver` returns, so this holder
  // is filled in afterwards.
  const records: { receiver?: EnvironmentLaunchAdmissionReceiver } = {};
  const { receiver, replyFor } = makeReceiver(() => {
    records.receiver?.close();
    // The record itself is valid, so the refusal comes from the check for closing that follows the
    // read.
    return turn;
  });
  const reply = replyFor();
  records.receiver = receiver;
  await assert.rejects(receiver.open(locator, reply), UNAVAILABLE);
});
