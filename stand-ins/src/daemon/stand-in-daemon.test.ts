import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import type { ChannelSyncPage } from "@quillmoor/access-control/channels/channel-records";
import { Collaboration } from "@quillmoor/access-control/collaboration/collaboration";
import { QuillmoorDaemonClientManager } from "@quillmoor/daemon-ipc/daemon-client-manager";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { writeDesktopFiles } from "../desktop-files.ts";
import type { HostAnswer, HostNotice } from "../workbench/host-messages.ts";
import { StandInDaemon } from "./stand-in-daemon.ts";

const directory = mkdtempSync(join(tmpdir(), "qm-daemon-"));
const { daemonEntry } = writeDesktopFiles(directory, { closeMs: 300 });
const managers: QuillmoorDaemonClientManager[] = [];
after(async () => {
  await Promise.all(managers.map((manager) => manager.shutdown()));
  rmSync(directory, { recursive: true });
});

let humanSession: string | undefined;
async function openManager(endpoint = join(directory, "d.sock")): Promise<QuillmoorDaemonClientManager> {
  const manager = await QuillmoorDaemonClientManager.open({
    executable: process.execPath,
    daemonEntry,
    endpoint,
    tokenPath: join(directory, "token"),
    runtimeDirectory: directory,
    humanAccountDirectory: join(directory, "human-account"),
    zivExecutable: "ziv",
    dataDirectory: directory,
    codexExecutable: "codex",
    codexDataDirectory: directory,
    nativeCodexHomeDirectory: directory,
    createHumanSession: async () => humanSession,
  });
  managers.push(manager);
  return manager;
}
const manager = await openManager();

/** Talks to the daemon as the workbench page does. */
async function openPage(daemon = manager) {
  const connection = await daemon.connectAppHost("page");
  const answers = new Map<number, (answer: HostAnswer) => void>();
  const notices: string[] = [];
  const completed = Promise.withResolvers<void>();
  const ready = Promise.withResolvers<{ botId: string }>();
  connection.subscribeMessage((payload) => {
    const message = payload as { type: string; status: { botId: string }; frame: string };
    if (message.type === "host/status") return ready.resolve(message.status);
    const frame = JSON.parse(message.frame) as HostAnswer | HostNotice;
    if ("id" in frame) return answers.get(frame.id)?.(frame);
    notices.push(frame.method);
    if (frame.method === "turn/completed") completed.resolve();
  });
  let lastId = 0;
  const ask = async (method: string, params: object): Promise<unknown> => {
    const id = ++lastId;
    connection.send({ type: "host/frame", hostId: "local", frame: JSON.stringify({ id, method, params }) });
    const { result, error } = await new Promise<HostAnswer>((resolve) => answers.set(id, resolve));
    if (error) throw new Error(error.message);
    return result;
  };
  return { connection, ask, notices, completed: completed.promise, ...(await ready.promise) };
}

function session(endpoint: string, cookie: string): Promise<number | undefined> {
  return new Promise((resolve) => {
    request({ socketPath: endpoint, path: "/__quillmoor_account/session", headers: { cookie } }, (response) => {
      response.resume();
      resolve(response.statusCode);
    }).end();
  });
}

test("a page that its desktop has signed in writes to a bot and gets its answer", async () => {
  const account = await manager.attachAccount("http://127.0.0.1:1", async () => {});
  const cookies = `qm_desktop_owner=${account.browserProof}; qm_human=${account.sessionToken}`;
  assert.equal(await session(account.endpoint, cookies), 200);
  assert.equal(await session(account.endpoint, cookies.replace("; ", "x; ")), 401);

  await assert.rejects(manager.connectAppHost("page"), { message: "Native Human identity is not ready" });
  humanSession = "somebody else";
  await assert.rejects(manager.connectAppHost("page"), { message: "UNAUTHORIZED: Nobody is signed in at this page" });
  humanSession = account.sessionToken;

  const page = await openPage();
  const { id: channelId } = (await page.ask("quillmoor/channels/direct/open", { actorId: page.botId })) as {
    id: string;
  };
  const text = {
    targetActorId: page.botId,
    content: "Good morning",
    idempotencyKey: "1",
    execution: { mode: "queue" },
  };
  const sent = await page.ask("send", text);
  assert.deepEqual({ ...(sent as object), replayed: true }, await page.ask("send", text));
  await page.completed;
  const { messages } = (await page.ask("quillmoor/channels/sync", { channelId })) as ChannelSyncPage;
  assert.deepEqual(
    messages.map(({ text }) => text),
    ["Good morning", 'I have read "Good morning". A real engine would get to work now.'],
  );
  assert.deepEqual(page.notices, ["turn/started", "turn/completed"]);
  await assert.rejects(page.ask("assistant/provision", {}), { message: "method_not_found" });

  const signedOut = new Promise((resolve) => page.connection.subscribeClose(resolve));
  account.close();
  assert.equal(await signedOut, null);
  assert.equal(await session(account.endpoint, cookies), 401);
});

