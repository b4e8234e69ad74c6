import { isMainThread } from "node:worker_threads";

// Node.js counts a test file as passed that a program under test has ended with code 0, whatever was still to run.
if (isMainThread && process.argv[1]?.endsWith(".test.ts")) {
  let isDone = false;
  process.on("beforeExit", () => {
    isDone = true;
  });
  process.on("exit", () => {
    if (!isDone) process.exitCode = 1;
  });
}
