import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { FakePower } from "@quillmoor/desktop-runtime/testing/fake-power";
import { DesktopPowerSaveCoordinator } from "./desktop-power-save-coordinator.ts";
import { SleepBlocker } from "./sleep-blocker.ts";

const MINUTE = 60_000;

function openCoordinator(context: TestContext) {
  context.mock.timers.enable({ apis: ["setTimeout"] });
  const power = new FakePower();
  const changes: [tasks: number, awake: boolean][] = [];
  const coordinator = new DesktopPowerSaveCoordinator(new SleepBlocker(power), () =>
    changes.push([coordinator.activeCount, power.blockers.size > 0]),
  );
  const frame = (message: object | string, { bridge = 1, host = "local" } = {}) =>
    coordinator.observeDaemonPayload(bridge, {
      type: "host/frame",
      hostId: host,
      frame: typeof message === "string" ? message : JSON.stringify(message),
    });
  return {
    power,
    changes,
    coordinator,
    frame,
    turn: (method: string, threadId: string, seen?: Parameters<typeof frame>[1]) =>
      frame({ method, params: { threadId } }, seen),
    pass: (minutes: number) => context.mock.timers.tick(minutes * MINUTE),
  };
}

test("the machine stays awake from the first turn until a minute after the last", (t) => {
  const { power, changes, turn, pass } = openCoordinator(t);
  turn("turn/started", "a");
  turn("turn/started", "a");
  turn("turn/completed", "a");
  pass(0.9);
  const [blocker] = power.blockers;
  turn("turn/started", "b");
  pass(2);
  turn("turn/completed", "b");
  assert.deepEqual([...power.blockers], [blocker]);
  pass(1);
  assert.deepEqual(changes, [
    [1, true],
    [0, true],
    [1, true],
    [0, true],
    [0, false],
  ]);
});

test("half an hour without a word from a local host lets the machine sleep, and its next word wakes it", (t) => {
  const { power, coordinator, frame, turn, pass } = openCoordinator(t);
  turn("turn/started", "a");
  pass(29);
  frame({ method: "item/delta" });
  pass(29);
  frame({ method: "item/delta" }, { host: "remote" });
  assert.equal(power.blockers.size, 1);
  pass(1);
  assert.equal(power.blockers.size, 0);
  assert.equal(coordinator.activeCount, 1);
  frame("no JSON at all");
  assert.equal(power.blockers.size, 1);
  pass(30);
  turn("turn/completed", "a");
  pass(1);
  assert.equal(power.blockers.size, 0);
});

test("the next turn keeps the machine awake again after the system has ended that", (t) => {
  const { power, turn } = openCoordinator(t);
  turn("turn/started", "a");
  power.blockers.clear();
  turn("turn/started", "b");
  assert.equal(power.blockers.size, 1);
});

const status = (value: unknown) => ({ method: "thread/status/changed", params: { threadId: "a", status: value } });
for (const [running, message] of [
  [true, status({ type: "active", activeFlags: [] })],
  [true, status({ type: "active", activeFlags: ["waitingOnApproval", "compacting"] })],
  [false, status({ type: "active", activeFlags: ["waitingOnApproval", "waitingOnUserInput"] })],
  [false, status({ type: "idle" })],
  [false, status({ type: "notLoaded" })],
  [false, status({ type: "systemError" })],
  [false, { method: "thread/closed", params: { threadId: "a" } }],
  [false, { method: "thread/archived", params: { threadId: "a" } }],
  [false, { method: "thread/deleted", params: { threadId: "a" } }],
] as const) {
  test(`a thread counts as ${running ? "running" : "at rest"} after ${JSON.stringify(message)}`, (t) => {
    const { coordinator, frame, turn } = openCoordinator(t);
    if (!running) turn("turn/started", "a");
    frame(message);
    assert.equal(coordinator.activeCount, running ? 1 : 0);
  });
}

test("what is no notification of a local thread changes nothing", (t) => {
  const { changes, coordinator, frame, turn } = openCoordinator(t);
  turn("turn/started", "a", { host: "remote" });
  turn("turn/started", "");
  for (const message of [
    { id: 1, method: "turn/started", params: { threadId: "a" } },
    { id: 1, result: 'It says "turn/started"' },
    { method: "turn/started" },
    status("active"),
    status({ type: "resting" }),
    '{"turn/started"',
    '["turn/started"]',
    "null",
  ]) {
    frame(message);
  }
  for (const payload of [
    null,
    [],
    "fatal",
    { type: "host/frame", hostId: "local", frame: {} },
    { type: "host/status" },
  ]) {
    coordinator.observeDaemonPayload(1, payload);
  }
  assert.deepEqual(changes, []);
});

test("threads end with their host, their bridge or its failure, and no others with them", (t) => {
  const { changes, coordinator, turn } = openCoordinator(t);
  for (const bridge of [1, 10]) {
    turn("turn/started", "a", { bridge });
    turn("turn/started", "b", { bridge });
    turn("turn/started", "a", { bridge, host: "local-codex" });
  }
  changes.length = 0;
  const hostStatus = (state: string) => ({ type: "host/status", hostId: "local", status: { state } });
  coordinator.observeDaemonPayload(1, hostStatus("ready"));
  coordinator.observeDaemonPayload(1, hostStatus("closed"));
  coordinator.releaseBridge(1);
  coordinator.releaseBridge(1);
  coordinator.observeDaemonPayload(10, hostStatus("failed"));
  coordinator.observeDaemonPayload(10, { type: "fatal" });
  assert.deepEqual(
    changes.map(([tasks]) => tasks),
    [4, 3, 1, 0],
  );
});

test("a closed coordinator lets the machine sleep and hears nothing more", (t) => {
  const { power, changes, coordinator, turn, pass } = openCoordinator(t);
  turn("turn/started", "a");
  coordinator.close();
  assert.equal(power.blockers.size, 0);
  turn("turn/started", "b");
  pass(60);
  assert.deepEqual([changes.length, power.blockers.size], [1, 0]);
});
