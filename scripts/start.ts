// What `npm start` runs: the desktop, or where no window can open, its conversation at the terminal.
import { once } from "node:events";
import { enableCompileCache } from "node:module";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { parseArgs } from "node:util";
import { Worker } from "node:worker_threads";

const ROOT = fileURLToPath(new URL("..", import.meta.url));
const HELP = `Opens Quillmoor, or creates all that it keeps, and lets you write to a bot there.

  npm start                           in .quillmoor/
  npm start -- --directory <path>     in another directory
  echo "Good morning" | npm start     sends one message, waits for its turn and ends`;
const CLOSING = "Closing the window leaves Quillmoor running. Ctrl-C ends it.";

// Before anything else is loaded. The daemon and its threads read the variable.
process.env.NODE_COMPILE_CACHE ??= join(ROOT, "node_modules/.cache/quillmoor-compiled");
enableCompileCache(process.env.NODE_COMPILE_CACHE);
const { PlainFailure } = await import("../stand-ins/src/plain-failure.ts");
const { serverOfProfile } = await import("../stand-ins/src/profile.ts");

try {
  const { directory, help } = readArguments();
  if (help) console.log(HELP);
  else await open(resolve(directory));
} catch (error) {
  console.error(error instanceof PlainFailure ? error.message : error);
  process.exitCode = 1;
}

function readArguments() {
  try {
    return parseArgs({
      options: {
        directory: { type: "string", default: join(ROOT, ".quillmoor") },
        help: { type: "boolean", short: "h" },
      },
    }).values;
  } catch (error) {
    throw new PlainFailure(`${(error as Error).message}\n\n${HELP}`);
  }
}

async function open(profile: string): Promise<void> {
  // Whoever writes through a pipe sits at no window.
  const missing = process.stdin.isTTY ? await missingForWindow() : "";
  if (missing === null) return openDesktop(profile);
  if (missing !== "") console.log(missing);
  const { talkAtTerminal } = await import("../stand-ins/src/terminal.ts");
  await talkAtTerminal(profile);
}

/** One sentence about what the desktop needs and this machine lacks; null when it lacks nothing. */
async function missingForWindow(): Promise<string | null> {
  if (process.platform !== "linux") return "Quillmoor's window opens on Linux only, so this is its conversation.";
  const { findEngine } = await import("../packages/desktop-runtime/src/chromium/find-engine.ts");
  const { hasDisplay } = await import("../packages/desktop-runtime/src/linux/programs.ts");
  const needs = [
    ...(findEngine() === null ? ["Chromium: install the package chromium"] : []),
    ...(hasDisplay() ? [] : ["a graphical session, or the package xvfb and `xvfb-run npm start`"]),
  ];
  return needs.length === 0 ? null : `Quillmoor's window needs ${needs.join(", and ")}. Until then you write here.`;
}

async function openDesktop(profile: string): Promise<void> {
  // Refuses a directory that holds something else.
  serverOfProfile(profile);
  console.log(`The profile is in     ${profile}`);
  // The person's own profile has one of these too.
  process.env.QUILLMOOR_HOME ??= join(profile, "home");
  const written = once(new Worker(new URL("./write-desktop-files.ts", import.meta.url)), "exit");
  const [{ startDesktop }, { daemonLogPath }] = await Promise.all([
    import("../apps/desktop/src/start-up/start-desktop.ts"),
    import("../packages/daemon-ipc/src/daemon-launch.ts"),
    written,
  ]);
  console.log(`The daemon's log is   ${daemonLogPath(join(profile, "runtime"))}`);
  const page = await startDesktop(join(ROOT, "dist"), [`--user-data-dir=${profile}`]);
  if (page !== null) console.log(`The page is at        ${page}\n${CLOSING}`);
}
