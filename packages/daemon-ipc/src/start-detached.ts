import { type ChildProcess, type SpawnOptions, spawn } from "node:child_process";

/**
 * Starts a program that outlives us. Done once it runs; a program that isn't there fails here, and not later as an
 * event that nobody awaits.
 */
export function startDetached(
  program: string,
  args: readonly string[],
  options: SpawnOptions = {},
): Promise<ChildProcess> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: "ignore", ...options, detached: true });
    child.on("error", reject);
    child.once("spawn", () => resolve(child));
    child.unref();
  });
}
