import assert from "node:assert/strict";
import { test } from "node:test";
import { openDesktop } from "../testing/open-desktop.ts";
import { writeRelaySleepProtectionMode } from "./relay-sleep.ts";
import { enrichRelayStatusWithSleepState, startRelayStatusPolling, stopRelayStatusPolling } from "./relay-status.ts";

test("a status changes what it tells of, and nothing else", async (t) => {
  const { desktop } = await openDesktop(t);
  const known = () => [
    desktop.relayEnrolledState,
    desktop.relayConnectedState,
    desktop.relayActiveWatchers,
    desktop.hubMachinesActiveCount,
    desktop.hubMachinesConnectedCount,
  ];
  for (const [status, expected] of [
    [{ enrolled: true, connected: true, activeWatchers: 2.9 }, [true, true, 2, 0, 0]],
    [{ activeWatchers: "3", hubMachinesActiveCount: 2, hubMachinesConnectedCount: -3 }, [true, true, 2, 2, 0]],
    [[{ enrolled: false }], [true, true, 2, 2, 0]],
    [{ connected: "no", activeWatchers: Number.NaN }, [true, true, 2, 2, 0]],
    [{ enrolled: false, connected: true, activeWatchers: 5 }, [false, false, 0, 2, 0]],
  ] as const) {
    enrichRelayStatusWithSleepState(desktop, status);
    assert.deepEqual(known(), expected);
  }
  assert.equal(enrichRelayStatusWithSleepState(desktop, "busy"), "busy");
});

test("the machine stays awake for who reaches it from afar, as the person wants it", async (t) => {
  const { desktop, runtime } = await openDesktop(t, { relay: () => ({ enrolled: true }) });
  t.mock.timers.enable({ apis: ["setInterval"] });
  const awake = () => runtime.power.blockers.size === 1;
  startRelayStatusPolling(desktop);
  await settled();
  assert.equal(awake(), true);
  runtime.power.setBattery(true);
  assert.equal(awake(), false);
  writeRelaySleepProtectionMode(desktop, "always");
  runtime.power.emit("sourceChange");
  assert.equal(awake(), true);
  stopRelayStatusPolling(desktop);
  assert.equal(awake(), false);
});

test("the daemon is asked again every 10 s and after a sleep, but never twice at a time", async (t) => {
  t.mock.timers.enable({ apis: ["setInterval"] });
  const answers: PromiseWithResolvers<unknown>[] = [];
  const { desktop, runtime } = await openDesktop(t, {
    relay: () => {
      answers.push(Promise.withResolvers());
      return answers.at(-1)?.promise;
    },
  });
  startRelayStatusPolling(desktop);
  t.mock.timers.tick(10_000);
  assert.equal(answers.length, 1);
  answers[0]?.reject(new Error("Quillmoor Daemon closed"));
  await settled();
  runtime.power.emit("resume");
  assert.equal(answers.length, 2);
  answers[1]?.resolve({ enrolled: true });
  await settled();
  t.mock.timers.tick(10_000);
  assert.deepEqual([answers.length, desktop.relayEnrolledState], [3, true]);

  void desktop.lifecycle.quit();
  answers[2]?.resolve({ enrolled: true });
  await settled();
  assert.equal(runtime.power.blockers.size, 0);
});

const settled = () => new Promise((resolve) => setImmediate(resolve));
