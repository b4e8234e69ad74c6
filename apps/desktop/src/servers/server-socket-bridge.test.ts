import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { PageMessagePort } from "@quillmoor/desktop-runtime/testing/fake-ports";
import { openRemoteServer } from "../testing/open-remote-server.ts";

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
