import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buffer, text } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { endpointRelaySource } from "./endpoint-relay.ts";

const skip =
  process.platform === "win32" || spawnSync("python3", ["--version"]).status !== 0 ? "there is no python3" : false;

/** The relay, joined to a real socket. */
async function openRelay(context: TestContext) {
  const directory = mkdtempSync(join(tmpdir(), "relay-"));
  const path = join(directory, "socket");
  const server = createServer({ allowHalfOpen: true });
  const accepted = once(server, "connection");
  server.listen(path);
  await once(server, "listening");
  const relay = spawn("python3", ["-c", endpointRelaySource, path], { stdio: ["pipe", "pipe", "inherit"] });
  // Waited for from the start: it may end before its output is read.
  const exited = once(relay, "exit");
  context.after(() => {
    relay.kill();
    server.close();
    rmSync(directory, { recursive: true });
  });
  const [peer] = (await accepted) as [Socket];
  return { relay, peer, exited };
}

test("a short message passes at once, and the answer comes after the input has ended", { skip }, async (t) => {
  const { relay, peer, exited } = await openRelay(t);
  relay.stdin.write("question");
  assert.equal(String(await once(peer, "data")), "question");
  relay.stdin.end();
  await once(peer, "end");
  const answer = Buffer.alloc(3_000_000, "answer");
  peer.end(answer);
  assert.equal(answer.equals(await buffer(relay.stdout)), true);
  assert.deepEqual(await exited, [0, null]);
});

test("more than the peer can take at once arrives whole", { skip }, async (t) => {
  const { relay, peer } = await openRelay(t);
  const input = Buffer.alloc(3_000_000, "question");
  relay.stdin.end(input);
  assert.equal(input.equals(await buffer(peer)), true);
});

test("the answer of a peer that doesn't listen to the end is still passed on", { skip }, async (t) => {
  const { relay, peer, exited } = await openRelay(t);
  // What the relay can't pass on any more is no fault of this side.
  relay.stdin.on("error", () => {});
  relay.stdin.write(Buffer.alloc(3_000_000));
  await once(peer, "readable");
  peer.write("no", () => peer.destroy());
  assert.equal(await text(relay.stdout), "no");
  assert.deepEqual(await exited, [0, null]);
});
