import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer, type RequestListener, request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { createAccountRouteProxy } from "./account-route-proxy.ts";
import { createWorkbenchStaticServer } from "./workbench-static-server.ts";

/** The port of a workbench whose account service answers like `service`, or is not attached. */
async function openWorkbench(context: TestContext, service?: RequestListener): Promise<number> {
  const root = mkdtempSync(join(tmpdir(), "quillmoor-account-"));
  const socketPath = join(root, "account.sock");
  const account = createServer(service);
  if (service) await once(account.listen(socketPath), "listening");
  const accountService = createAccountRouteProxy(() => (service ? socketPath : undefined));
  const server = await createWorkbenchStaticServer({ root, accountService });
  context.after(async () => {
    await server.close();
    account.close();
    account.closeAllConnections();
    rmSync(root, { recursive: true });
  });
  return (await server.listen()).port;
}

const UNAVAILABLE = '{"error":"account_unavailable"}';

test("the account service gets a request as it came, and its answer goes back as it is", async (context) => {
  const port = await openWorkbench(context, async (asked, response) => {
    const { method, url, headers } = asked;
    response.writeHead(201, "Made", ["set-cookie", "a=1", "set-cookie", "b=2", "x-service", "account"]);
    response.end(JSON.stringify([method, url, headers.cookie, headers.host, await text(asked)]));
  });
  const asked = request({ port, path: "/__quillmoor_account/a%20b?c=%2F", method: "POST", headers: { cookie: "q=1" } });
  asked.write("first ");
  asked.end("second");
  const [reply] = await once(asked, "response");
  assert.deepEqual(
    [reply.statusCode, reply.headers["x-service"], reply.headers["set-cookie"]],
    [201, "account", ["a=1", "b=2"]],
  );
  const seen = ["POST", "/__quillmoor_account/a%20b?c=%2F", "q=1", `localhost:${port}`, "first second"];
  assert.deepEqual(JSON.parse(await text(reply)), seen);
});

test("account routes answer 503 as long as nobody serves them, also a form that is still on its way", async (context) => {
  const detached = await openWorkbench(context);
  const failing = await openWorkbench(context, (asked) => asked.socket.destroy());
  for (const port of [detached, failing]) {
    const form = request({ port, path: "/setup", method: "POST" });
    form.write("name=");
    const [reply] = await once(form, "response");
    assert.deepEqual(
      [reply.statusCode, reply.headers["cache-control"], await text(reply)],
      [503, "no-store", UNAVAILABLE],
    );
    form.destroy();
  }
});

test("an answer that breaks off breaks off in the browser too", async (context) => {
  const port = await openWorkbench(context, (_, response) => {
    response.writeHead(200, { "content-length": 10 }).write("half", () => response.destroy());
  });
  const [reply] = await once(request({ port, path: "/__quillmoor_auth/" }).end(), "response");
  await assert.rejects(text(reply), { code: "ECONNRESET" });
});

test("a browser can send all of its request after the answer, as it does before it hears that", async (context) => {
  const port = await openWorkbench(context, (_, response) => response.writeHead(413).end());
  const asked = request({ port, path: "/__quillmoor_account/picture", method: "POST" });
  asked.on("error", () => {}); // The workbench closes right after the answer.
  asked.end(Buffer.alloc(30_000_000));
  const [[reply]] = await Promise.all([once(asked, "response"), once(asked, "finish")]);
  assert.equal(reply.statusCode, 413);
});

test("a browser that leaves takes its request along", async (context) => {
  const [arrived, gone] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const port = await openWorkbench(context, ({ socket }) => {
    socket.once("close", gone.resolve);
    arrived.resolve();
  });
  const asked = request({ port, path: "/__quillmoor_assets/big" }).end();
  asked.on("error", () => {});
  await arrived.promise;
  asked.destroy();
  await gone.promise;
});
