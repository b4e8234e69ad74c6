// One model request from its reservation to its settlement in a ledger of a million, held against raw SQLite doing
// the same reads and writes in three transactions on the same connection.
import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { openModelGatewayStore } from "../open.ts";

const STORED_REQUESTS = 1_000_000;
const ACTORS = 1000;
const REQUESTS_PER_ROUND = 50;
/**
 * Months count from zero, so 11 is December. It has to agree with the period '2026-12' written out
 * in the raw statements.
 */
const NOW = Date.UTC(2026, 11, 15);

const directory = mkdtempSync(join(tmpdir(), "quillmoor-gateway-bench-"));
/**
 * The clock stands still, so each measured request falls into the same month as the last twelfth
 * of the stored ones.
 */
const gateway = openModelGatewayStore(join(directory, "gateway.sqlite"), () => NOW);
try {
  // What the disk takes for each commit would hide all else.
  gateway.db.exec("PRAGMA synchronous = OFF");
  storeRequests(gateway.db);
  // Wide enough that no reservation is refused: at 900 tokens a request, the monthly budget lasts
  // for about a billion of them.
  gateway.configure("*", { monthlyTokens: 10 ** 12, requestTokens: 1000, concurrency: 1000 }, 0, "admin");
  gateway.bind("thread", "actor 1");
  const raw = rawRequest(gateway.db, "thread");
  await reportComparedTimes(
    `${REQUESTS_PER_ROUND} requests reserved, dispatched and finished among ${STORED_REQUESTS}`,
    () => {
      // Each request takes three transactions, so a round makes 150 commits on either side.
      for (let count = 0; count < REQUESTS_PER_ROUND; count += 1) {
        const { id } = gateway.reserve("thread", "model");
        gateway.dispatched(id, "credential");
        gateway.finish(id, 900);
      }
    },
    () => {
      for (let count = 0; count < REQUESTS_PER_ROUND; count += 1) raw();
    },
    "the same reads and writes in raw SQLite",
    1.25,
  );
} finally {
  // Closed before the directory goes, since some platforms refuse to delete an open file.
  gateway.close();
  rmSync(directory, { recursive: true, force: true });
}

/** A year of requests by every actor; one in a thousand was never finished. */
function storeRequests(database: SqlDatabase): void {
  // The period comes from integer division: number 0 gives 2026-01 and 999999 gives 1 + 11, so
  // 2026-12. The 1009 shares no factor with the 1000 actors, which spreads the unfinished requests
  // over them; with 1000 they would all belong to actor 0. The 5000 threads are a multiple of the
  // actors, so each thread keeps to one actor.
  database.exec(`
    WITH RECURSIVE numbers (number) AS (
      SELECT 0 UNION ALL SELECT number + 1 FROM numbers WHERE number < ${STORED_REQUESTS - 1}
    )
    INSERT INTO gateway_requests (id, actor, thread, model, period, reserved, actual, state, created_at, updated_at)
    SELECT 'request ' || number, 'actor ' || (number % ${ACTORS}), 'thread ' || (number % 5000), 'model',
      printf('2026-%02d', 1 + number * 12 / ${STORED_REQUESTS}), 1000, iif(number % 1009 = 0, NULL, 900),
      iif(number % 1009 = 0, 'unknown', 'settled'), number, number
    FROM numbers`);
}

/**
 * Prepares the statements once and returns a function that runs them, so preparing stays outside
 * the measured time. The thread must have been bound before the function is called, as its sponsor
 * is read without a test for a missing row.
 */
function rawRequest(database: SqlDatabase, thread: string): () => void {
  const head = database.prepare(`
    SELECT execution.* FROM gateway_execution_heads AS head JOIN gateway_executions AS execution
      ON execution.id = head.execution
    WHERE head.thread = ?`);
  const sponsor = database.prepare<{ actor: string }>("SELECT actor FROM gateway_sponsors WHERE thread = ?");
  const contribution = database.prepare("SELECT 1 FROM gateway_contributions WHERE actor = ? LIMIT 1");
  const used = database.prepare(
    "SELECT sum(actual) FROM gateway_requests WHERE actor = ? AND period = ? AND state = 'settled'",
  );
  const held = database.prepare(`
    SELECT sum(reserved), count(*) FROM gateway_requests
    WHERE actor = ? AND period = ? AND state IN ('reserved', 'dispatched', 'unknown')`);
  const unresolved = database.prepare(`
    SELECT count(*) FROM gateway_requests WHERE actor = ? AND state IN ('reserved', 'dispatched', 'unknown')`);
  const limit = database.prepare("SELECT * FROM gateway_limits WHERE actor = ?");
  const personalLimit = database.prepare("SELECT * FROM gateway_personal_limits WHERE actor = ?");
  const insert = database.prepare(`
    INSERT INTO gateway_requests (id, actor, thread, model, period, reserved, state, created_at, updated_at)
    VALUES (?, ?, ?, 'model', '2026-12', 1000, 'reserved', ?, ?)`);
  const find = database.prepare("SELECT actor, thread, execution, state, actual FROM gateway_requests WHERE id = ?");
  const dispatch = database.prepare(`
    UPDATE gateway_requests SET state = 'dispatched', credential = 'credential', updated_at = ? WHERE id = ?`);
  const settle = database.prepare(`
    UPDATE gateway_requests SET state = 'settled', actual = 900, updated_at = ? WHERE id = ?`);
  return () => {
    const id = randomUUID();
    // Takes the write lock at the start, before the reads, so that what they find still holds at
    // the insert. This first transaction matches reserve.
    database.exec("BEGIN IMMEDIATE");
    head.get(thread);
    const { actor } = sponsor.get(thread)!;
    contribution.get(actor);
    used.get(actor, "2026-12");
    held.get(actor, "2026-12");
    unresolved.get(actor);
    limit.get(actor);
    // A second read for the limit that holds for everybody, which the bench has configured; the
    // actor has none of its own.
    limit.get("*");
    personalLimit.get(actor);
    insert.run(id, actor, thread, NOW, NOW);
    database.exec("COMMIT");
    // The counterpart of dispatched: find the request, look for a contribution, mark it as sent.
    database.exec("BEGIN IMMEDIATE");
    find.get(id);
    // Stands for the look-up of the credential's provider. It finds no row, as the bench
    // contributes nothing.
    contribution.get("credential");
    dispatch.run(NOW, id);
    database.exec("COMMIT");
    // The counterpart of finish, which reads the state before it settles.
    database.exec("BEGIN IMMEDIATE");
    find.get(id);
    settle.run(NOW, id);
    database.exec("COMMIT");
  };
}
