import assert from "node:assert/strict";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer, type IncomingHttpHeaders } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import type { DrivenPage } from "@quillmoor/stand-ins/engine-driver";
import { end, TestMachine } from "../testing/test-machine.ts";

async function write(page: DrivenPage, text: string): Promise<void> {
  await page.focus("textbox", "Message to Helper");
  await page.write(text);
  await page.pressEnter();
}

const shows = (text: string) => `document.body.innerText.includes(${JSON.stringify(text)})`;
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
  const cookies = `fetch("/__quillmoor_account/session").then((answer) => answer.status)`;
  assert.equal(await page.evaluate(cookies), 200);
  end(first);
  await write(page, "Are you there?");
  await page.holds(shows("Connection lost"));
  const lostAt = performance.now();
  await page.holds(`!${shows("Connection lost")}`);
  assert.ok(performance.now() - lostAt < 5000);
  await page.holds(shows('I have read "Are you there?"'));
  assert.equal(await page.evaluate(`document.body.innerText.split("Are you there?").length`), 3);
  const second = await daemonOf(page);
  assert.notEqual(second, first);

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

test("quitting in the middle of a turn is asked about, but only once", async (context) => {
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
  desktop.signal("SIGINT");
  assert.equal(await desktop.ended, 0, desktop.log);
  await machine.untilQuiet();
});