test("remote control is off, and says so", async () => {
  const status = (await manager.requestRelay("status")) as Record<string, unknown>;
  assert.equal(status.enrolled, false);
  assert.notEqual(status.daemonProcessId, process.pid);
  await assert.rejects(manager.requestRelay("enable"), { message: "This daemon has no relay" });
});

test("whoever asks while the daemon closes gets the next one", async () => {
  const before = (await manager.requestRelay("status")) as { daemonProcessId: number };
  const next = await openManager();
  const closing = manager.shutdown();
  let answer = before;
  while (answer.daemonProcessId === before.daemonProcessId) {
    answer = (await next.requestRelay("status")) as { daemonProcessId: number };
  }
  await closing;
});

type Command = Parameters<Collaboration["communicate"]>;

/** For a daemon in this process, with a profile of its own. */
function daemonOptions(profile: string) {
  const runtimeDirectory = join(directory, profile);
  mkdirSync(runtimeDirectory);
  return {
    endpoint: join(runtimeDirectory, "d.sock"),
    runtimeDirectory,
    accountDirectory: join(runtimeDirectory, "human-account"),
    authToken: readFileSync(join(directory, "token"), "utf8").trim(),
    fingerprint: sha256Hex(readFileSync(daemonEntry)),
  };
}

test("a daemon that waits for the place of another one gives up once that serves, of whatever build", async (context) => {
  const options = daemonOptions("slow");
  const starting = StandInDaemon.start({ ...options, buildId: "quillmoor-daemon-v3" });
  context.after(async () => (await starting).close());
  await assert.rejects(StandInDaemon.start(options), { name: "DaemonNotNeeded" });
});

test("a daemon doesn't wait for a lock that it can't write", { timeout: 30_000 }, async () => {
  const options = daemonOptions("gone");
  rmSync(options.runtimeDirectory, { recursive: true });
  await assert.rejects(StandInDaemon.start(options), { code: "ELOCKED" });
});

test("a closing daemon tells no page that its message wasn't sent", async (context) => {
  const options = daemonOptions("closing");
  const client = await openManager(options.endpoint);
  const daemon = await StandInDaemon.start(options);
  context.after(() => daemon.close());
  humanSession = (await client.attachAccount("http://127.0.0.1:1", async () => {})).sessionToken;
  const page = await openPage(client);
  const left = new Promise((resolve) => page.connection.subscribeClose(resolve));
  const execution = { mode: "queue" };
  const refused = new Promise((_, refuse) => {
    for (const idempotencyKey of ["1", "2", "3"]) {
      page.ask("send", { targetActorId: page.botId, content: "Hello", idempotencyKey, execution }).catch(refuse);
    }
  });
  await new Promise(setImmediate);
  void daemon.close();
  await Promise.race([left, refused]);
});

test("a bot that can't answer because the disk is full does so once there is room", async (context) => {
  let tries = 0;
  const { communicate } = Collaboration.prototype;
  context.mock.method(Collaboration.prototype, "communicate", function (this: Collaboration, ...command: Command) {
    const [, , input] = command;
    const isAnswer = isRecord(input) && "replyTo" in input;
    if (isAnswer && ++tries < 3) throw Object.assign(new Error("database or disk is full"), { errcode: 13 });
    return communicate.apply(this, command);
  });
  const options = daemonOptions("full");
  const client = await openManager(options.endpoint);
  const daemon = await StandInDaemon.start({ ...options, turnMs: 10 });
  context.after(() => daemon.close());
  humanSession = (await client.attachAccount("http://127.0.0.1:1", async () => {})).sessionToken;
  const page = await openPage(client);
  const message = { targetActorId: page.botId, content: "Hello", idempotencyKey: "1", execution: { mode: "queue" } };
  await page.ask("send", message);
  await page.completed;
  assert.equal(tries, 3);
});

test("a daemon whose socket somebody has removed makes room for another", async (context) => {
  context.mock.timers.enable({ apis: ["setInterval"] });
  const log = context.mock.method(console, "error", () => {}).mock;
  const options = daemonOptions("removed");
  const daemon = await StandInDaemon.start(options);
  context.after(() => daemon.close());
  context.mock.timers.tick(5000);
  assert.equal(log.callCount(), 0);
  rmSync(options.endpoint);
  context.mock.timers.tick(5000);
  await daemon.ended;
});

test("a login that ended while the machine slept is followed by a new one", async (context) => {
  // While a machine sleeps its clock goes on, and its timers don't.
  context.mock.timers.enable({ apis: ["Date", "setInterval"], now: Date.now() });
  const options = daemonOptions("asleep");
  const client = await openManager(options.endpoint);
  const daemon = await StandInDaemon.start(options);
  context.after(() => daemon.close());
  const account = await client.attachAccount("http://127.0.0.1:1", async () => {});
  humanSession = account.sessionToken;
  const page = await openPage(client);
  const left = new Promise((resolve) => page.connection.subscribeClose(resolve));
  const renewed = new Promise<void>((resolve) => account.subscribeClose(resolve));
  context.mock.timers.setTime(Date.now() + 9 * 60 * 60 * 1000);
  void page.ask("quillmoor/channels/direct/open", { actorId: page.botId });
  assert.equal(await left, null);
  context.mock.timers.tick(5000);
  await renewed;
});
