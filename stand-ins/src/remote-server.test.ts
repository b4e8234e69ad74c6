import assert from "node:assert/strict";
import { test } from "node:test";
import { WebSocket } from "ws";
import { RemoteServer } from "./remote-server.ts";

test("whoever has signed in gets back what they send, and nobody else gets in", async (context) => {
  const server = await RemoteServer.start();
  context.after(() => server.close());
  const probe = (cookie = "") => fetch(`${server.origin}/appserver`, { headers: { cookie } });
  const connect = async (cookie: string) => {
    const socket = new WebSocket(`${server.origin.replace("http", "ws")}/appserver`, {
      origin: server.origin,
      headers: { cookie },
    });
    const answer = Promise.withResolvers<string>();
    socket.on("open", () => socket.send("hello"));
    socket.on("message", (data) => answer.resolve(String(data)));
    socket.on("error", (error) => answer.resolve(error.message));
    return answer.promise;
  };

  assert.equal((await probe()).status, 401);
  const signedIn = await fetch(`${server.origin}/__quillmoor_auth/`, { method: "POST", redirect: "manual" });
  const cookie = signedIn.headers.get("set-cookie")?.split(";")[0] ?? "";
  assert.deepEqual([signedIn.status, signedIn.headers.get("location")], [303, "/"]);
  const known = await probe(cookie);
  assert.deepEqual([known.status, await known.json()], [426, { error: "WebSocket upgrade required" }]);
  assert.equal(await connect(cookie), "hello");
  assert.match(await connect("session=guessed"), /401/);

  server.refusal = 403;
  assert.match(await connect(cookie), /403/);
});
