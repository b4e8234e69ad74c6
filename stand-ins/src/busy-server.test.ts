import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { randomNumbers } from "@quillmoor/encoding/testing/random-numbers";
import { type Crowd, gatherCrowd, readReceipts } from "./testing/crowd.ts";
import { createDirectory, hostEvents, TestServer } from "./testing/test-server.ts";

/** How long its servers live, all together. */
const SECONDS = Number(process.env.QUILLMOOR_LOAD_SECONDS ?? 3);
const CROWD = 6;
const LIFE_MAX_MS = 2000;

test("whoever writes to a busy server that is killed again and again, each message is there once and has one turn", async (t) => {
  const directory = createDirectory(t);
  const first = await TestServer.start(directory);
  const crowd = await gatherCrowd(first.network, CROWD);
  await first.network.close();

  const random = randomNumbers(1);
  let kills = 0;
  for (let lived = 0; lived < SECONDS * 1000; kills += 1) {
    const life = random(LIFE_MAX_MS);
    lived += life;
    // Every other time only the server-core worker ends, and its process because of that.
    await runFor(life, directory, crowd, kills % 2 === 0 ? "SIGKILL" : "SIGTERM");
  }

  const server = await TestServer.start(directory);
  t.after(() => server.network.close());
  const { database } = server.network.collaboration;
  const open = database.prepare(`
    SELECT id FROM actor_execution_requests WHERE state IN ('accepted', 'transferring', 'queued')`);
  while (open.get()) {
    await server.deliver();
    server.host.startTurns();
  }

  const messages = database.prepare<{ id: string; content: string }>("SELECT id, content FROM actor_messages").all();
  const ids = new Map(messages.map(({ id, content }) => [content, id]));
  assert.equal(ids.size, messages.length, "no message is there twice");
  const receipts = readReceipts(directory);
  for (const { key, messageId } of receipts) assert.equal(ids.get(key), messageId);

  const done = new Set<string>();
  for (const event of hostEvents(directory)) {
    if (event.kind === "forgotten" || event.kind === "discarded") continue;
    const step = `${event.kind === "taken" ? "handed over" : "begun"}: ${event.requestId}`;
    assert.ok(!done.has(step), step);
    done.add(step);
  }
  const states = database
    .prepare<{ state: string; count: number }>(
      "SELECT state, count(*) AS count FROM actor_execution_requests GROUP BY state",
    )
    .all();
  t.diagnostic(
    JSON.stringify({
      kills,
      accepted: receipts.length,
      ...Object.fromEntries(states.map(({ state, count }) => [state, count])),
    }),
  );
  // There is one hand-over at a time, so each end of the server leaves at most one in doubt.
  const unconfirmed = states.find(({ state }) => state === "unknown")?.count ?? 0;
  assert.ok(unconfirmed <= kills);
});

async function runFor(milliseconds: number, directory: string, crowd: Crowd, signal: NodeJS.Signals): Promise<void> {
  const program = fileURLToPath(import.meta.resolve("./busy-server.fixture.ts"));
  const server = spawn(process.execPath, [program, directory, JSON.stringify(crowd)], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  const exit = once(server, "exit");
  await Promise.race([once(server.stdout, "data"), exit]);
  await pause(milliseconds);
  server.kill(signal);
  assert.deepEqual(await exit, [null, "SIGKILL"]);
}
