// A direct message that queues a turn, from the network side to the storage's worker and back, held against a bare
// worker that echoes what it gets after the same reads and writes.
import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { randomUUID } from "@quillmoor/encoding/digests";
import { reportRatio } from "@quillmoor/encoding/testing/compared-times";
import { attachServerDatabase } from "@quillmoor/storage-node/attach";
import { openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import { TestCollaboration } from "../../testing/test-collaboration.ts";

const SENDS = 200;
const ROUNDS = 15;

/**
 * The helper expects something with an after method, as a test has. The clean-ups are gathered
 * here and run at the end.
 */
const cleanUps: (() => void)[] = [];
const { location, clock } = openTestServerFile({ after: (cleanUp) => cleanUps.push(cleanUp) });
// The storage reads the wall clock.
clock.time = Date.now();
const network = attachServerDatabase(location);
const fixture = new TestCollaboration(network, clock);
const ann = fixture.human("Ann");
const helper = await fixture.boundBot("Helper");
fixture.grant(ann, helper.actorId, "message.send", "execution.queue");

/**
 * Works on the same file and the same two actors as the service, so both sides write to the same
 * tables.
 */
const bare = new Worker(new URL("./communication.bench.fixture.ts", import.meta.url), {
  workerData: { location, authorId: ann.actorId, receiverId: helper.actorId },
});

/**
 * A fresh key for each message keeps a send from being taken for a repeat of an earlier one.
 */
function message() {
  const execution = { mode: "queue" };
  return { targetActorId: helper.actorId, content: "Please go on", idempotencyKey: randomUUID(), execution };
}

const send = () => fixture.service.communicate(ann, "send", message());
const rawSend = () => {
  // The worker doesn't read the message. It is sent so that the bare side also pays for passing it
  // to the worker and back.
  bare.postMessage({ context: ann, method: "send", params: message() });
  return once(bare, "message");
};

/**
 * The smallest mean of the rounds counts, as other load on the machine mostly makes a round
 * longer. Infinity lets the first round set the value.
 */
let [ourTime, rawTime] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
for (let round = 0; round < ROUNDS; round += 1) {
  // The two sides take turns within each round, so that a slow spell is likely to hit both.
  rawTime = Math.min(rawTime, await meanTime(rawSend));
  ourTime = Math.min(ourTime, await meanTime(send));
}
reportRatio(
  { what: "a message that queues a turn", plainly: "the bare work", ratio: ourTime / rawTime, limit: 1.7 },
  `${ourTime.toFixed(3)} ms`,
);

// The users of the file stop first, then the connection closes, and the clean-ups come last.
await fixture.service.close();
await bare.terminate();
network.close();
for (const cleanUp of cleanUps) cleanUp();

async function meanTime(action: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  for (let count = 0; count < SENDS; count += 1) await action();
  return (performance.now() - start) / SENDS;
}
