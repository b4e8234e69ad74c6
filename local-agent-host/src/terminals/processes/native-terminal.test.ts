import assert from "node:assert/strict";
import { test } from "node:test";
import { hasEnded, openTerminal } from "./native-terminal.ts";

/** Runs a script to its end while this process is too busy to read, and lets the package close its terminal then. */
async function readLate(script: string): Promise<string> {
  const terminal = openTerminal("sh", ["-c", script], {});
  const exited = new Promise((resolve) => terminal.onExit(resolve));
  let output = "";
  terminal.onData((text) => {
    output += text;
  });
  terminal.pause();
  while (!hasEnded(terminal.pid));
  terminal.resume();
  terminal._socket.destroy();
  await exited;
  return output;
}

// Elsewhere a terminal may keep less, and the program would wait for its reader.
const linux = { skip: process.platform !== "linux" };

test("a program's last words are read before its terminal closes", linux, async () => {
  assert.equal((await readLate("head -c 8000 /dev/zero | tr '\\0' x")).length, 8000);
});

test("a program in the background can't keep its terminal open by printing", linux, async () => {
  await readLate("trap '' HUP; yes & while read name < /proc/$!/comm && [ $name != yes ]; do :; done");
});
