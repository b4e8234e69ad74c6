// How soon a new request reaches the engine host beside thousands that got stuck, and what a pass costs beside
// everything that was ever delivered: held against its bare select.
import { bestTime, reportRatio } from "@quillmoor/encoding/testing/compared-times";
import type { ExecutionState } from "../../ledger/ledger-rows.ts";
import { openTwoSides } from "../../testing/test-collaboration.ts";

const cleanUps: (() => void | Promise<void>)[] = [];
/**
 * No test runner is at work here, so the clean-ups are collected and run by the last line.
 */
const sides = openTwoSides({ after: (cleanUp) => cleanUps.push(cleanUp) });
const { service, host, database, clock } = sides;
const ann = sides.human("Ann");
const helper = await sides.boundBot("Helper");
sides.grant(ann, helper.actorId, "message.send", "execution.queue");

/**
 * Rows after the given rowid sort first and the others follow, so a pass goes on where the last
 * one ended and wraps round. With 0, as measured here, that is plain rowid order.
 */
const select = database.prepare(`
  SELECT rowid, * FROM actor_execution_requests
  WHERE state IN ('accepted', 'transferring', 'queued', 'unknown', 'submitted')
    AND reason IS NOT 'submitted_receipt_missing'
  ORDER BY rowid <= ?, rowid LIMIT 32`);
await reportPass("an empty ledger");
// None of these states is in the select's list, so the 300,000 rows should cost a pass next to
// nothing.
for (const state of ["injected", "rejected", "cancelled"] as const) fill(state, 100_000);
await reportPass("300,000 settled requests");

const authorize = () => service.inputMode(inputId);
/**
 * Asked for only now, so that the passes measured above had no open request to deliver.
 */
const inputId = `actor-input:${ask()}`;
const reads = [
  "SELECT * FROM actor_execution_requests WHERE id = ?",
  "SELECT * FROM actor_run_bindings WHERE actor_id = ?",
  "SELECT * FROM actor_channel_execution_membership WHERE request_id = ?",
].map((sql) => database.prepare(sql));
const [rawTime, ourTime] = [
  await bestTime(1000, () => reads.map((read) => read.get("x"))),
  await bestTime(1000, authorize),
];
reportRatio(
  { what: "the engine asks for an input", plainly: "the bare reads", ratio: ourTime / rawTime, limit: 3.5 },
  `${(ourTime * 1000).toFixed(0)} µs`,
);

service.start();
/**
 * Waits are measured on the test clock, which has to follow real time while the service's own
 * timer starts the passes.
 */
const clockTimer = setInterval(() => {
  clock.time = Date.now();
}, 10);
clock.time = Date.now();
// The rows add up from round to round: the last one runs beside 12,000 stuck requests, 10,000 of
// them new.
for (const stuck of [0, 2000, 10_000]) {
  fill("unknown", stuck);
  const delays: number[] = [];
  for (let round = 0; round < 5; round += 1) delays.push(await delay());
  // The slowest of the five rounds counts, since a new request can just miss a pass.
  console.log(
    `a new request beside ${stuck} more stuck ones is handed over after ${Math.max(...delays).toFixed(0)} ms`,
  );
}
clearInterval(clockTimer);
for (const cleanUp of cleanUps) await cleanUp();

async function reportPass(beside: string): Promise<void> {
  const bare = await bestTime(200, () => select.all(0));
  const pass = await bestTime(200, () => service.pump(true));
  reportRatio(
    { what: `a pass beside ${beside}`, plainly: "its select", ratio: pass / bare, limit: 2 },
    `${(pass * 1000).toFixed(0)} µs`,
  );
}

async function delay(): Promise<number> {
  const taken = Promise.withResolvers<void>();
  // The hook has to be in place before the request exists, or a pass could hand it over unseen and
  // the promise would never settle.
  host.during("add", taken.resolve);
  const start = performance.now();
  ask();
  await taken.promise;
  return performance.now() - start;
}

function ask(): string {
  const execution = { mode: "queue" };
  const message = { targetActorId: helper.actorId, content: "Hello", idempotencyKey: crypto.randomUUID(), execution };
  return service.send(ann, message).requestId!;
}

function fill(state: ExecutionState, count: number): void {
  // The recursion yields its first row even for a count of 0, which the condition at the end
  // filters out again.
  database.exec(`
    WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${count})
    INSERT INTO actor_execution_requests (id, requester_id, requester_generation, target_id, target_generation,
      binding_epoch, thread_id, mode, state, created_at, updated_at)
    SELECT lower(hex(randomblob(16))), '${ann.actorId}', 1, '${helper.actorId}', 1, 1, 'thread', 'queue', '${state}', i, i
    FROM n WHERE ${count} > 0`);
}
