import assert from "node:assert/strict";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer, type IncomingHttpHeaders } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import type { DrivenPage } from "@quillmoor/stand-ins/engine-driver";
import { RemoteServer } from "@quillmoor/stand-ins/remote-server";
import { end, shows, TestMachine, until, write } from "../testing/test-machine.ts";

// The whole desktop, as a person has it. All in one file, so that one runs at a time: each brings a daemon and an engine.

const CONNECTED = `document.getElementById("connection")?.className === "state connected"`;

const daemonOf = (page: DrivenPage) =>
  page.evaluate<number>("quillmoorDesktop.relay.invoke('status').then((status) => status.daemonProcessId)");

test("a message is answered, and the account's cookies are for the workbench alone", async (context) => {
  const machine = await TestMachine.open(context);
  const desktop = machine.start();
  const page = await machine.page();
  await write(page, "Good morning");
  await page.holds(shows('I have read "Good morning"'));
  assert.equal(await page.evaluate("document.cookie"), "");

  const stranger = createServer((_, response) => response.end());
  context.after(() => stranger.close());
  await once(stranger.listen(0, "127.0.0.1"), "listening");
  const { port } = stranger.address() as AddressInfo;
  const asked = once(stranger, "request") as Promise<[{ headers: IncomingHttpHeaders }]>;
  await page.evaluate(`void (new Image().src = "http://127.0.0.1:${port}/")`);
  const [{ headers }] = await asked;
  assert.equal(headers.cookie, undefined);
  stranger.closeAllConnections();

  assert.equal(await desktop.quit(), 0, desktop.log);
  await machine.untilQuiet();
});

test("the conversation survives its daemon, and the daemon its desktop", async (context) => {
  const machine = await TestMachine.open(context);
  const desktop = machine.start();
  const page = await machine.page();
  await page.holds(shows("Signed in"));
  const first = await daemonOf(page);
  const isKnown = `fetch("/__quillmoor_account/session").then((answer) => answer.ok)`;
  assert.equal(await page.evaluate(isKnown), true);
  end(first);
  await write(page, "Are you there?");
  await page.holds(shows("Connection lost"));
  await page.holds(shows('I have read "Are you there?"'));
  assert.equal(await page.evaluate(`document.body.innerText.split("Are you there?").length`), 3);
  const second = await daemonOf(page);
  assert.notEqual(second, first);
  await page.holds(isKnown);

  desktop.signal("SIGKILL");
  await desktop.ended;
  const next = machine.start();
  const reopened = await machine.page();
  await reopened.holds(shows("Are you there?"));
  assert.equal(await daemonOf(reopened), second);
  assert.equal(await next.quit(), 0, next.log);
  await machine.untilQuiet();
});

test("a second launch hands its link over and touches nothing", async (context) => {
  const machine = await TestMachine.open(context);
  const desktop = machine.start();
  const page = await machine.page();
  await page.holds(shows("Connected"));
  const database = () => readFileSync(join(machine.profile, "quillmoor-desktop.sqlite"));
  const before = database();
  const second = machine.start("quillmoor://pair/x");
  assert.equal(await second.ended, 0, second.log);
  await page.holds(shows("quillmoor://pair/x"));
  assert.deepEqual(database(), before);
  assert.equal(await desktop.quit(), 0, desktop.log);
});

test("whoever quits in the middle of a turn is asked, but not when they log out", async (context) => {
  const machine = await TestMachine.open(context, { turnMs: 3000 });
  const desktop = machine.start();
  const page = await machine.page();
  await write(page, "Take your time");
  await page.holds(shows("Helper is working"));
  desktop.signal("SIGINT");
  await page.click("button", "Keep Running in Background");
  await page.holds(shows("I have read"));

  // The next launch brings the window back.
  assert.equal(await machine.start().ended, 0);
  await write(page, "Once more");
  await page.holds(shows("Helper is working"));
  assert.equal(await desktop.quit(), 0, desktop.log);
  await machine.untilQuiet();
});

