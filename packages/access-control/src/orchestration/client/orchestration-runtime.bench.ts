// The orchestration storage in its worker, held against a bare worker port and raw SQL on the same file.
import { statSync } from "node:fs";
import { Worker } from "node:worker_threads";
import { bestTime, reportRatio } from "@quillmoor/encoding/testing/compared-times";
import { openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import { openOrchestrationRuntimeCompanion } from "./orchestration-runtime-companion.ts";

const THREADS = 100_000;

/**
 * openTestServerFile expects a test context with an after hook; with no test runner here, its
 * clean-ups are collected and run by hand at the end.
 */
const cleanUps: (() => void)[] = [];
const { database, location, clock } = openTestServerFile({ after: (cleanUp) => cleanUps.push(cleanUp) });
database.exec(`
  INSERT INTO actor_execution_requests (id, requester_id, requester_generation, target_id, target_generation,
    binding_epoch, thread_id, mode, state, created_at, updated_at)
  VALUES ('request', 'a', 1, 'b', 1, 1, 'thread', 'queue', 'accepted', 0, 0)`);

/** Answers a message by running one prepared statement. */
const bare = new Worker(
  `const { parentPort, workerData } = require("node:worker_threads");
   const { DatabaseSync } = require("node:sqlite");
   const update = new DatabaseSync(workerData).prepare(
     "UPDATE actor_execution_requests SET state = ?, updated_at = ? WHERE id = ?");
   parentPort.on("message", ({ state, now, id }) => parentPort.postMessage(update.run(state, now, id).changes));`,
  { eval: true, workerData: location },
);
const storage = openOrchestrationRuntimeCompanion(location);
// The start is awaited so that the worker's loading stays out of the first measurement.
await storage.start();

let now = 0;
/**
 * The state flips with each call: the row begins as accepted, so now = 1 asks for queued, now = 2
 * for accepted again. Both contenders draw from the one counter, so neither repeats the state that
 * the other wrote last.
 */
const change = () => {
  now += 1;
  return {
    id: "request",
    state: now % 2 ? "queued" : "accepted",
    reason: null,
    queueId: null,
    turnId: null,
    now,
  } as const;
};
/**
 * The bare worker's replies carry no id, so a call must settle before the next one starts; two at
 * once would both resolve with the first reply.
 */
const rawUpdate = () =>
  new Promise((resolve) => {
    bare.once("message", resolve);
    bare.postMessage(change());
  });
await report("a changed request", 300, () => storage.updateExecution(change()), rawUpdate, 1.5);

/**
 * This change is applied once before the file is measured. The hundred repeats differ from it only
 * in their time, so growth of the WAL file shows what a change to nothing costs.
 */
const same = change();
await storage.updateExecution(same);
const written = statSync(`${location}-wal`).size;
for (let count = 0; count < 100; count += 1) await storage.updateExecution({ ...same, now: count });
console.log(`100 unchanged requests: ${statSync(`${location}-wal`).size - written} bytes written`);

/**
 * The quiet time has to be taken before fillThreads runs, since the rows it adds stay in the
 * database.
 */
const work = () => storage.work(clock.time);
const quiet = await bestTime(100, work);
fillThreads();
const busy = await bestTime(100, work);
reportRatio(
  { what: `due work beside ${THREADS} finished threads`, plainly: "without them", ratio: busy / quiet, limit: 1.5 },
  `${busy.toFixed(3)} ms`,
);

/**
 * The yardstick for targets: reading the thread ids of both tables in full, on this thread and
 * without a worker.
 */
const views = database.prepare("SELECT thread_id FROM quillmoor_orchestration_runtime_views");
const relations = database.prepare("SELECT thread_id FROM quillmoor_thread_relations");
for (const includeTerminal of [false, true]) {
  await report(
    `targets among ${THREADS} threads, ${includeTerminal ? "all of them" : "none running"}`,
    1,
    () => storage.targets(includeTerminal, clock.time),
    () => [views.all(), relations.all()],
    2,
  );
}

await storage.close();
await bare.terminate();
for (const cleanUp of cleanUps) cleanUp();

async function report(
  what: string,
  times: number,
  ours: () => unknown,
  raw: () => unknown,
  limit: number,
): Promise<void> {
  // The elements are evaluated in order, so the raw runs end before the storage's begin. With 0.10
  // ms raw and 0.14 ms through the storage the ratio is 1.4, within a limit of 1.5.
  const [rawTime, ourTime] = [await bestTime(times, raw), await bestTime(times, ours)];
  reportRatio({ what, plainly: "the bare work", ratio: ourTime / rawTime, limit }, `${ourTime.toFixed(3)} ms`);
}

function fillThreads(): void {
  // The recursion starts at 1 and adds a row while i is below THREADS, so it ends with exactly
  // THREADS rows.
  const ids = `WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${THREADS})`;
  // One transaction spares a commit per statement. The views take their ids from the relations
  // just inserted, so each thread has a row in both tables.
  database.exec(`
    BEGIN;
    INSERT INTO quillmoor_thread_relations (thread_id, server_id, driver_kind, owner_actor_id, visibility,
      runtime_status, updated_at_ms)
    ${ids} SELECT lower(hex(randomblob(16))), 'server', 'engine', 'owner', 'visible', 'idle', 0 FROM n;
    INSERT INTO quillmoor_orchestration_runtime_views (thread_id, state, updated_at_ms)
    SELECT thread_id, 'completed', 0 FROM quillmoor_thread_relations;
    COMMIT`);
}
