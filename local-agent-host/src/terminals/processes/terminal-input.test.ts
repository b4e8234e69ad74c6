/*
 * Types into real terminals and compares what their programs print. `start` joins a terminal, its
 * input and its collected output; a test waits with `printed` for a text or with `exited` for the
 * end. Tests in raw mode must see "ready" before they type, as the terminal still handles input by
 * lines until `stty` has run.
 */
import assert from "node:assert/strict";
import { hash } from "node:crypto";
import { test } from "node:test";
import { openTerminal } from "./native-terminal.ts";
import { TerminalInput } from "./terminal-input.ts";

const unix = { skip: process.platform === "win32" };
// In raw mode a terminal passes every byte on, without a limit for a line.
const RAW = "stty raw -echo; printf ready;";

function start(program: string, ...args: string[]) {
  const terminal = openTerminal(program, args, {});
  const input = new TerminalInput(terminal);
  let output = "";
  let heard = Promise.withResolvers<void>();
  const exited = new Promise((resolve) => terminal.onExit(resolve));
  terminal.onData((text) => {
    output += text;
    // Wakes those who wait and at once sets up the next promise; each waiter then looks at the
    // whole output again. An empty text is found immediately, so `printed("")` returns what is
    // there.
    heard.resolve();
    heard = Promise.withResolvers();
  });
  const printed = async (text: string) => {
    while (!output.includes(text)) await heard.promise;
    return output;
  };
  return { terminal, input, exited, printed };
}

test("bytes arrive as they were typed, also those that aren't text", unix, async () => {
  const { input, printed, exited } = start("sh", "-c", `${RAW} head -c 4 | od -An -tx1`);
  await printed("ready");
  // The first two bytes of a three-byte UTF-8 character: passed on as text, they would be
  // replaced.
  input.write(Buffer.of(0xe2, 0x82));
  input.write(Buffer.alloc(0));
  input.write(Buffer.of(0xff, 0x00));
  await printed("e2 82 ff 00");
  await exited;
});

test("a long paste arrives whole at a program that reads", unix, async () => {
  const { input, printed, exited } = start("sh", "-c", `${RAW} head -c 700000 | md5sum`);
  await printed("ready");
  // The pattern has 15 bytes and 4096 is 273 * 15 + 1, so swapping two neighbouring stretches of
  // that size would change the hash.
  const paste = Buffer.alloc(700_000, "0123456789abcde");
  input.write(paste);
  await printed(hash("md5", paste));
  await exited;
});

test("letters that waited for a program by the ten thousands hold up nobody else", unix, async () => {
  const letters = "0123456789".repeat(10_000);
  const { terminal, input, exited, printed } = start("sh", "-c", `${RAW} exec head -c ${letters.length}`);
  await printed("ready");
  // `exec` has put `head` in the shell's place, so this stops the reader itself. The terminal
  // fills up and the remaining letters are joined into pieces of up to 4096 bytes.
  process.kill(terminal.pid, "SIGSTOP");
  for (const letter of letters) input.write(Buffer.from(letter));
  process.kill(terminal.pid, "SIGCONT");
  const { user, system } = process.cpuUsage();
  await exited;
  assert.equal(await printed(""), `ready${letters}`);
  // The time of this process alone, however busy the machine is: one by one they take a hundred times as much.
  const used = process.cpuUsage({ user, system });
  // The usage is in microseconds, so the limit is one second.
  assert.ok(used.user + used.system < 1_000_000);
});

test("what a program didn't read when it ended is typed into no other terminal", unix, async () => {
  const unread = Buffer.alloc(700_000, "unread\n");
  for (let round = 0; round < 10; round += 1) {
    const stuck = start("sleep", "60");
    stuck.input.write(unread);
    // `sleep` reads nothing, so most of the input is still waiting when the terminal closes. The
    // next terminal may get the same descriptor number, and a late write would land there.
    process.kill(stuck.terminal.pid, "SIGKILL");
    await stuck.exited;
    const next = start("head", "-n1");
    next.input.write(Buffer.from("typed\n"));
    await next.exited;
    // Once from the terminal's echo and once from `head`; the terminal turns each line feed into
    // "\r\n".
    assert.equal(await next.printed(""), "typed\r\ntyped\r\n");
  }
});
