/*
 * Starts a real child process on Linux and checks what `processStat` reads of it, first while it
 * runs and then after its exit.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { test } from "node:test";
import { processStat } from "./process-stat.ts";

test("a process is told by its session and start until it has ended", {
  skip: process.platform !== "linux",
}, async () => {
  // Bracketed and blank, as the name of a program may be.
  const program = 'process.title = "a) Z 1 ("; process.stdout.write("up"); process.stdin.resume()';
  // `detached` makes the child lead a session of its own, so its session id equals its pid.
  const child = spawn(process.execPath, ["-e", program], { detached: true });
  await once(child.stdout, "data");
  const stat = processStat(child.pid!);
  assert.match(stat?.state ?? "", /^[RSD]$/);
  assert.equal(stat?.session, child.pid);
  assert.ok(BigInt(stat!.start) >= BigInt(processStat(process.pid)!.start));
  const exited = once(child, "exit");
  child.stdin.end();
  await exited;
  assert.equal(processStat(child.pid!), null);
});
