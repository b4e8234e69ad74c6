import { once } from "node:events";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";
import { cannotOpen } from "../stand-ins/src/plain-failure.ts";
import { serverOfProfile } from "../stand-ins/src/profile.ts";

const RESOURCES = fileURLToPath(new URL("../dist", import.meta.url));

/** Opens the window of a profile, and says where its parts are. */
export async function openDesktop(profile: string): Promise<void> {
  // Refuses a directory that holds something else.
  serverOfProfile(profile);
  console.log(`The profile is in     ${profile}`);
  // The person's own profile has one of these too.
  process.env.QUILLMOOR_HOME ??= join(profile, "home");
  const written = once(new Worker(new URL("./write-desktop-files.ts", import.meta.url)), "exit").catch((error) => {
    // Somebody else may have started it here first.
    throw "syscall" in error ? cannotOpen(RESOURCES, error) : error;
  });
  const [{ startDesktop }, { daemonLogPath }] = await Promise.all([
    import("../apps/desktop/src/start-up/start-desktop.ts"),
    import("../packages/daemon-ipc/src/daemon-launch.ts"),
    written,
  ]);
  console.log(`The daemon's log is   ${daemonLogPath(join(profile, "runtime"))}`);
  const page = await startDesktop(RESOURCES, [`--user-data-dir=${profile}`]);
  if (page === null) return;
  console.log(`The page is at        ${page}`);
  console.log(
    "Closing the window leaves Quillmoor running. Another npm start shows it again, and Ctrl-C here ends it.",
  );
}
