// What `npm start` runs: the desktop, or where no window can open, its conversation at the terminal.
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { parseArgs } from "node:util";
import "./compile-cache.ts";

const ROOT = fileURLToPath(new URL("..", import.meta.url));
const HELP = `Opens Quillmoor, or creates all that it keeps, and lets you write to a bot there.

  npm start                           in .quillmoor/
  npm start -- --directory <path>     in another directory
  echo "Good morning" | npm start     sends one message, waits for its turn and ends`;

// Only now: whatever is imported above is loaded before the cache is there.
const { PlainFailure } = await import("../stand-ins/src/plain-failure.ts");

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
  if (!process.stdin.isTTY) return openTerminal(profile);
  const missing = await missingForWindow();
  if (missing !== null) {
    console.log(missing);
    return openTerminal(profile);
  }
  const { openDesktop } = await import("./open-desktop.ts");
  await openDesktop(profile);
}

async function openTerminal(profile: string): Promise<void> {
  const { talkAtTerminal } = await import("../stand-ins/src/terminal.ts");
  await talkAtTerminal(profile);
}

/** One sentence about what the desktop needs and this machine lacks; null when it lacks nothing. */
async function missingForWindow(): Promise<string | null> {
  if (process.platform !== "linux") return "Quillmoor's window opens on Linux only, so this is its conversation.";
  const { findEngine } = await import("../packages/desktop-runtime/src/chromium/engine/find-engine.ts");
  const { hasDisplay } = await import("../packages/desktop-runtime/src/linux/programs.ts");
  const needs = [
    ...(findEngine() === null ? ["Chromium: install the package chromium"] : []),
    ...(hasDisplay() ? [] : ["a display: use a desktop session, or install xvfb and run `xvfb-run npm start`"]),
  ];
  return needs.length === 0 ? null : `Quillmoor's window needs ${needs.join(", and ")}. Until then you write here.`;
}
