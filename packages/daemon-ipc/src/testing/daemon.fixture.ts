import { readFileSync, rmSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { parseArgs } from "node:util";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { DaemonServer } from "../daemon-server.ts";

// A daemon that serves nothing. The entry file that imports this one says how it behaves.

export interface Behaviour {
  readonly startMs?: number;
}

export async function runDaemon({ startMs = 0 }: Behaviour = {}): Promise<void> {
  const { values } = parseArgs({ options: { endpoint: { type: "string" } }, strict: false });
  const daemonFingerprint = sha256Hex(readFileSync(process.argv[1]!));
  console.log(`started ${process.pid}`);
  await pause(startMs);
  const server: DaemonServer = new DaemonServer({
    authToken: process.env.QUILLMOOR_DAEMON_AUTH_TOKEN!,
    daemonFingerprint,
    stop: () => void server.close(),
  });
  // A daemon that was killed leaves its socket behind.
  rmSync(values.endpoint as string, { force: true });
  await server.listen(values.endpoint as string);
}
