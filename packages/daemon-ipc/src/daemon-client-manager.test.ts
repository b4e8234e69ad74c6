/*
 * Drives the daemon client manager against real processes and sockets, in a temporary directory
 * made afresh for each test. Daemons come in two kinds: child processes started from a generated
 * entry file, which leave their process ids in the log, and servers inside the test process, whose
 * answers a test can script. Both use the same endpoint, so a test chooses what the manager finds
 * there by what it opens first. Assertions then mostly count the logged starts, or compare what
 * the scripted server was asked. Some tests replace the clock, and move it on only while real
 * socket traffic gets its turns in between.
 */
import assert from "node:assert/strict";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, type TestContext, test } from "node:test";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { type DaemonClientOptions, QuillmoorDaemonClientManager } from "./daemon-client-manager.ts";
import type { DaemonJsonLineChannel } from "./daemon-json-line-channel.ts";
import { DaemonServer, type DaemonServerOptions, refuse, tell } from "./daemon-server.ts";
import type { Behaviour } from "./testing/daemon.fixture.ts";

const FIXTURE = new URL("./testing/daemon.fixture.ts", import.meta.url);

let directory: string;
let endpoint: string;
let daemonEntry: string;
/**
 * Closed in reverse order of opening, so a manager opened after an in-process daemon shuts down
 * while that daemon can still answer it.
 */
const open: { close(): unknown }[] = [];

beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), "qm-manager-"));
  endpoint = join(directory, "d.sock");
  daemonEntry = join(directory, "entry.mjs");
  // Has to come before a manager is opened, because opening one takes the fingerprint of this
  // file.
  writeEntry();
});

afterEach(async () => {
  for (const closable of open.splice(0).reverse()) await closable.close();
  // The log with the process ids lies in the directory, so this must run before the directory is
  // removed. It also ends children that a failed test left behind.
  for (const pid of startedDaemons()) endProcess(pid);
  rmSync(directory, { recursive: true });
});

/** The file that daemons are started from. Its text is its fingerprint. */
function writeEntry(behaviour: Behaviour = {}, version = 1): void {
  const run = `import { runDaemon } from ${JSON.stringify(FIXTURE.href)};\nawait runDaemon(${JSON.stringify(behaviour)});`;
  // The version stands in a comment of the generated file: another number changes the digest, and
  // so the fingerprint, but not what the daemon does.
  writeFileSync(daemonEntry, `// version ${version}\n${run}\n`);
}

function options(more: Partial<DaemonClientOptions> = {}): DaemonClientOptions {
  return {
    executable: process.execPath,
    daemonEntry,
    endpoint,
    tokenPath: join(directory, "token"),
    runtimeDirectory: directory,
    zivExecutable: "ziv",
    dataDirectory: directory,
    codexExecutable: "codex",
    codexDataDirectory: directory,
    nativeCodexHomeDirectory: directory,
    ...more,
  };
}

async function manager(more?: Partial<DaemonClientOptions>): Promise<QuillmoorDaemonClientManager> {
  const client = await QuillmoorDaemonClientManager.open(options(more));
  // A test may have called shutdown itself; a second call returns at once.
  open.push({ close: () => client.shutdown() });
  return client;
}

/** A daemon in this process, which is ours unless the options say otherwise. */
async function daemon(more: Partial<DaemonServerOptions> = {}): Promise<DaemonServer> {
  // The manager reads its token once, when it opens. One opened before this line keeps the token
  // it had, so a test that needs a match calls this first or passes the manager's token.
  writeFileSync(join(directory, "token"), "t".repeat(40));
  const server: DaemonServer = new DaemonServer({
    authToken: "t".repeat(40),
    daemonFingerprint: sha256Hex(readFileSync(daemonEntry)),
    stop: () => void server.close(),
    ...more,
  });
  await server.listen(endpoint);
  open.push(server);
  return server;
}

