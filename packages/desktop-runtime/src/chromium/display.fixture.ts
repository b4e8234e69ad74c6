import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import type { Readable } from "node:stream";
import { promisify } from "node:util";
import { leaveNothingRunning } from "@quillmoor/encoding/testing/leave-nothing-running";

const PROGRAMS = ["chromium", "Xvfb", "openbox", "xdotool"];

/** What this machine lacks for real windows; null when it lacks nothing. */
export function missingForWindows(): string | null {
  const directories = (process.env.PATH ?? "").split(delimiter);
  const missing = PROGRAMS.filter((name) => !directories.some((directory) => existsSync(join(directory, name))));
  return missing.length === 0 ? null : `real windows need ${missing.join(", ")}`;
}

/** By these, programs find the session of whoever runs the tests. */
const SESSION = ["WAYLAND_DISPLAY", "DBUS_SESSION_BUS_ADDRESS", "XDG_RUNTIME_DIR"];

/** A screen of its own for this process, with a window manager. Gives what ends both. */
export async function openDisplay(): Promise<() => void> {
  leaveNothingRunning();
  const options = ["-displayfd", "3", "-screen", "0", "1280x900x24", "-nolisten", "tcp"];
  const server = spawn("Xvfb", options, { stdio: ["ignore", "ignore", "ignore", "pipe"] });
  const [number] = await once(server.stdio[3] as Readable, "data");
  process.env.DISPLAY = `:${String(number).trim()}`;
  for (const name of SESSION) delete process.env[name];
  const windowManager = spawn("openbox", ["--startup", "echo ready"], { stdio: ["ignore", "pipe", "ignore"] });
  await once(windowManager.stdout, "data");
  // In the midst of the screen, the mouse would be over most windows, and disturb what a test does there by the protocol.
  await promisify(execFile)("xdotool", ["mousemove", "1279", "899"]);
  return () => {
    windowManager.kill();
    server.kill();
  };
}
