import type { SqlDatabase, SqlRow, SqlValue } from "@quillmoor/sql/contract";
import { withReadOnlyDatabase } from "@quillmoor/sqlite-node/connection";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { LEGACY_STORES } from "../legacy/migrations.ts";
import { openServerRepository } from "../repository.ts";
import { legacyFile } from "../server-directory.ts";

/** What columns of these names hold, where a constraint asks for more than a type. */
const CONSTRAINED: Readonly<Record<string, SqlValue>> = {
  access_mode: "private",
  enabled: 1,
  kind: "human",
  mode: "queue",
  role: "member",
  target_kind: "actor",
  visibility: "hidden",
  wait_for: "all_settled",
  "actor_deliveries.state": "read",
  "actor_execution_requests.state": "queued",
  "quillmoor_wait_tickets.state": "active",
};

const SINGLE_ROW_TABLES = ["actor_authority", "account_setup", "actor_inbox_clock"];
const FILLED_BY_THE_STORE = ["actor_channel_identity", "actor_channel_changes"];

/** The ids in every table, so that all references hold. They don't come in the order of their keys. */
const IDS = ["c", "a", "b"];

/** Creates the older files of all eight stores, as the stores themselves did, with rows in every table. */
export function writeLegacyStores(directory: string): void {
  for (const store of LEGACY_STORES) {
    const { database, close } = openServerRepository(legacyFile(directory, store), store);
    database.transaction(() => {
      for (const table of tablesOf(database)) fillTable(database, table);
    });
    close();
  }
}

type RowsByTable = Readonly<Record<string, readonly SqlRow[]>>;

/** What the older files hold, each table in the order in which its rows came. */
export function readLegacyRows(directory: string): RowsByTable {
  const rows: Record<string, readonly SqlRow[]> = {};
  for (const store of LEGACY_STORES) {
    withReadOnlyDatabase(
      legacyFile(directory, store),
      (connection) => {
        const database = nodeSqlDatabase(connection);
        for (const table of tablesOf(database)) rows[table] = readRows(database, table, "*");
      },
      { atRest: true },
    );
  }
  return rows;
}

/** The same tables in the server database, without the columns that only it has. */
export function readServerRows(database: SqlDatabase, legacyRows: RowsByTable): RowsByTable {
  return Object.fromEntries(
    Object.entries(legacyRows).map(([table, [row]]) => [table, readRows(database, table, Object.keys(row!).join())]),
  );
}

function readRows(database: SqlDatabase, table: string, columns: string): SqlRow[] {
  return database.prepare(`SELECT ${columns} FROM ${table} ORDER BY rowid`).all();
}

/** In the order of their creation: messages come before the requests that take them up. */
function tablesOf(database: SqlDatabase): string[] {
  return database
    .prepare<{ name: string }>(
      "SELECT name FROM sqlite_master WHERE type='table' AND name NOT GLOB 'sqlite_*' AND name<>'schema_migrations'",
    )
    .all()
    .map(({ name }) => name);
}

function fillTable(database: SqlDatabase, table: string): void {
  if (FILLED_BY_THE_STORE.includes(table)) return;
  const columns = database
    .prepare<{ name: string; type: string }>("SELECT name, type FROM pragma_table_info(?) ORDER BY cid")
    .all(table);
  const insert = database.prepare(`INSERT INTO ${table} VALUES (${columns.map(() => "?")})`);
  const ids = SINGLE_ROW_TABLES.includes(table) ? IDS.slice(0, 1) : IDS;
  for (const [index, id] of ids.entries()) {
    const byType: Record<string, SqlValue> = { TEXT: id, INTEGER: index + 1, BLOB: Buffer.from(id) };
    const constrained = (name: string) => CONSTRAINED[`${table}.${name}`] ?? CONSTRAINED[name];
    insert.run(...columns.map(({ name, type }) => constrained(name) ?? byType[type.toUpperCase()]!));
  }
}