/** A daemon that is on its way out, and hangs up on everybody. */
async function closingDaemon() {
  const closing = { hangUps: 0, close: () => server.close() };
  // Destroyed before a single frame is written, which the client reports as a daemon that isn't
  // there yet, and not as a failed handshake.
  const server = createServer((socket) => {
    closing.hangUps += 1;
    socket.destroy();
  });
  open.push(closing);
  await new Promise<void>((resolve) => server.listen(endpoint, resolve));
  return closing;
}

/** The process ids of all daemons that were started here, oldest first. */
function startedDaemons(): number[] {
  try {
    const log = readFileSync(join(directory, "quillmoor-daemon.log"), "utf8");
    return [...log.matchAll(/^started (\d+)$/gm)].map((match) => Number(match[1]));
  } catch {
    // No log exists until a first daemon is started, which counts as none.
    return [];
  }
}

function endProcess(pid: number): void {
  try {
    process.kill(pid, "SIGKILL");
  } catch {
    // It has ended already.
  }
}

async function until(condition: () => boolean): Promise<void> {
  // Waits by setImmediate, which mockTimers leaves real, so this also works while the clock stands
  // still. It has no time limit of its own.
  while (!condition()) await new Promise(setImmediate);
}

/** Time passes only when the test says so. */
function mockTimers(context: TestContext): void {
  // The cast only satisfies the parameter's type; at run time all three names are passed on.
  const apis = ["setTimeout", "setInterval", "AbortSignal.timeout"] as "setTimeout"[];
  context.mock.timers.enable({ apis });
}

