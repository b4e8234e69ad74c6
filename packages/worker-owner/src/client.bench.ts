// A call through the owner against a bare message port that echoes the same records.
import { Worker } from "node:worker_threads";
import { reportRatio } from "@quillmoor/encoding/testing/compared-times";
import type { FixtureMethods } from "./client.fixture.ts";
import { WorkerOwner } from "./client.ts";

const CALLS = 20_000;
const ROUNDS = 7;
const record = { id: "thread-17", title: "A conversation", revision: 12, members: ["one", "two", "three"] };

const { owner } = await WorkerOwner.open<FixtureMethods>(new URL("./client.fixture.ts", import.meta.url), {
  name: "Bench",
  workerData: {},
});

const port = new Worker(
  `const { parentPort } = require("node:worker_threads");
  parentPort.on("message", ({ id, args }) => parentPort.postMessage({ id, value: args[0] }));`,
  { eval: true },
);
/**
 * Answers carry ids, but the port keeps the order of its messages, so the oldest waiting call is
 * the one that is answered.
 */
const waiting: ((value: unknown) => void)[] = [];
port.on("message", ({ value }) => waiting.shift()!(value));
let lastId = 0;
function bareCall(value: unknown): Promise<unknown> {
  return new Promise((resolve) => {
    waiting.push(resolve);
    lastId += 1;
    port.postMessage({ id: lastId, method: "echo", args: [value] });
  });
}

async function measure(call: (value: unknown) => Promise<unknown>, inFlight: number): Promise<number> {
  const start = performance.now();
  let left = CALLS;
  // All loops share one counter and lower it before they wait, so together they make exactly CALLS
  // calls whatever their number.
  const callInTurn = async () => {
    while (left > 0) {
      left -= 1;
      await call(record);
    }
  };
  await Promise.all(Array.from({ length: inFlight }, callInTurn));
  // Milliseconds for the whole run become microseconds per call: 100 ms over 20,000 calls give 5.
  return ((performance.now() - start) * 1000) / CALLS;
}

for (const inFlight of [1, 256]) {
  const bare: number[] = [];
  const owned: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // The two take turns in each round, so a slow spell of the machine is likely to touch both;
    // the best round of each is then compared.
    bare.push(await measure(bareCall, inFlight));
    owned.push(await measure((value) => owner.call.echo(value), inFlight));
  }
  const [bareBest, ownedBest] = [Math.min(...bare), Math.min(...owned)];
  reportRatio(
    {
      what: `calls with ${inFlight} in flight`,
      plainly: "a bare message port",
      ratio: ownedBest / bareBest,
      limit: 1.25,
    },
    `${ownedBest.toFixed(1)} µs against ${bareBest.toFixed(1)} µs`,
  );
}
await owner.close();
// This worker was never unreferenced and still listens, so it would keep the process from ending.
await port.terminate();