test("quitting waits for no connection that never asked for anything", async (context) => {
  const machine = await TestMachine.open(context);
  const desktop = machine.start();
  const page = await machine.page();
  await page.holds("document.readyState === 'complete' && location.port !== ''");
  const idle = connect(Number(new URL(await page.evaluate<string>("location.href")).port), "127.0.0.1");
  await once(idle, "connect");
  assert.equal(await desktop.quit(), 0, desktop.log);
  await machine.untilQuiet();
});

test("a desktop that quits while its daemon starts leaves none behind", async (context) => {
  const machine = await TestMachine.open(context, { startMs: 2000 });
  const desktop = machine.start();
  // The desktop and its engine are there first.
  await until("daemon", () => machine.daemons()[0]);
  assert.equal(await desktop.quit(), 0, desktop.log);
  assert.doesNotMatch(desktop.log, /^ +at /m);
  await machine.untilQuiet();
});

test("a thin desktop quits while its server says nothing", async (context) => {
  const machine = await TestMachine.open(context);
  const server = await RemoteServer.start();
  context.after(() => server.close());
  server.silent = true;
  const desktop = machine.start(`--server-url=${server.origin}`);
  await until("request", () => server.requests[0]);
  assert.equal(await desktop.quit(), 0, desktop.log);
  await machine.untilQuiet();
});

test("a desktop that starts again at once waits for the daemon that is just closing", async (context) => {
  const machine = await TestMachine.open(context, { closeMs: 300 });
  for (let start = 1; start <= 3; start++) {
    const desktop = machine.start();
    await (await machine.page()).holds(CONNECTED);
    // Without a word to its daemon, which closes on its own beside the next start.
    desktop.signal("SIGKILL");
    await desktop.ended;
    for (const daemon of machine.daemons()) process.kill(daemon, "SIGTERM");
  }
  const desktop = machine.start();
  await (await machine.page()).holds(CONNECTED);
  assert.equal(await desktop.quit(), 0, desktop.log);
  await machine.untilQuiet();
});

test("after an update, exactly one new daemon takes the place of the one that ends", async (context) => {
  const machine = await TestMachine.open(context);
  const desktop = machine.start();
  const page = await machine.page();
  await page.holds(CONNECTED);
  const [old] = machine.daemons();
  machine.install({ turnMs: 1 });
  end(old!);
  await page.holds(`!(${CONNECTED})`);
  await page.holds(CONNECTED);
  const now = machine.daemons();
  assert.equal(now.length, 1);
  // The next poll of the relay's status finds it good.
  await page.evaluate("quillmoorDesktop.relay.invoke('status')");
  assert.deepEqual(machine.daemons(), now);
  assert.equal(await desktop.quit(), 0, desktop.log);
});

test("a person signs in at a server in a window of its own, and the page talks to it", async (context) => {
  const machine = await TestMachine.open(context);
  const server = await RemoteServer.start();
  context.after(() => server.close());
  const desktop = machine.start();
  const workbench = await machine.page();
  await workbench.holds("document.readyState === 'complete' && 'quillmoorDesktop' in window");
  await workbench.evaluate(`void quillmoorDesktop.servers.prepare("sign-in", "${server.origin}").then((connection) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = ({ data }) => {
      if (data.type === "open") port1.postMessage("Good morning");
      else document.title = JSON.stringify(data);
    };
    postMessage({ type: "quillmoor:connect-desktop-server", ...connection }, location.origin, [port2]);
  })`);
  const signIn = await machine.page(/__quillmoor_auth/, "server-*");
  await signIn.click("button", "Sign in");
  await workbench.holds(`document.title === '{"type":"message","data":"Good morning"}'`);
  assert.equal(server.requests.includes("GET /"), false);
  assert.equal(await desktop.quit(), 0, desktop.log);
  await machine.untilQuiet();
});
