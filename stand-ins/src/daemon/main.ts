import { readFileSync } from "node:fs";
import { parseArgs } from "node:util";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { type DaemonBehaviour, DaemonNotNeeded, StandInDaemon } from "./stand-in-daemon.ts";

/** Runs this process as the daemon that its command line describes, until somebody ends it. */
export async function runDaemon(behaviour: DaemonBehaviour = {}): Promise<never> {
  // Before anything else: an update may replace the file at any moment.
  const fingerprint = sha256Hex(readFileSync(process.argv[1]!));
  const authToken = process.env.QUILLMOOR_DAEMON_AUTH_TOKEN!;
  // Whatever the daemon starts would inherit it.
  delete process.env.QUILLMOOR_DAEMON_AUTH_TOKEN;
  try {
    const daemon = await StandInDaemon.start({ ...behaviour, ...readSwitches(), authToken, fingerprint });
    console.log(`${new Date().toISOString()} Daemon ${process.pid} is ready`);
    for (const signal of ["SIGTERM", "SIGINT"]) process.once(signal, () => void daemon.close());
    await daemon.ended;
    console.log(`${new Date().toISOString()} Daemon ${process.pid} has ended`);
    process.exit(0);
  } catch (error) {
    if (error instanceof DaemonNotNeeded) {
      console.log(`${new Date().toISOString()} Daemon ${process.pid} isn't needed: another one serves`);
      process.exit(0);
    }
    console.error(error);
    process.exit(1);
  }
}

/** Those of the switches that this daemon has a use for. */
function readSwitches() {
  const text = { type: "string" } as const;
  const { values } = parseArgs({
    strict: false,
    options: { endpoint: text, "runtime-directory": text, "human-account-directory": text },
  });
  return {
    endpoint: values.endpoint as string,
    runtimeDirectory: values["runtime-directory"] as string,
    accountDirectory: values["human-account-directory"] as string,
  };
}
