// Opening an up-to-date server directory, and a statement through a lease, against the bare work that each can't avoid.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { reportRatio } from "@quillmoor/encoding/testing/compared-times";
import { replacePrivateFile, syncDirectory } from "@quillmoor/private-files/private-files";
import { joinMigrations } from "@quillmoor/sqlite-node/schema";
import { borrowServerRepository } from "./repository.ts";
import { openServerDatabase } from "./server-database.ts";
import { SERVER_MIGRATIONS } from "./server-migrations.ts";

/**
 * Openings are timed one by one and compared by their median; reads are too short for that, so
 * each round times a whole batch.
 */
const OPENINGS = 200;
const READS = 20_000;
const ROUNDS = 25;

const schema = joinMigrations(SERVER_MIGRATIONS);
const directory = mkdtempSync(join(tmpdir(), "quillmoor-server-bench-"));
/**
 * This must be the file name that openServerDatabase uses, or the raw side would open an empty
 * database and fail at its UPDATE.
 */
const path = join(directory, "quillmoor-server.sqlite");

/**
 * In memory, so it costs the parsing and running of the schema but no disk access.
 */
function replaySchema(): void {
  const replayed = new DatabaseSync(":memory:");
  replayed.exec(schema);
  replayed.close();
}

/**
 * The raw side does by hand an owner file, WAL mode, a read of the stored schema, a replay, a
 * directory sync and one committed write.
 */
function openRaw(): DatabaseSync {
  replacePrivateFile(join(directory, "owner.json"), JSON.stringify({ pid: process.pid, claim: crypto.randomUUID() }));
  const connection = new DatabaseSync(path);
  connection.exec("PRAGMA journal_mode=WAL");
  connection.prepare("SELECT type, name, sql FROM sqlite_master ORDER BY type, name").all();
  replaySchema();
  syncDirectory(directory);
  connection.prepare("UPDATE quillmoor_server_installation SET completed_at = ?").run(Date.now());
  return connection;
}

async function openOwned() {
  // A program opens its directory once; here only the first opening replays the schema by itself.
  replaySchema();
  return await openServerDatabase(directory);
}

/**
 * The await takes both the plain connection and the owner's promise. Closing is handed back to the
 * caller, so it stays out of the measured time.
 */
async function time(open: () => unknown): Promise<{ elapsed: number; close: () => unknown }> {
  const start = performance.now();
  const opened = (await open()) as { close(): unknown };
  return { elapsed: performance.now() - start, close: () => opened.close() };
}

/**
 * Sorts the given array in place. For an even count it takes the upper middle: of 200 times, the
 * one at index 100.
 */
const median = (times: number[]) => times.sort((left, right) => left - right)[times.length >> 1]!;

async function benchOpening(): Promise<void> {
  const raw: number[] = [];
  const owned: number[] = [];
  for (let round = 0; round < OPENINGS; round += 1) {
    const openings = [
      { open: openRaw, times: raw },
      { open: openOwned, times: owned },
    ];
    // The sides swap places each round, so neither gains from always running second. The array is
    // new in each round, so reversing it in place doesn't carry over.
    for (const { open, times } of round % 2 ? openings : openings.reverse()) {
      const { elapsed, close } = await time(open);
      times.push(elapsed);
      // The directory admits one owner at a time, so this has to finish before the next opening.
      await close();
    }
  }
  const [ownedTime, rawTime] = [median(owned), median(raw)];
  reportRatio(
    {
      what: "opening a server directory",
      plainly: "the raw open, replay and writes",
      ratio: ownedTime / rawTime,
      limit: 1.5,
    },
    `${ownedTime.toFixed(1)} ms against ${rawTime.toFixed(1)} ms`,
  );
}

async function benchLease(): Promise<void> {
  const connection = new DatabaseSync(path);
  const owner = await openServerDatabase(directory);
  const sql = "SELECT version, name, checksum FROM schema_migrations WHERE version = ?";
  const raw = connection.prepare(sql);
  const lent = borrowServerRepository(owner).database.prepare(sql);
  const read = (statement: { get(version: number): unknown }) => {
    const start = performance.now();
    // Versions run from 1 to the number of migrations and then start again, so each read finds a
    // row in an up-to-date ledger.
    for (let count = 0; count < READS; count += 1) statement.get((count % SERVER_MIGRATIONS.length) + 1);
    return performance.now() - start;
  };
  // The fastest round counts, since other work on the machine can only add time.
  let [rawTime, lentTime] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  for (let round = 0; round < ROUNDS; round += 1) {
    rawTime = Math.min(rawTime, read(raw));
    lentTime = Math.min(lentTime, read(lent));
  }
  // Milliseconds per batch become microseconds per read: 40 ms for 20,000 reads is 2 µs.
  reportRatio(
    { what: "a keyed read through a lease", plainly: "the raw statement", ratio: lentTime / rawTime, limit: 1.1 },
    `${((lentTime * 1000) / READS).toFixed(2)} µs`,
  );
  connection.close();
  await owner.close();
}

// The first opening creates the database and is not timed; both benchmarks rely on finding it up
// to date.
try {
  await (await openServerDatabase(directory)).close();
  await benchOpening();
  await benchLease();
} finally {
  rmSync(directory, { recursive: true });
}
