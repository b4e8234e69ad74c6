// Messages that ask for a turn, from many senders at once, held against raw SQL that reads and writes the same rows.
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { rawDirectMessage } from "@quillmoor/access-control/testing/raw-direct-message";
import { reportRatio } from "@quillmoor/encoding/testing/compared-times";
import { openConnection } from "@quillmoor/sqlite-node/connection";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { SERVER_DATABASE } from "@quillmoor/storage-node/server-directory";
import { createDirectory, TestServer } from "./testing/test-server.ts";

const MESSAGES = 400;
const SENDERS = 32;
const ROUNDS = 10;

const cleanUps: (() => void)[] = [];
const directory = createDirectory({ after: (cleanUp) => cleanUps.push(cleanUp) });
const before = await TestServer.start(directory);
const people = await before.introduce();
await before.network.close();
const copy = createDirectory({ after: (cleanUp) => cleanUps.push(cleanUp) }, directory);
const raw = openConnection(join(copy, SERVER_DATABASE));
const sendRaw = rawDirectMessage(nodeSqlDatabase(raw), people.ann.actorId, people.helperId);
const server = await TestServer.start(directory);

async function sendAll(): Promise<void> {
  let left = MESSAGES;
  const keepSending = async () => {
    while (left > 0) {
      left -= 1;
      await server.send(people, { key: randomUUID() });
    }
  };
  await Promise.all(Array.from({ length: SENDERS }, keepSending));
}

function sendAllRaw(): void {
  for (let count = 0; count < MESSAGES; count += 1) sendRaw();
}

async function rate(action: () => unknown): Promise<number> {
  const start = performance.now();
  await action();
  return (MESSAGES * 1000) / (performance.now() - start);
}

let [best, bestRaw] = [0, 0];
for (let round = 0; round < ROUNDS; round += 1) {
  bestRaw = Math.max(bestRaw, await rate(sendAllRaw));
  best = Math.max(best, await rate(sendAll));
}
reportRatio(
  { what: "a message from send to turn", plainly: "the bare work", ratio: bestRaw / best, limit: 2 },
  `${best.toFixed(0)} a second, raw SQL ${bestRaw.toFixed(0)}`,
);

await server.network.close();
raw.close();
for (const cleanUp of cleanUps) cleanUp();
