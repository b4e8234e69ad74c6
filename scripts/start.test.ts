import assert from "node:assert/strict";
import { type ChildProcessWithoutNullStreams, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { appendFileSync, chmodSync, mkdirSync, readdirSync, renameSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { fileURLToPath } from "node:url";
import { asOrdinaryUser } from "../packages/encoding/src/testing/ordinary-user.ts";
import { StandInDaemon } from "../stand-ins/src/daemon/stand-in-daemon.ts";
import { createDirectory } from "../stand-ins/src/testing/test-server.ts";

const PROGRAM = fileURLToPath(import.meta.resolve("./start.ts"));

test("a message that was interrupted on its way has its answer after the next start, before the new one", async (t) => {
  const directory = createDirectory(t);
  const first = start("--directory", directory);
  const ended = once(first, "exit");
  first.stdin.end("Good morning");
  await untilWritten(first, "#1 accepted");
  first.kill("SIGINT");
  const [, signal] = await ended;
  assert.equal(signal, null, "it ends by itself");

  const { output, errors, code } = await run(["--directory", directory], "Are you there?\n");
  const answers = output.split("\n").filter((line) => line.startsWith("Helper: "));
  assert.equal(answers.length, 2, output);
  assert.match(answers[0]!, /"Good morning"/);
  assert.match(answers[1]!, /"Are you there\?"/);
  assert.match(output, /accepted.*queued.*injected/s);
  assert.deepEqual({ errors, code }, { errors: "", code: 0 });
});

test("a server directory from before there was a desktop goes on where it is", async (t) => {
  const directory = createDirectory(t);
  await run(["--directory", join(directory, "new")], "Good morning");
  const older = join(directory, "older");
  renameSync(join(directory, "new/human-account"), older);
  const { output, errors } = await run(["--directory", older], "Are you there?");
  assert.match(output, /You: Good morning.*"Are you there\?"/s);
  assert.equal(errors, "");
});

test("a server that was restored from a write-protected copy goes on", async (t) => {
  const directory = createDirectory(t);
  await run(["--directory", directory], "Good morning");
  for (const name of readdirSync(join(directory, "human-account"))) {
    const path = join(directory, "human-account", name);
    if (statSync(path).isFile()) chmodSync(path, 0o400);
  }
  const program = spawn(...asOrdinaryUser(PROGRAM, "--directory", directory));
  program.stdin.end("Are you there?");
  const [output, errors] = await Promise.all([text(program.stdout), text(program.stderr)]);
  assert.match(output, /You: Good morning.*"Are you there\?"/s);
  assert.equal(errors, "");
});

test("a turn that a power cut has cut off is told of at every later start", async (t) => {
  const directory = createDirectory(t);
  const first = start("--directory", directory);
  const ended = once(first, "exit");
  first.stdin.end("Good morning");
  await untilWritten(first, "#1 injected");
  first.kill("SIGKILL");
  await ended;
  appendFileSync(join(directory, "human-account/engine-host.jsonl"), '{"kind":"sta');
  for (const text of ["Are you there?", "Once more"]) {
    const { output, errors, code } = await run(["--directory", directory], text);
    assert.match(output, /You: Good morning\n {2}#1 cut off: /);
    assert.equal(output.match(/cut off/g)?.length, 1);
    assert.deepEqual({ errors, code }, { errors: "", code: 0 });
  }
});

test("a turn that was cut off before the server heard of it keeps nobody waiting", async (t) => {
  const directory = createDirectory(t);
  const end = `import fs from "node:fs";
    import { syncBuiltinESMExports } from "node:module";
    const { appendFileSync } = fs;
    fs.appendFileSync = (path, event) => {
      appendFileSync(path, event);
      if (event.startsWith('{"kind":"started"')) process.kill(process.pid, "SIGKILL");
    };
    syncBuiltinESMExports();`;
  const hook = `data:text/javascript,${encodeURIComponent(end)}`;
  const program = spawn(process.execPath, ["--import", hook, PROGRAM, "--directory", directory]);
  program.stdin.end("Good morning");
  program.stdout.resume();
  await once(program, "exit");
  const { output, code } = await run(["--directory", directory], "Are you there?");
  assert.match(output, /You: Good morning\n {2}#1 cut off: .*"Are you there\?"/s);
  assert.equal(code, 0);
});

test("a program that loses its server says so in one line", async (t) => {
  const lose = `process.on("worker", (server) => {
    const { log } = console;
    console.log = (line) => {
      log(line);
      if (line.includes("#1 accepted")) server.terminate();
    };
  });`;
  const hook = `data:text/javascript,${encodeURIComponent(lose)}`;
  const program = spawn(process.execPath, ["--import", hook, PROGRAM, "--directory", createDirectory(t)]);
  program.stdin.end("Good morning");
  program.stdout.resume();
  // Before it there may be a note of a request that was just being handed over.
  const errors = (await text(program.stderr)).replace(/^\[conversation-delivery\] .*\n/gm, "");
  assert.equal(errors, "The server can't go on: Server core stopped. What was accepted is kept for the next start.\n");
});

test("a server that can't even be loaded shows where it is broken", async (t) => {
  const breakServer = `import { isMainThread } from "node:worker_threads";
    if (!isMainThread) throw new Error("A mistake in the server");`;
  const hook = `data:text/javascript,${encodeURIComponent(breakServer)}`;
  const program = spawn(process.execPath, ["--import", hook, PROGRAM, "--directory", createDirectory(t)]);
  program.stdin.end("Good morning");
  program.stdout.resume();
  assert.match(await text(program.stderr), /can't open.*A mistake in the server\n +at /s);
});

test("what is piped in while the window is open goes through its daemon", async (t) => {
  const { profile } = await startDaemon(t);
  const { output, errors, code } = await run(["--directory", profile], "Good morning");
  assert.match(output, /^Quillmoor is open.*\nYou: Good morning\n.*accepted.*queued.*injected.*\nHelper: /s);
  assert.deepEqual({ errors, code }, { errors: "", code: 0 });
});

const AT_TERMINAL = { skip: spawnSync("script", ["--version"]).error ? "a terminal needs the program script" : false };

test("a person at a terminal writes through the daemon that a killed desktop has left", AT_TERMINAL, async (t) => {
  const { profile } = await startDaemon(t);
  const terminal = await openTerminal(profile);
  for (const [text, reply] of [
    ["x".repeat(16_385), "The message was not sent: 16384 characters are the most"],
    ["Are you there?", 'Helper: I have read "Are you there?"'],
  ] as const) {
    terminal.stdin.write(`${text}\r`);
    await untilWritten(terminal, reply);
  }
  terminal.stdin.write("\x03");
  assert.deepEqual(await once(terminal, "exit"), [0, null]);
});

test("a person at a terminal is told at once that the daemon has gone", AT_TERMINAL, async (t) => {
  const { profile, daemon } = await startDaemon(t);
  const terminal = await openTerminal(profile);
  const ended = once(terminal, "exit");
  await Promise.all([untilWritten(terminal, "Quillmoor has closed."), daemon.close()]);
  assert.deepEqual(await ended, [1, null]);
});

test("whoever can't be let in is told why in one line", async (t) => {
  const parent = createDirectory(t);
  const [open, file, others] = ["open", "file", "others"].map((name) => join(parent, name)) as [string, string, string];
  writeFileSync(file, "");
  mkdirSync(others);
  writeFileSync(join(others, "notes.txt"), "");
  const owner = start("--directory", open);
  const ended = once(owner, "exit");
  await untilWritten(owner, "This is the Quillmoor server");

  for (const [directory, reason] of [
    [open, "it is in use, by Quillmoor's window or at another terminal"],
    [file, "there is a file in its place"],
    [others, "it holds other files, and Quillmoor needs a directory of its own"],
  ] as const) {
    assert.deepEqual(await run(["--directory", directory], ""), {
      output: "",
      errors: `Quillmoor can't open ${directory}: ${reason}.\n`,
      code: 1,
    });
  }
  // Whoever has written nothing has sent nothing.
  owner.stdin.end();
  assert.equal(await text(owner.stderr), "Nothing was written, so no message was sent.\n");
  assert.deepEqual(await ended, [1, null]);
});

/** Has a profile of its own, and ends with the test. */
async function startDaemon(t: TestContext): Promise<{ profile: string; daemon: StandInDaemon }> {
  let daemon: StandInDaemon | undefined;
  t.after(() => daemon?.close());
  const profile = createDirectory(t);
  const accountDirectory = join(profile, "human-account");
  mkdirSync(accountDirectory);
  daemon = await StandInDaemon.start({
    endpoint: join(profile, "daemon.sock"),
    runtimeDirectory: profile,
    accountDirectory,
    authToken: "",
    fingerprint: "",
  });
  return { profile, daemon };
}

async function openTerminal(profile: string): Promise<ChildProcessWithoutNullStreams> {
  const command = `"${process.execPath}" "${PROGRAM}" --directory "${profile}"`;
  const { DISPLAY, WAYLAND_DISPLAY, ...env } = process.env;
  const terminal = spawn("script", ["--quiet", "--return", "--command", command, "/dev/null"], { env });
  await untilWritten(terminal, "You: ");
  return terminal;
}

function start(...args: string[]): ChildProcessWithoutNullStreams {
  return spawn(process.execPath, [PROGRAM, ...args]);
}

async function run(args: string[], input: string): Promise<{ output: string; errors: string; code: number | null }> {
  const program = start(...args);
  program.stdin.end(input);
  const [output, errors, [code]] = await Promise.all([
    text(program.stdout),
    text(program.stderr),
    once(program, "exit"),
  ]);
  return { output, errors, code };
}

/** Keeps reading, since the program would wait for whoever stops. */
function untilWritten(program: ChildProcessWithoutNullStreams, expected: string): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  let output = "";
  program.stdout.setEncoding("utf8").on("data", (piece) => {
    output += piece;
    if (output.includes(expected)) resolve();
  });
  program.once("exit", () => reject(new Error(`The program ended after ${output}`)));
  return promise;
}
