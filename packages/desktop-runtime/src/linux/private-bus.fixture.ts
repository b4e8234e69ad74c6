import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { leaveNothingRunning } from "@quillmoor/encoding/testing/leave-nothing-running";

/** False where the machine has no D-Bus; else why a test that needs one is skipped. */
export const withoutBus = spawnSync("dbus-daemon", ["--version"]).status === 0 ? false : "there is no dbus-daemon";

/** As a session's, but without the machine's own services: a bus starts them for whoever calls them. */
const CONFIGURATION = `<busconfig>
  <type>session</type>
  <listen>unix:tmpdir=/tmp</listen>
  <policy context="default">
    <allow send_destination="*" eavesdrop="true"/>
    <allow eavesdrop="true"/>
    <allow own="*"/>
  </policy>
</busconfig>`;

/** A session bus of the test's own, with nobody on it. Gives what puts a new one in its place, as a new login does. */
export async function startBus(t: TestContext): Promise<() => Promise<void>> {
  leaveNothingRunning();
  const directory = mkdtempSync(join(tmpdir(), "quillmoor-bus-"));
  const address = `unix:path=${encodeURI(join(directory, "bus"))}`;
  const configuration = join(directory, "bus.conf");
  writeFileSync(configuration, CONFIGURATION);
  const args = [`--config-file=${configuration}`, "--nofork", `--address=${address}`, "--print-address"];
  let daemon = await startDaemon(args);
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
    daemon = await startDaemon(args);
  };
}

async function startDaemon(args: string[]): Promise<ChildProcess> {
  const daemon = spawn("dbus-daemon", args, { stdio: ["ignore", "pipe", "ignore"] });
  await once(daemon.stdout, "data");
  return daemon;
}

async function end(daemon: ChildProcess): Promise<void> {
  daemon.kill();
  await once(daemon, "exit");
}
