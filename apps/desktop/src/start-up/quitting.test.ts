import assert from "node:assert/strict";
import { once } from "node:events";
import { connect } from "node:net";
import { test } from "node:test";
import { RemoteServer } from "@quillmoor/stand-ins/remote-server";
import { TestMachine, until } from "../testing/test-machine.ts";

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
