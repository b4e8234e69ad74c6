/*
 * Drives the app-host bridge from both ends: a page that posts a hello with a port, and a daemon
 * that shows each app-host channel it receives. The tests follow a connection from the hello
 * through the wait for a session to the joined bridge, and then end it from either side. Many of
 * them wait on `daemonBridges`, because the daemon sees a channel before the desktop has joined it
 * to its port.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { DaemonJsonLineChannel } from "@quillmoor/daemon-ipc/daemon-json-line-channel";
import { FakePort, PageMessagePort } from "@quillmoor/desktop-runtime/testing/fake-ports";
import { Shown } from "@quillmoor/desktop-runtime/testing/shown";
import { openDaemon } from "../testing/open-daemon.ts";
import { openWorkbench } from "../testing/open-workbench.ts";
import { registerAppHostConnections } from "./app-host-bridge.ts";

const HELLO = { type: "quillmoor:connect-app-host", protocolVersion: 2, rendererId: "page" };
/**
 * The bridge marks its fatal messages as retryable whatever the code, so only code and text vary
 * here.
 */
const fatal = (code: string, message: string) => ({ type: "fatal", error: { code, message, retryable: true } });

/** A page that can connect to a daemon, and what the daemon sees of it. */
async function open(context: TestContext, session: string | Promise<string> = "session") {
  const connected = new Shown<DaemonJsonLineChannel>();
  const { daemon, manager } = await openDaemon(context, {
    // An async function waits for a promise that it returns, so a test can pass an unresolved
    // session and hold the connection back.
    createHumanSession: async () => session,
    serve: (channel, { role }) => {
      // Channels of other roles are served too but not shown, so `next` gives app-host connections
      // only.
      if (role === "app-host") connected.add(channel);
    },
  });
  const { desktop, page, runtime } = await openWorkbench(context);
  desktop.daemonManager = manager;
  registerAppHostConnections(desktop);
  context.after(() => desktop.daemonBridges.forEach((bridge) => void bridge.close()));
  return { daemon, desktop, page, runtime, connected };
}

const closed = (port: PageMessagePort) => new Promise((resolve) => port.addEventListener("close", resolve));

/** What the daemon hears on a connection, one after another. */
function heard(channel: DaemonJsonLineChannel): Shown<unknown> {
  const frames = new Shown<unknown>();
  channel.subscribeMessage((frame) => frames.add(frame));
  return frames;
}

test("page and daemon hear each other in order, also what came while they were connecting", async (context) => {
  const { page, desktop, connected } = await open(context);
  const port = page.sendPort(HELLO);
  // These are posted before any connection exists. The bridge starts the port only after its
  // message listener is on, so they wait in the port and keep their order.
  for (const text of ["one", "two"]) port.postMessage({ text });
  const channel = await connected.next();
  const frames = heard(channel);
  assert.deepEqual(await frames.next(), { type: "app-host/message", payload: { text: "one" } });
  assert.deepEqual(await frames.next(), { type: "app-host/message", payload: { text: "two" } });

  const turn = { type: "host/frame", hostId: "local", frame: '{"method":"turn/started","params":{"threadId":"a"}}' };
  channel.send({ type: "app-host/message", payload: turn });
  assert.deepEqual(await port.messages.next(), turn);
  // The bridge shows each daemon payload to the power-save coordinator before it posts it, so the
  // started turn is counted by the time the page has it.
  assert.equal(desktop.powerSave.activeCount, 1);

  channel.close();
  // The port closes right after the fatal message, so the listener must be on before that message
  // is awaited.
  const gone = closed(port);
  assert.deepEqual(await port.messages.next(), fatal("DAEMON_CONNECTION_CLOSED", "Quillmoor Daemon connection closed"));
  await gone;
  assert.deepEqual([desktop.powerSave.activeCount, desktop.daemonBridges.size], [0, 0]);
});

test("each port has a connection of its own, which ends with it", async (context) => {
  const { page, desktop, connected } = await open(context);
  const [first, second] = [page.sendPort(HELLO), page.sendPort(HELLO)];
  const channels = [await connected.next(), await connected.next()];
  // The daemon may see the two connections in either order, so whichever closes first will do.
  const ended = Promise.any(channels.map((channel) => new Promise((resolve) => channel.subscribeClose(resolve))));
  // Without this wait the port could close while its connection is still being made, which is the
  // path of the next test.
  while (desktop.daemonBridges.size < 2) await new Promise(setImmediate);
  first.close();
  // A null here means that the connection ended without an error.
  assert.equal(await ended, null);
  assert.deepEqual([desktop.daemonBridges.size, first.messages.all, second.closed], [1, [], false]);
});

test("a page that has left while the daemon was sought keeps no connection", async (context) => {
  const session = Promise.withResolvers<string>();
  const { page, desktop, connected } = await open(context, session.promise);
  const port = page.sendPort(HELLO);
  // Lets the hello reach the desktop, so that it is listening for the port's end before the page
  // leaves.
  await new Promise(setImmediate);
  port.close();
  session.resolve("session");
  // The connection is made all the same. The desktop then finds that the port has closed, and ends
  // it without adding a bridge.
  const channel = await connected.next();
  await new Promise((resolve) => channel.subscribeClose(resolve));
  assert.deepEqual([desktop.daemonBridges.size, port.messages.all], [0, []]);
});

test("a page learns why it got no connection", async (context) => {
  const { page, desktop } = await open(context, "");
  const port = page.sendPort(HELLO);
  const gone = closed(port);
  const unsigned = fatal("DAEMON_CONNECTION_FAILED", "Native Human identity is not ready");
  assert.deepEqual(await port.messages.next(), unsigned);
  await gone;
  // With no manager the port is refused at once, without an attempt to connect.
  desktop.daemonManager = null;
  const late = page.sendPort(HELLO);
  assert.deepEqual(await late.messages.next(), fatal("DAEMON_NOT_READY", "Quillmoor Daemon is not ready"));
});

test("a message that can't be written is dropped, either way, and the next one goes out", async (context) => {
  const { page, desktop, runtime, connected } = await open(context);
  const log = context.mock.method(console, "error", () => {}).mock;
  // A port of the test's own, handed straight to the bridge, lets it emit payloads and replace
  // `post`.
  const port = new FakePort(new PageMessagePort());
  runtime.bridge.post({ page, mainFrame: true, frameUrl: page.url() }, HELLO.type, HELLO, [port]);
  const channel = await connected.next();
  const frames = heard(channel);
  while (desktop.daemonBridges.size === 0) await new Promise(setImmediate);
  // Each pass wraps the list once more, to 100,000 levels, which is too deep for `JSON.stringify`.
  // The log then says "unknown size" because measuring the message fails in the same way as
  // sending it.
  let nested: unknown[] = [];
  for (let level = 0; level < 100_000; level++) nested = [nested];
  port.emit("message", nested);
  port.emit("message", "next");
  assert.deepEqual(await frames.next(), { type: "app-host/message", payload: "next" });
  assert.match(String(log.calls[0]?.arguments[0]), /^A message of unknown size from the page/);

  const posted = Promise.withResolvers<unknown>();
  context.mock.method(port, "post", (payload: unknown) => {
    // As JSON.stringify does with what JSON.parse has read.
    if (payload === "nested") throw new RangeError("Maximum call stack size exceeded");
    posted.resolve(payload);
  });
  // The first payload throws in `post` and is dropped. The second shows that the subscription
  // outlives the failure.
  for (const payload of ["nested", "next"]) channel.send({ type: "app-host/message", payload });
  assert.equal(await posted.promise, "next");
});
