/*
 * Checks how environments that an issuer has sealed reach terminals, with a real journal in a
 * temporary directory and a real issuer. A launch goes through reserve, seal, open and launched,
 * in this order: the reservation gives the admission and target to seal for, opening yields the
 * variables, and launching turns the hold into an ordinary reservation. The tests read the
 * journal's file to see what is still held, and open several launches over one journal to stand
 * for several connections of one run.
 */
import assert from "node:assert/strict";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { EnvironmentLaunchIssuer } from "@quillmoor/execution-environment/environment-launch-issuer";
import { openTerminalAdmission } from "../journal/terminal-admission-client.ts";
import type { ProcessIdentity } from "../terminal-protocol.ts";
import { createTerminalEnvironmentLaunch, type TerminalEnvironmentReservation } from "./terminal-environment-launch.ts";

const account = "actor:human://local/ada";
const scope = { account, hostId: "local-codex", threadId: "thread" } as const;
const ada: ProcessIdentity = { quotaOwner: "ada", scope };
const claim = { ...scope, actorGeneration: 1, membershipRevision: 0 };
const one = { processHandle: "one" };
const unavailable = { message: "environment_launch_unavailable" };

/** Launches of one owner run, as its connections have them, over a real journal. */
async function openLaunches(t: TestContext) {
  const directory = mkdtempSync(join(tmpdir(), "environment-launch-"));
  const journal = await openTerminalAdmission(directory);
  const issuer = new EnvironmentLaunchIssuer();
  t.after(async () => {
    // The journal is closed first, since its file lies in the directory that goes next.
    await journal.close();
    rmSync(directory, { recursive: true });
  });
  return {
    open: (holdMs?: number) =>
      createTerminalEnvironmentLaunch({
        journal,
        incarnation: "run",
        issuer: issuer.key,
        instance: "terminal:run:1",
        holdMs,
      }),
    /** What the peer relays to the spawn. */
    seal({ admission, target }: TerminalEnvironmentReservation) {
      const context = { version: 2, admission } as const;
      return {
        context,
        capsule: issuer.seal(
          target,
          context,
          () => ({ API_KEY: "secret" }),
          () => {},
        ),
      };
    },
    reservations: () => JSON.parse(readFileSync(join(directory, "terminal-admission.json"), "utf8")).reservations,
  };
}

test("a terminal gets its sealed variables beside the peer's own, once", async (t) => {
  const { open, seal, reservations } = await openLaunches(t);
  const launch = open();
  const sealed = seal(await launch.reserve(ada, { ...one, admission: claim }));
  const identity = await launch.open({ ...ada, env: { LEVEL: "debug" }, launch: sealed }, one);
  assert.deepEqual(identity, { ...ada, env: { API_KEY: "secret", LEVEL: "debug" } });
  const token = await launch.launched(one, "ada");
  // The token that launched returns is the one in the journal, and the operation is the process
  // handle.
  assert.deepEqual(reservations(), [{ token, kind: "local", quotaOwner: "ada", resource: "run", operation: "one" }]);
  // Launching has forgotten the hold, so ownHandle refuses both a second opening and a second
  // launch.
  await assert.rejects(launch.open({ ...ada, launch: sealed }, one), unavailable);
  await assert.rejects(launch.launched(one, "ada"), unavailable);
  // Neither abandon nor close finds a hold for this handle any more, so the reservation of the
  // launched terminal stays in the journal: one entry before, one after.
  await launch.abandon(one);
  await launch.close();
  assert.equal(reservations().length, 1);
});

for (const [why, change] of [
  ["another thread than the request's", { threadId: "other" }],
  ["another account", { account: "actor:human://local/ben" }],
  ["no generation", { actorGeneration: 0 }],
] as const) {
  test(`nothing is held for a claim that names ${why}`, async (t) => {
    const { open } = await openLaunches(t);
    await assert.rejects(open().reserve(ada, { ...one, admission: { ...claim, ...change } }), unavailable);
  });
}

for (const [why, change, message] of [
  ["is counted for somebody else", { quotaOwner: "ben" }, unavailable.message],
  ["belongs to another thread", { scope: { ...scope, threadId: null } }, unavailable.message],
  ["sets a delivered variable", { env: { API_KEY: "" } }, "Managed terminal environment cannot be overridden"],
  ["sets a reserved name", { env: { PATH: "/tmp" } }, "reserved"],
  ["brings no capsule", { launch: undefined }, unavailable.message],
] as const) {
  test(`an environment stays shut for a terminal that ${why}`, async (t) => {
    const { open, seal } = await openLaunches(t);
    const launch = open();
    const sealed = seal(await launch.reserve(ada, { ...one, admission: claim }));
    // The reservation and the capsule are good here, and change is spread last, so that it can
    // replace even the launch.
    await assert.rejects(launch.open({ ...ada, launch: sealed, ...change }, one), { message });
  });
}

test("a place is held until it is given up, its time is over or its connection ends", async (t) => {
  const { open, reservations } = await openLaunches(t);
  const [launch, hurried] = [open(), open(1)];
  const reserve = (processHandle: string, from = launch) => from.reserve(ada, { processHandle, admission: claim });
  await reserve("one");
  await launch.abandon(one);
  assert.deepEqual(reservations(), []);
  await reserve("late", hurried);
  // Expiry runs on a timer that nobody can await, so the file is polled until the place is gone.
  while (reservations().length > 0) await setTimeout(1);
  await Promise.all([reserve("two"), reserve("three")]);
  // This one is still waiting for the journal when close sets its flag. It therefore gives its
  // place up itself and is refused, which is why the list below is empty although close didn't see
  // it among the holds.
  const last = assert.rejects(reserve("four"), unavailable);
  await launch.close();
  await last;
  assert.deepEqual(reservations(), []);
  await assert.rejects(reserve("five"), unavailable);
});

test("a connection neither gives up nor launches what another one holds", async (t) => {
  const { open, seal } = await openLaunches(t);
  const [holder, other] = [open(), open()];
  const sealed = seal(await holder.reserve(ada, { ...one, admission: claim }));
  // Both connections share the journal and the run's name, so the journal itself finds the handle
  // taken.
  await assert.rejects(other.reserve(ada, { ...one, admission: claim }), {
    message: "Terminal operation already reserved; do not replay",
  });
  // None of these calls finds the handle among its own holds, so the holder can still open and
  // launch afterwards.
  await other.abandon(one);
  await assert.rejects(other.launched(one, "ada"), unavailable);
  await other.close();
  await holder.open({ ...ada, launch: sealed }, one);
  await holder.launched(one, "ada");
});
