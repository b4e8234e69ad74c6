import assert from "node:assert/strict";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { type TestContext, test } from "node:test";
import { FakePort, PageMessageChannel, type PageMessagePort } from "@quillmoor/desktop-runtime/testing/fake-ports";
import { WebSocketServer } from "ws";
import { openRemoteServer } from "../testing/open-remote-server.ts";
import { ServerSocketBridge } from "./server-socket-bridge.ts";

/** A page with a connection to a server that knows the person. */
async function open(context: TestContext) {
  const opened = await openRemoteServer(context);
  await opened.signIn();
  const connection = await opened.prepare("attempt");
  const connect = () => opened.page.sendPort({ type: "quillmoor:connect-desktop-server", ...connection });
  return { ...opened, connection, connect };
}

/** What the page hears, until its port closes. */
async function lastWords(port: PageMessagePort): Promise<unknown[]> {
  if (!port.closed) await new Promise((resolve) => port.addEventListener("close", resolve));
  return port.messages.all;
}

test("texts go to the server and back until its end", async (context) => {
  const { server, connect } = await open(context);
  const port = connect();
  assert.deepEqual(await port.messages.next(), { type: "open" });
  port.postMessage("Good morning ☀");
  assert.deepEqual(await port.messages.next(), { type: "message", data: "Good morning ☀" });
  await server.close();
  assert.deepEqual((await lastWords(port)).slice(2), [{ type: "close" }]);
});

for (const [what, message] of [
  ["isn't a text", { text: "Good morning" }],
  ["is too long", "é".repeat(8 * 1024 * 1024 + 1)],
] as const) {
  test(`a message that ${what} ends the connection`, async (context) => {
    const port = (await open(context)).connect();
    await port.messages.next();
    port.postMessage(message);
    assert.deepEqual(await lastWords(port), [{ type: "open" }, { type: "error" }]);
  });
}

test("a message before the connection is open ends it", async (context) => {
  const { connect } = await open(context);
  const port = connect();
  port.postMessage("Too early");
  assert.deepEqual(await lastWords(port), [{ type: "error" }]);
});

test("a server that refuses the person revokes the connection", async (context) => {
  const { server, connect, connection, revoked } = await open(context);
  server.refusal = 401;
  assert.deepEqual(await lastWords(connect()), [{ type: "error" }]);
  assert.deepEqual(revoked, [connection]);
  server.refusal = null;
  assert.deepEqual(await lastWords(connect()), [{ type: "error" }]);
  assert.deepEqual(revoked, [connection, connection]);
});

test("a page that is loaded anew has no connection left", async (context) => {
  const { desktop, connect, revoked } = await open(context);
  const port = connect();
  await port.messages.next();
  desktop.servers.releaseRenderer();
  assert.deepEqual(await lastWords(port), [{ type: "open" }]);
  assert.deepEqual(await lastWords(connect()), [{ type: "error" }]);
  assert.equal(revoked.length, 1);
});

test("a server waits while its page is behind", async (context) => {
  const server = new WebSocketServer({ host: "127.0.0.1", port: 0 });
  context.after(() => server.close());
  await once(server, "listening");
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { port1: page, port2 } = new PageMessageChannel();
  page.start();
  const port = new FakePort(port2);
  const bridge = new ServerSocketBridge(port, () => {});
  context.after(() => bridge.close());
  bridge.open({ origin, cookie: "", userAgent: "" }, () => {});
  const [client] = await once(server, "connection");

  port.isBehind = true;
  client.send("first");
  assert.deepEqual([await page.messages.next(), await page.messages.next()], [{ type: "open" }, message("first")]);
  client.send("second");
  // By now, it would be here.
  await fetch(origin);
  assert.equal(page.messages.all.length, 2);
  port.isBehind = false;
  port.emit("caughtUp");
  assert.deepEqual(await page.messages.next(), message("second"));
});

const message = (data: string) => ({ type: "message", data });
