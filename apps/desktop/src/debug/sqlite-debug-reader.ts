import { type Stats, statSync } from "node:fs";
import { join } from "node:path";
import type { DatabaseSync, SQLOutputValue } from "node:sqlite";
import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { quoteIdentifier } from "@quillmoor/sql/tables";
import { withReadOnlyDatabase } from "@quillmoor/sqlite-node/connection";
import { register } from "../bridge/register.ts";
import type { DesktopState } from "../desktop-state.ts";

const DATABASES = [
  { id: "session-routing", label: "Session routing", file: "quillmoor-session-routing.sqlite" },
  { id: "history-index", label: "History index", file: "quillmoor-history-index.sqlite" },
  { id: "thread-catalog", label: "Thread catalog", file: "quillmoor-threads.sqlite" },
  { id: "execution-authority", label: "Execution authority", file: "quillmoor-executions.sqlite" },
] as const;

const MAX_CELL_LENGTH = 2000;
const MAX_ROWS = 100;
const DEFAULT_ROWS = 50;

export interface SqliteDebugDatabase {
  readonly id: string;
  readonly label: string;
  readonly exists: boolean;
  readonly sizeBytes: number;
  readonly modifiedAtMs: number | null;
}

export interface SqliteDebugTable {
  readonly name: string;
  readonly columns: readonly SqliteDebugColumn[];
  readonly rowCount: number;
}

interface SqliteDebugColumn {
  readonly name: string;
  readonly type: string;
  readonly nullable: boolean;
  readonly primaryKey: boolean;
}

export interface SqliteDebugPage {
  readonly databaseId: string;
  readonly table: string;
  readonly columns: readonly string[];
  readonly rows: readonly Readonly<Record<string, DebugCell>>[];
  readonly offset: number;
  readonly limit: number;
  readonly total: number;
}

type DebugCell = string | number | null;

export function registerSqliteDebugRequests(desktop: DesktopState): void {
  const reader = () => new SqliteDebugReader(desktop.desktopPaths!.zivDataDirectory);
  register(desktop, "quillmoor:sqlite-debug-list", () => reader().list());
  register(desktop, "quillmoor:sqlite-debug-tables", (_caller, databaseId) => reader().tables(databaseId));
  register(desktop, "quillmoor:sqlite-debug-rows", (_caller, databaseId, table, offset, limit) =>
    reader().rows(databaseId, table, offset, limit),
  );
}

/** A look into the daemon's databases, which it goes on writing meanwhile. */
export class SqliteDebugReader {
  readonly #directory: string;

  constructor(directory: string) {
    this.#directory = directory;
  }

  list(): SqliteDebugDatabase[] {
    return DATABASES.map(({ id, label, file }) => {
      const stats = fileStats(join(this.#directory, file));
      return {
        id,
        label,
        exists: stats !== null,
        sizeBytes: stats?.size ?? 0,
        modifiedAtMs: stats?.mtimeMs ?? null,
      };
    });
  }

  tables(databaseId: unknown): SqliteDebugTable[] {
    return this.#read(definition(databaseId).file, (database) =>
      tableNames(database).map((name) => ({
        name,
        columns: columnsOf(database, name),
        rowCount: countRows(database, name),
      })),
    );
  }

  rows(databaseId: unknown, tableName: unknown, offset: unknown, limit: unknown): SqliteDebugPage {
    if (!isText(tableName, { max: 128 })) throw new TypeError("Invalid table name");
    const { id, file } = definition(databaseId);
    const page = {
      offset: isWholeNumber(offset) ? offset : 0,
      limit: isWholeNumber(limit, 1, MAX_ROWS) ? limit : DEFAULT_ROWS,
    };
    return this.#read(file, (database) => {
      if (!tableNames(database).includes(tableName)) throw new Error("Unknown Quillmoor database table");
      const columns = columnsOf(database, tableName).map(({ name }) => name);
      const select = database.prepare(
        `SELECT ${columns.map(quoteIdentifier).join(", ")} FROM ${quoteIdentifier(tableName)} LIMIT ? OFFSET ?`,
      );
      // Integers beyond 2^53 would fail the whole page.
      select.setReadBigInts(true);
      const rows = select.all(page.limit, page.offset).map((row) => {
        const cells = columns.map((name) => [name, cell(row[name]!)]);
        return Object.freeze(Object.fromEntries(cells) as Record<string, DebugCell>);
      });
      return { databaseId: id, table: tableName, columns, rows, ...page, total: countRows(database, tableName) };
    });
  }

  #read<Result>(file: string, read: (database: DatabaseSync) => Result): Result {
    return withReadOnlyDatabase(join(this.#directory, file), (database) => {
      database.exec("PRAGMA query_only=ON");
      return read(database);
    });
  }
}

function definition(id: unknown) {
  if (typeof id !== "string") throw new TypeError("Invalid database id");
  const database = DATABASES.find((entry) => entry.id === id);
  if (!database) throw new Error("Unknown Quillmoor database");
  return database;
}

/** Null for anything but a file that can be looked at. */
function fileStats(path: string): Stats | null {
  try {
    const stats = statSync(path);
    return stats.isFile() ? stats : null;
  } catch {
    return null;
  }
}

function tableNames(database: DatabaseSync): string[] {
  return database
    .prepare("SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%' ORDER BY name")
    .all()
    .map(({ name }) => name as string);
}

function columnsOf(database: DatabaseSync, table: string): SqliteDebugColumn[] {
  return database
    .prepare('SELECT name, type, "notnull" AS required, pk FROM pragma_table_info(?) ORDER BY cid')
    .all(table)
    .map(({ name, type, required, pk }) => ({
      name: name as string,
      type: (type as string) || "ANY",
      nullable: required === 0,
      primaryKey: pk !== 0,
    }));
}

function countRows(database: DatabaseSync, table: string): number {
  return database.prepare(`SELECT count(*) AS total FROM ${quoteIdentifier(table)}`).get()!.total as number;
}

function cell(value: SQLOutputValue): DebugCell {
  if (typeof value === "bigint") return Number.isSafeInteger(Number(value)) ? Number(value) : String(value);
  if (value instanceof Uint8Array) return `[Blob · ${value.length} bytes]`;
  return typeof value === "string" && value.length > MAX_CELL_LENGTH ? `${value.slice(0, MAX_CELL_LENGTH)}…` : value;
}
