import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { leaveNothingRunning } from "@quillmoor/encoding/testing/leave-nothing-running";

/** False where the machine has no D-Bus; else why a test that needs one is skipped. */
export const withoutBus = spawnSync("dbus-daemon", ["--version"]).status === 0 ? false : "there is no dbus-daemon";

/** A session bus of the test's own, with nobody on it. Gives what puts a new one in its place, as a new login does. */
export async function startBus(t: TestContext): Promise<() => Promise<void>> {
  leaveNothingRunning();
  const directory = mkdtempSync(join(tmpdir(), "quillmoor-bus-"));
  const address = `unix:path=${encodeURI(join(directory, "bus"))}`;
  let daemon = await startDaemon(address);
  const { DBUS_SESSION_BUS_ADDRESS } = process.env;
  process.env.DBUS_SESSION_BUS_ADDRESS = address;
  t.after(async () => {
    if (DBUS_SESSION_BUS_ADDRESS === undefined) delete process.env.DBUS_SESSION_BUS_ADDRESS;
    else process.env.DBUS_SESSION_BUS_ADDRESS = DBUS_SESSION_BUS_ADDRESS;
    await end(daemon);
    rmSync(directory, { recursive: true });
  });
  return async () => {
    await end(daemon);
    daemon = await startDaemon(address);
  };
}

async function startDaemon(address: string): Promise<ChildProcess> {
  const daemon = spawn("dbus-daemon", ["--session", "--nofork", `--address=${address}`, "--print-address"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  await once(daemon.stdout, "data");
  return daemon;
}

async function end(daemon: ChildProcess): Promise<void> {
  daemon.kill();
  await once(daemon, "exit");
}
