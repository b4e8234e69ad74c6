import type { DatabaseSync } from "node:sqlite";
import { quoteIdentifier } from "@quillmoor/sql/tables";
import { SqliteLifecycleError } from "@quillmoor/sqlite-node/errors";
import { transaction } from "@quillmoor/sqlite-node/sql-database";
import { historyMismatch } from "../histories/history-mismatch.ts";
import { legacyFile } from "../server-directory.ts";
import type { ServerDataContract, ServerStoreId } from "../types.ts";
import { LEGACY_STORES } from "./migrations.ts";
import { verifySources } from "./receipts.ts";
import { sourceDigest } from "./source-digest.ts";
import { finishOperation, type LegacySource, prepareSources } from "./sources.ts";

/**
 * Takes over the rows of the stores' older files, once and all together. The files stay as they are; every later call
 * proves that nobody has written them since. "fresh" says that there was none.
 */
export function importServerData(
  database: DatabaseSync,
  directory: string,
  contract: ServerDataContract,
): "up-to-date" | "migrated" | "fresh" {
  const installation = database.prepare("SELECT contract_hash FROM quillmoor_server_installation").get();
  const imported = installation && verifySources(database, directory, String(installation.contract_hash));
  const pending = LEGACY_STORES.filter((store) => !imported?.has(store));
  if (pending.length === 0) {
    recordInstallation(database, contract);
    return "up-to-date";
  }
  const sources = prepareSources(directory, pending);
  withAttached(database, sources, () =>
    transaction(database, () => {
      database.exec("PRAGMA defer_foreign_keys=ON");
      for (const [position, source] of sources.entries()) {
        importSource(database, directory, source, aliasOf(position));
      }
      verifyReferences(database);
      recordInstallation(database, contract);
    }),
  );
  finishOperation(directory);
  return sources.some(({ snapshot }) => snapshot !== undefined) ? "migrated" : "fresh";
}

function recordInstallation(database: DatabaseSync, { productVersion, hash }: ServerDataContract): void {
  database
    .prepare(
      `INSERT INTO quillmoor_server_installation (singleton, product_version, contract_hash, completed_at)
       VALUES (1, ?, ?, ?)
       ON CONFLICT (singleton) DO UPDATE SET
         product_version = excluded.product_version,
         contract_hash = excluded.contract_hash,
         completed_at = excluded.completed_at`,
    )
    .run(productVersion, hash, Date.now());
}

function aliasOf(position: number): string {
  return `legacy_${position}`;
}

/** SQLite attaches and detaches only outside of transactions. */
function withAttached(database: DatabaseSync, sources: readonly LegacySource[], action: () => void): void {
  const attached: string[] = [];
  try {
    for (const [position, { working }] of sources.entries()) {
      if (working === undefined) continue;
      database.prepare(`ATTACH ? AS ${aliasOf(position)}`).run(working);
      attached.push(aliasOf(position));
    }
    action();
  } finally {
    for (const alias of attached.reverse()) database.exec(`DETACH ${alias}`);
  }
}

function importSource(database: DatabaseSync, directory: string, source: LegacySource, alias: string): void {
  const { store, signature, snapshot = "", history } = source;
  const counts: Record<string, number> = {};
  if (source.working !== undefined) {
    for (const table of legacyTables(database, alias)) {
      counts[table] = copyTable(database, store, alias, table);
    }
  }
  if (sourceDigest(legacyFile(directory, store)) !== signature) {
    throw new SqliteLifecycleError("busy", "A legacy Server writer is still active");
  }
  database
    .prepare(
      `INSERT INTO quillmoor_server_imports
         (source, source_digest, migration_history, row_counts, backup_path, imported_at)
       VALUES (?, ?, ?, ?, ?, ?)`,
    )
    .run(store, signature, history, JSON.stringify(counts), snapshot, Date.now());
}

/** The channels' changes come last: the triggers of the server database add to them while messages are copied. */
function legacyTables(database: DatabaseSync, alias: string): readonly string[] {
  return database
    .prepare(
      `SELECT name FROM ${alias}.sqlite_master
       WHERE type='table' AND name NOT LIKE 'sqlite_%' AND name<>'schema_migrations'
       ORDER BY name='${CHANNEL_CHANGES}', name`,
    )
    .all()
    .map(({ name }) => String(name));
}

const CHANNEL_CHANGES = "actor_channel_changes";

/** The server database has filled these itself, but clients go by what the older file says. */
const REPLACED_TABLES = ["actor_channel_identity", CHANNEL_CHANGES];

/** Returns the number of rows, which the server database now has exactly as they were. */
function copyTable(database: DatabaseSync, store: ServerStoreId, alias: string, name: string): number {
  const table = quoteIdentifier(name);
  const columns = database
    .prepare("SELECT name FROM pragma_table_info(?, ?) ORDER BY cid")
    .all(name, alias)
    .map((column) => quoteIdentifier(String(column.name)))
    .join(", ");
  if (REPLACED_TABLES.includes(name)) database.exec(`DELETE FROM main.${table}`);
  // Stores go by the order in which rows came.
  database.exec(`INSERT INTO main.${table} (${columns}) SELECT ${columns} FROM ${alias}.${table} ORDER BY rowid`);
  const count = (schema: string) => Number(database.prepare(`SELECT count(*) AS n FROM ${schema}.${table}`).get()?.n);
  const copied = count("main");
  const lost = database
    .prepare(`SELECT ${columns} FROM ${alias}.${table} EXCEPT SELECT ${columns} FROM main.${table}`)
    .get();
  if (copied !== count(alias) || lost !== undefined) {
    throw historyMismatch(`Server import verification failed (${store})`);
  }
  return copied;
}

/** The older files could not refer to each other's rows; from now on every reference must lead somewhere. */
function verifyReferences(database: DatabaseSync): void {
  const finds = (sql: string) => database.prepare(sql).get() !== undefined;
  if (finds("PRAGMA main.foreign_key_check")) throw historyMismatch("Server import contains broken references");
  if (finds("SELECT 1 FROM actors WHERE NOT EXISTS (SELECT 1 FROM actor_authority WHERE singleton = 1) LIMIT 1")) {
    throw historyMismatch("Server import is missing its Actor authority; refusing to generate a replacement identity");
  }
  const strangers = ["human_logins", "actor_members"].some((table) =>
    finds(`SELECT 1 FROM ${table} WHERE actor_id NOT IN (SELECT id FROM actors) LIMIT 1`),
  );
  if (strangers) throw historyMismatch("Server import refers to a missing Actor authority");
}
