import { spawn } from "node:child_process";
import { once } from "node:events";
import { createInterface } from "node:readline";
import { fileURLToPath } from "node:url";

/** Runs a program of its own until it has written so many lines, kills it, and returns every line that came out. */
export async function linesUntilKilled(program: URL, args: readonly string[], count: number): Promise<string[]> {
  const running = spawn(process.execPath, [fileURLToPath(program), ...args], { stdio: ["ignore", "pipe", "inherit"] });
  const ended = once(running, "exit");
  const lines: string[] = [];
  for await (const line of createInterface(running.stdout)) {
    lines.push(line);
    if (lines.length === count) running.kill("SIGKILL");
  }
  // Its output ends a moment before it does, and until then it still holds its locks.
  await ended;
  return lines;
}
