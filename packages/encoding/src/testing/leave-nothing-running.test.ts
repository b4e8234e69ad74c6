/*
 * Kills a process whose detached shell has a sleep in the background, and passes only if their
 * shared output closes before the test's timeout, far sooner than the sleep would end.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { test } from "node:test";

const PROGRAM = `
import { spawn } from "node:child_process";
import { leaveNothingRunning } from "${new URL("./leave-nothing-running.ts", import.meta.url)}";
leaveNothingRunning();
spawn("sh", ["-c", "sleep 60 & echo started; wait"], { detached: true, stdio: "inherit" });`;

test("a process that is killed takes along whatever it has started", {
  skip: process.platform !== "linux",
  timeout: 30_000,
}, async () => {
  const args = ["--input-type=module", "--eval", PROGRAM];
  const killed = spawn(process.execPath, args, { stdio: ["ignore", "pipe", "inherit"] });
  // The shell writes only after it has started the sleep, so the kill can't come too early.
  await once(killed.stdout, "data");
  killed.kill("SIGKILL");
  // Its output ends with the last process that can write there.
  await once(killed, "close");
});
