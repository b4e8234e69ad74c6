/*
 * Measures what a managed open of an up-to-date store costs against a plain open that reads the
 * schema and replays it in memory. It first creates all stores, then times both ways on each of
 * them and reports the ratio of the two medians. Building the stores and joining their schema
 * texts happens outside the timed calls.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { reportRatio } from "@quillmoor/encoding/testing/compared-times";
import { openConnection } from "./connection.ts";
import { applyMigrations, prepareMigrations } from "./migrations.ts";
import { openManagedDatabase } from "./open.ts";
import { joinMigrations } from "./schema.ts";
import { transaction } from "./sql-database.ts";

const STORES = 200;
const TABLES = 30;

/** Each store has a schema of its own: a program opens a store once, so nothing may be known from the last time. */
function chainOf(store: number) {
  return Array.from({ length: TABLES }, (_, index) => ({
    version: index + 1,
    name: `table-${index + 1}`,
    sql: `CREATE TABLE s${store}_t${index} (
            id TEXT PRIMARY KEY, owner TEXT NOT NULL, revision INTEGER NOT NULL CHECK (revision > 0), body TEXT
          ) STRICT;
          CREATE INDEX s${store}_t${index}_owner ON s${store}_t${index}(owner, revision);`,
  }));
}

/**
 * The yardstick: it reads the stored schema and builds the expected one in a second database, but
 * compares nothing and reads no ledger.
 */
function openRaw(path: string, schema: string): void {
  const connection = new DatabaseSync(path);
  connection.exec("PRAGMA journal_mode=WAL");
  connection.prepare("SELECT type, name, sql FROM sqlite_master ORDER BY type, name").all();
  const replayed = new DatabaseSync(":memory:");
  replayed.exec(schema);
  replayed.close();
  connection.close();
}

function time(action: () => void): number {
  const start = performance.now();
  action();
  return performance.now() - start;
}

/**
 * Sorts the given array in place, which is harmless here because the order of the timings is no
 * longer needed. For 200 timings it takes index 100, the upper of the two middle values. An empty
 * array would give undefined despite the `!`.
 */
const median = (times: number[]) => times.sort((left, right) => left - right)[times.length >> 1]!;

const directory = mkdtempSync(join(tmpdir(), "quillmoor-open-"));
try {
  const stores = Array.from({ length: STORES }, (_, store) => {
    const migrations = chainOf(store);
    const path = join(directory, `${store}.sqlite`);
    const connection = openConnection(path);
    transaction(connection, () => applyMigrations(connection, prepareMigrations(migrations)));
    connection.close();
    return { path, migrations, schema: joinMigrations(migrations) };
  });
  const raw: number[] = [];
  const managed: number[] = [];
  for (const [index, { path, migrations, schema }] of stores.entries()) {
    // Both closures time the close as well as the open. At even indexes the reversed list puts the
    // managed open first, at odd ones the raw open.
    const openings = [
      () => raw.push(time(() => openRaw(path, schema))),
      () => managed.push(time(() => openManagedDatabase({ path, migrations }).database.close())),
    ];
    // Who comes second finds the file warm, so they take turns.
    for (const open of index % 2 ? openings : openings.reverse()) open();
  }
  // Medians keep a few slow openings from deciding the result. With 2 ms raw and 3 ms managed the
  // ratio is 1.5, exactly the limit.
  const [managedTime, rawTime] = [median(managed), median(raw)];
  reportRatio(
    {
      what: "opening an up-to-date store",
      plainly: "a raw open and one replay",
      ratio: managedTime / rawTime,
      limit: 1.5,
    },
    `${managedTime.toFixed(2)} ms`,
  );
} finally {
  rmSync(directory, { recursive: true });
}
