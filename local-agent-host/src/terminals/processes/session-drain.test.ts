/*
 * Runs the draining of sessions and the killing of a terminal against a table of processes instead
 * of the real system. Signals are only noted, and a signalled process stays in the table, so
 * repeated drains look at the same processes. What changes between them is the session's own
 * `asked` set.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { killTerminal, type NativeTerminal } from "./native-terminal.ts";
import { drainTerminalProcessSessions, type NativeSystem, terminalProcessSession } from "./session-drain.ts";

interface Process {
  readonly session: number;
  readonly start: string;
  readonly state?: string;
  readonly foreign?: true;
}

/** A system with these processes, by id, that notes the signals it is asked to send. */
function systemWith(processes: Record<number, Process>, platform: NodeJS.Platform = "linux") {
  const signals: string[] = [];
  const system: NativeSystem = {
    platform,
    // Integer keys come in ascending order, so the order of the noted signals is fixed.
    pids: () => Object.keys(processes).map(Number),
    stat: (pid) => (processes[pid] ? { state: "S", ...processes[pid] } : null),
    signal(pid, signal) {
      // Thrown before the note is made: a refused signal leaves no trace in `signals`.
      if (processes[pid]?.foreign) throw Object.assign(new Error("Not permitted"), { code: "EPERM" });
      signals.push(`${signal} ${pid}`);
    },
  };
  return { system, signals };
}

test("what is left of a session is asked to stop once, counted while it lives, and then killed", () => {
  const { system, signals } = systemWith({
    10: { session: 10, start: "500" },
    11: { session: 10, start: "501" },
    12: { session: 10, start: "502", state: "Z" },
    13: { session: 13, start: "503" },
  });
  const session = terminalProcessSession(10, system)!;
  assert.equal(drainTerminalProcessSessions([{ session, force: false }], system), 2);
  // The set now holds "10 500" and "11 501", so both are counted again without a second SIGTERM.
  // Process 12 is a zombie and 13 is in another session.
  assert.equal(drainTerminalProcessSessions([{ session, force: false }], system), 2);
  assert.deepEqual(signals, ["SIGTERM 10", "SIGTERM 11"]);
  // Force doesn't look at `asked`: those that had their SIGTERM get a SIGKILL too.
  assert.equal(drainTerminalProcessSessions([{ session, force: true }], system), 2);
  assert.deepEqual(signals.slice(2), ["SIGKILL 10", "SIGKILL 11"]);
});

for (const [why, processes] of [
  ["started before the leader", { 9: { session: 10, start: "499" } }],
  [
    "lives under a leader's id that was used again",
    { 10: { session: 10, start: "600" }, 9: { session: 10, start: "601" } },
  ],
  ["belongs to another user", { 9: { session: 10, start: "501", foreign: true } }],
] as const) {
  test(`a process that ${why} is neither signalled nor counted`, () => {
    const { system, signals } = systemWith(processes);
    // Written by hand, because `terminalProcessSession` would take the birth from the table: null
    // without a process 10, and 600 where the id was used again.
    const session = { id: 10, born: 500n, asked: new Set<string>() };
    // The second gentle round shows that a refused process isn't remembered as asked, which would
    // get it counted.
    for (const force of [false, false, true]) {
      assert.equal(drainTerminalProcessSessions([{ session, force }], system), 0);
    }
    assert.deepEqual(signals, []);
  });
}

// Without process 10 `born` is null. Process 11 could then belong to an older session with the
// same id, so even force sends it nothing.
test("a session whose leader was gone too soon is only counted", () => {
  const { system, signals } = systemWith({ 11: { session: 10, start: "501" } });
  const session = terminalProcessSession(10, system)!;
  assert.equal(drainTerminalProcessSessions([{ session, force: true }], system), 1);
  assert.deepEqual(signals, []);
});

for (const [what, platform, foreign, expected] of [
  ["is killed", "linux", false, ["SIGKILL 10"]],
  ["is closed when its program is another user's", "linux", true, ["destroyed"]],
  ["is ended by the package on Windows, which knows no signals", "win32", false, ["killed by undefined"]],
] as const) {
  test(`a terminal that didn't stop ${what}`, () => {
    const { system, signals } = systemWith(
      { 10: { session: 10, start: "500", ...(foreign && { foreign }) } },
      platform,
    );
    const terminal = {
      pid: 10,
      // Called without a signal, this notes "killed by undefined", which tells the package's own
      // way of ending from a SIGKILL sent through the system.
      kill: (signal?: string) => signals.push(`killed by ${signal}`),
      destroy: () => signals.push("destroyed"),
    };
    killTerminal(terminal as unknown as NativeTerminal, system);
    assert.deepEqual(signals, expected);
  });
}