function isRunning(pid: number): boolean {
  try {
    // Signal 0 delivers nothing and only checks that the process exists.
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}

test("a daemon is started once for all callers, adopted by the next desktop, and ended with the last", async () => {
  const first = await manager();
  // The three calls share one pending operation, so there is one probe and one start.
  await Promise.all([first.ensureStarted(), first.ensureStarted(), first.ensureStarted()]);
  const second = await manager();
  await second.ensureStarted();
  assert.equal(startedDaemons().length, 1);
  // The second manager holds no child process, having only adopted the daemon. It can end it only
  // by asking over the socket.
  await second.shutdown();
  await until(() => !isRunning(startedDaemons()[0]!));
  await assert.rejects(second.ensureStarted(), { message: "Quillmoor Daemon is shutting down" });
});

test("a daemon that died is back with the next request", async () => {
  const client = await manager();
  await client.ensureStarted();
  const [dead] = startedDaemons();
  process.kill(dead!, "SIGKILL");
  await until(() => !isRunning(dead!));
  await client.ensureStarted();
  assert.equal(startedDaemons().length, 2);
});

test("a daemon that is just closing is waited for, and another follows it", async () => {
  const old = await closingDaemon();
  const starting = (await manager()).ensureStarted();
  // A second hang-up shows that the manager came back after the first one instead of giving up or
  // starting a daemon.
  await until(() => old.hangUps > 1);
  assert.deepEqual(startedDaemons(), []);
  old.close();
  await starting;
  assert.equal(startedDaemons().length, 1);
});

test("a request outlives the daemon that was found for it", async () => {
  // The probe in ensureStarted already makes this daemon close, so the page's own connection finds
  // nobody, and the request goes round once more.
  const old: DaemonServer = await daemon({ serve: () => void old.close() });
  const connection = await (await manager()).connectAppHost("page");
  connection.close();
  assert.equal(startedDaemons().length, 1);
});

test("the account is attached to the next daemon when one dies over it", async () => {
  let asked = 0;
  await daemon(
    serving((channel, frame) => {
      if (frame.type !== "account/attach") return;
      asked += 1;
      // Closing before the attachment counts as nobody there, so the manager repeats the whole
      // request, and the same server answers the second time.
      if (asked === 1) channel.close();
      else tell(channel, { type: "account/attached", browserProof: "", sessionToken: "second", endpoint: "" });
    }),
  );
  const attachment = await (await manager()).attachAccount("http://127.0.0.1:1", async () => {});
  assert.equal(attachment.sessionToken, "second");
});

test("when the daemon's file is replaced, the next daemon is started from it and stays", async () => {
  const client = await manager();
  await client.ensureStarted();
  // The running daemon is still accepted after this, since the manager reads the fingerprint again
  // only when it starts another.
  writeEntry({}, 2);
  await client.ensureStarted();
  const [old] = startedDaemons();
  process.kill(old!, "SIGKILL");
  await until(() => !isRunning(old!));
  // Were the fingerprint still that of version 1, these polls would take the new daemon for
  // another build and replace it.
  for (let poll = 0; poll < 3; poll += 1) await client.ensureStarted();
  assert.equal(startedDaemons().length, 2);
});

test("a daemon of another build is ended, and one of ours takes its place", async () => {
  const other = await daemon({ buildId: "quillmoor-daemon-v3", daemonFingerprint: "other" });
  await (await manager()).ensureStarted();
  assert.deepEqual([other.connections, startedDaemons().length], [0, 1]);
});

test("a daemon that is still starting is ended with the desktop", async () => {
  writeEntry({ startMs: 500 });
  const client = await manager();
  // The rejection is awaited from here on, because it comes while shutdown is still running.
  const starting = assert.rejects(client.ensureStarted(), { message: "Quillmoor Daemon is shutting down" });
  await until(() => startedDaemons().length === 1);
  await client.shutdown();
  await starting;
  await until(() => !isRunning(startedDaemons()[0]!));
});

test("a daemon that is slow to start gets no other beside it", async (context) => {
  writeEntry({ startMs: 500 });
  const client = await manager();
  mockTimers(context);
  const tooLate = assert.rejects(client.ensureStarted(), /did not become ready: connect ENOENT.*quillmoor-daemon\.log/);
  await until(() => startedDaemons().length === 1);
  // Exactly the time allowed for getting ready. The child's 500 ms run on its own real clock, so
  // it hasn't opened the socket yet, hence ENOENT.
  context.mock.timers.tick(12_000);
  await tooLate;
  context.mock.timers.reset();
  // The first child still lives and hasn't answered, so this call waits for it rather than
  // starting a second.
  await client.ensureStarted();
  assert.equal(startedDaemons().length, 1);
});

test("a daemon that fails while it starts is waited for no longer", async (context) => {
  writeFileSync(daemonEntry, "process.exit(1)");
  const client = await manager();
  // With this clock stopped the waiting can't run out, so the failure must come from noticing the
  // exit. Exit code 1 also rules out a second try, which needs code 0 or a signal.
  context.mock.timers.enable({ apis: ["AbortSignal.timeout"] as unknown as "setTimeout"[] });
  await assert.rejects(client.ensureStarted(), /did not become ready: connect ENOENT.*quillmoor-daemon\.log/);
});

test("a daemon that somebody ends while it starts is started once more", async () => {
  writeEntry({ startMs: 500 });
  const client = await manager();
  const starting = client.ensureStarted();
  await until(() => startedDaemons().length === 1);
  process.kill(startedDaemons()[0]!, "SIGTERM");
  await starting;
  assert.equal(startedDaemons().length, 2);
});

test("a daemon that waits for the place of another one ends with that", async () => {
  writeEntry({ startMs: 60_000 });
  const client = await manager();
  const starting = client.ensureStarted();
  await until(() => startedDaemons().length === 1);
  // An earlier desktop was killed while it started this one.
  await daemon({ authToken: readFileSync(join(directory, "token"), "utf8").trim() });
  await starting;
  // The server in this process stops on request, but the child never listened. The manager gives
  // it a second to go by itself, then sends SIGTERM.
  await client.shutdown();
  await until(() => !isRunning(startedDaemons()[0]!));
});

test("a daemon of ours that hangs is ended with the desktop", async (context) => {
  const client = await manager();
  await client.ensureStarted();
  const [hung] = startedDaemons();
  // A stopped process keeps its listening socket: connections still succeed, but no answer comes,
  // so the handshake has to time out.
  process.kill(hung!, "SIGSTOP");
  mockTimers(context);
  const stopping = client.shutdown().then(() => "stopped");
  const tick = async () => {
    await new Promise(setImmediate);
    context.mock.timers.tick(250);
  };
  // Each round lets sockets work and then moves the clock by 250 ms, so the 2500 ms handshake
  // takes ten rounds.
  while ((await Promise.race([stopping, tick()])) !== "stopped");
  // SIGTERM stays pending while the process is stopped, and takes effect only when it continues.
  process.kill(hung!, "SIGCONT");
  await until(() => !isRunning(hung!));
});

test("a desktop that stood still for a while hasn't waited for its daemon meanwhile", async () => {
  await daemon();
  const starting = (await manager()).ensureStarted();
  // Blocks the whole thread, daemon included, for longer than the 2500 ms of the handshake, so
  // that timer is overdue before any answer can be read.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2600);
  await starting;
  assert.deepEqual(startedDaemons(), []);
});

test("a missing program fails the start", async () => {
  const client = await manager({ executable: join(directory, "moved-away") });
  await assert.rejects(client.ensureStarted(), { code: "ENOENT" });
});

test("a daemon that refuses us is neither replaced nor started again", async () => {
  await daemon({ authToken: "another token" });
  await assert.rejects((await manager()).ensureStarted(), {
    message:
      "A process owns the Quillmoor Daemon endpoint but cannot be adopted: " +
      "UNAUTHORIZED: The first frame names no token of this daemon",
  });
  assert.deepEqual(startedDaemons(), []);
});

test("waiting for a daemon ends", async (context) => {
  const client = await manager();
  mockTimers(context);
  const silent = await daemon({ silent: true });
  const starting = assert.rejects(client.ensureStarted(), /cannot be adopted: Timed out connecting to Quillmoor/);
  // The clock may move only once the connection is there.
  while (silent.connections === 0) await new Promise(setImmediate);
  context.mock.timers.tick(2500);
  await starting;
  await silent.close();

  const closing = await closingDaemon();
  const adopting = assert.rejects(client.ensureStarted(), /cannot be adopted/).then(() => "ended");
  const tick = async () => {
    await new Promise(setImmediate);
    context.mock.timers.tick(10);
  };
  // At 10 ms a round, the 10,000 ms of patience take about a thousand rounds, with a new attempt
  // after each 100 ms pause.
  while ((await Promise.race([adopting, tick()])) !== "ended");
  assert.ok(closing.hangUps > 1);
});

/** Frames as a daemon would send them, whatever the desktop asks. */
function serving(answer: (channel: DaemonJsonLineChannel, frame: Record<string, unknown>) => void) {
  return {
    serve: (channel: DaemonJsonLineChannel) => {
      channel.subscribeMessage((frame) => answer(channel, frame as Record<string, unknown>));
    },
  };
}

test("a relay request gets its own answer, result or failure", async () => {
  const asked: unknown[] = [];
  await daemon(
    serving((channel, { type, id, action, ...rest }) => {
      if (type !== "relay/request") return;
      asked.push(rest);
      // Carries a foreign id and comes first, so the manager must pass over it to reach its own
      // answer.
      tell(channel, { type: "relay/response", id: "another", ok: true, result: "not for us" });
      if (action === "refuse") refuse(channel, "NO_RELAY", "There is none");
      else if (action === "leave") channel.close();
      else
        tell(channel, {
          type: "relay/response",
          id: id as string,
          ok: action === "status",
          result: { enrolled: true },
        });
    }),
  );
  const client = await manager();
  assert.deepEqual(await client.requestRelay("status"), { enrolled: true });
  await client.requestRelay("status", null);
  // An undefined payload vanishes in JSON, while null is sent as such.
  assert.deepEqual(asked, [{}, { payload: null }]);
  await assert.rejects(client.requestRelay("enable"), { message: "Zevud Ivave action failed" });
  await assert.rejects(client.requestRelay("refuse"), { message: "NO_RELAY: There is none" });
  await assert.rejects(client.requestRelay("leave"), {
    message: "Quillmoor Daemon closed during relay control request",
  });
});

test("the account attachment opens remote windows, and tells of its end also afterwards", async () => {
  const results = Promise.withResolvers<unknown[]>();
  const told: unknown[] = [];
  await daemon(
    serving((channel, frame) => {
      if (frame.type === "account/attach") {
        // Comes before the attachment exists and is dropped; an answer to it would show up among
        // the results.
        tell(channel, { type: "account/open-remote", id: "early", origin: "ignored" });
        tell(channel, {
          type: "account/attached",
          browserProof: "proof",
          sessionToken: "session",
          endpoint: `for ${frame.origin}`,
        });
        for (const id of [1, 2]) tell(channel, { type: "account/open-remote", id, origin: `https://${id}.example` });
      } else if (frame.type === "account/open-remote-result") {
        told.push([frame.id, frame.ok]);
        if (told.length < 2) return;
        results.resolve(told);
        channel.close();
      }
    }),
  );
  const secondWindow = Promise.withResolvers<void>();
  const attachment = await (await manager()).attachAccount("http://127.0.0.1:1", async (origin) => {
    if (origin === "https://2.example") return secondWindow.resolve();
    // The first window waits for the second, so the answers arrive in the opposite order and must
    // be matched by id.
    await secondWindow.promise;
    await new Promise(setImmediate);
    throw new Error("No window");
  });
  const { browserProof, sessionToken, endpoint } = attachment;
  assert.deepEqual([browserProof, sessionToken, endpoint], ["proof", "session", "for http://127.0.0.1:1"]);
  assert.deepEqual(await results.promise, [
    [2, true],
    [1, false],
  ]);
  // The second round subscribes after the end, and would hang if a late listener weren't told.
  for (const _when of ["at its end", "afterwards"]) {
    await new Promise<void>((resolve) => attachment.subscribeClose(resolve));
  }
});

test("a page's connection names its person, and loses nothing that the daemon says first", async () => {
  const sessions: unknown[] = [];
  await daemon({
    storageOutcomes: [{ name: "server-core", status: "fresh", appliedVersion: 3, movedAside: false }],
    serve(channel, { role, humanSession }) {
      // The manager's probes connect in the control role and are left out here.
      if (role !== "app-host") return;
      sessions.push(humanSession);
      for (const payload of ["first", "second"]) tell(channel, { type: "app-host/message", payload });
      channel.subscribeMessage((frame) => {
        tell(channel, { type: "app-host/message", payload: frame });
        channel.close();
      });
    },
  });
  let session: string | undefined;
  const client = await manager({ createHumanSession: async () => session });
  // Fails before the hello is sent, so the daemon records no session for this attempt.
  await assert.rejects(client.connectAppHost("page"), { message: "Native Human identity is not ready" });
  session = "ann";
  const connection = await client.connectAppHost("page");
  connection.send({ text: "hello" });
  await new Promise(setImmediate);
  const told: unknown[] = [];
  connection.subscribeMessage((payload) => told.push(payload));
  assert.equal(await new Promise((resolve) => connection.subscribeClose(resolve)), null);
  // The last payload is nested because the daemon sends back the whole frame it received.
  assert.deepEqual(told, ["first", "second", { type: "app-host/message", payload: { text: "hello" } }]);
  assert.deepEqual([sessions, connection.storage?.[0]?.name], [["ann"], "server-core"]);
});
