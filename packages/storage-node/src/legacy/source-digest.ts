import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import type { DatabaseSync, SQLOutputValue } from "node:sqlite";
import { encodeBase64 } from "@quillmoor/encoding/digests";
import { quoteIdentifier } from "@quillmoor/sql/tables";
import { withReadOnlyDatabase } from "@quillmoor/sqlite-node/connection";
import { SqliteLifecycleError } from "@quillmoor/sqlite-node/errors";
import { assertRecoveryState } from "@quillmoor/sqlite-node/recovery";

/** The signature of a store that has no file. */
export const ABSENT = "absent";

/** The signature of a store's own file: it changes with every change of its schema, its rows or its history. */
export function sourceDigest(path: string): string {
  assertRecoveryState(path);
  if (!existsSync(path)) {
    if (hasSidecars(path)) throw new SqliteLifecycleError("io", "Legacy Server database has orphaned sidecars");
    return ABSENT;
  }
  return readLegacyFile(path, (connection) => {
    // Somebody may still write the file; the digest is of one moment.
    connection.exec("BEGIN");
    return digest(connection);
  });
}

/** Leaves no sidecars beside a file that is no longer in use: they would outlive it when somebody deletes it. */
export function readLegacyFile<Result>(path: string, read: (connection: DatabaseSync) => Result): Result {
  return withReadOnlyDatabase(path, read, { atRest: true });
}

export function hasSidecars(path: string): boolean {
  return ["-wal", "-shm", "-journal"].some((suffix) => existsSync(path + suffix));
}

/** SHA-256 over schema and rows, the same for every copy of a database however its pages lie. */
export function digest(connection: DatabaseSync): string {
  // The order of the keys leads all over the file: with the small default cache its pages would be read many times.
  connection.exec("PRAGMA cache_size=-65536");
  const objects = connection
    .prepare("SELECT type, name, sql FROM sqlite_master WHERE name NOT LIKE 'sqlite_%' ORDER BY type, name")
    .all();
  const tables = objects.filter(({ type }) => type === "table").map(({ name }) => String(name));
  const hash = createHash("sha256").update(JSON.stringify(objects));
  const hashTable = (table: string) => {
    hash.update(table);
    for (const row of encodedRows(connection, table)) hash.update(row);
  };
  tables.filter((table) => table !== "schema_migrations").forEach(hashTable);
  if (tables.includes("schema_migrations")) hashTable("schema_migrations");
  return hash.digest("hex");
}

/** Each row as a line of JSON, in the order of the primary key. */
function* encodedRows(connection: DatabaseSync, table: string): Generator<string> {
  const key = connection.prepare("SELECT name FROM pragma_table_info(?) WHERE pk > 0 ORDER BY pk").all(table);
  const order = key.length > 0 ? key.map(({ name }) => quoteIdentifier(String(name))) : ["rowid"];
  const rows = connection.prepare(`SELECT * FROM ${quoteIdentifier(table)} ORDER BY ${order}`);
  const members = rows.columns().map(({ name }) => `${JSON.stringify(name)}:`);
  rows.setReadBigInts(true);
  rows.setReturnArrays(true);
  for (const row of rows.iterate() as Iterable<unknown> as Iterable<SQLOutputValue[]>) {
    yield `{${row.map((value, column) => members[column] + encoded(value)).join(",")}}\n`;
  }
}

function encoded(value: SQLOutputValue): string {
  if (typeof value === "bigint") return `{"bigint":"${value}"}`;
  if (value instanceof Uint8Array) return `{"bytes":"${encodeBase64(value)}"}`;
  return JSON.stringify(value);
}
