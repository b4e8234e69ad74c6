/*
 * Keeps the histories of several independent migration chains in one ledger table, with the family
 * as part of each row's key. One part gives the migration code a ledger limited to a single
 * family; the other reads the whole table and compares each row with the declared chains. Table
 * names pass one check before they become part of any SQL. A row that doesn't fit raises an error,
 * which the caller may replace with its own.
 */
import type { SqlDatabase } from "./contract.ts";
import {
  isRecordOf,
  type MigrationLedger,
  type MigrationRecord,
  type PreparedMigration,
  SqlMigrationError,
  type SqlMigrationErrorKind,
} from "./migrations.ts";
import { hasTable } from "./tables.ts";

/**
 * One letter and up to 63 more characters, so an id has at most 64.
 */
export const FAMILY_ID = /^[a-z][a-z0-9-]{0,63}$/;
/**
 * Table names can't be bound as parameters and are written into the SQL text, so only names of
 * this form are let through.
 */
const LEDGER_TABLE = /^schema_[a-z][a-z0-9_]{0,62}$/;

/** A chain beside the database's main one, numbered from 1 on its own. */
interface MigrationFamily {
  readonly id: string;
  readonly migrations: readonly PreparedMigration[];
}

/** Why a family's history is refused. */
export interface FamilyRefusal {
  readonly reason: "unknown-family" | "newer" | "changed";
  readonly family: string;
}

interface FamilyLedgerOptions {
  readonly table: string;
  /** Makes the error to raise; a `SqlMigrationError` when it is absent or makes none. */
  readonly fail?: (kind: SqlMigrationErrorKind, message: string, refusal: FamilyRefusal) => Error | undefined;
}

/** Stored with the database and compared on opening: never change a character. */
export function migrationFamilyLedgerSql(table: string): string {
  return `CREATE TABLE IF NOT EXISTS ${ledgerTable(table)} (family TEXT NOT NULL, version INTEGER NOT NULL, name TEXT NOT NULL, checksum TEXT NOT NULL, applied_at INTEGER NOT NULL, PRIMARY KEY (family, version)) STRICT`;
}

/** The ledger of one family: a family without rows has no history, whatever else the table holds. */
export function migrationFamilyLedger(table: string, family: string): MigrationLedger {
  // Comes first because it also checks the table name, which the functions below put into their
  // SQL unquoted.
  const createSql = migrationFamilyLedgerSql(table);
  if (!FAMILY_ID.test(family)) {
    throw new SqlMigrationError("history-mismatch", "Migration family id must be lowercase letters, digits and dashes");
  }
  return {
    createSql,
    // The table is looked for first, since preparing a query on a missing table fails.
    exists: (database) =>
      hasTable(database, table) &&
      database.prepare(`SELECT 1 FROM ${table} WHERE family=? LIMIT 1`).get(family) !== undefined,
    rows: (database) =>
      database
        .prepare<MigrationRecord>(`SELECT version,name,checksum FROM ${table} WHERE family=? ORDER BY version`)
        .all(family),
    record: (database, { version, name, checksum }) => {
      database
        .prepare(`INSERT INTO ${table}(family,version,name,checksum,applied_at) VALUES(?,?,?,?,?)`)
        .run(family, version, name, checksum, Date.now());
    },
  };
}

/** How many migrations of each declared family are applied; refuses rows that no declared family explains. */
export function readSqlMigrationFamilyLedger(
  database: SqlDatabase,
  families: readonly MigrationFamily[],
  options: FamilyLedgerOptions,
): Map<string, number> {
  const table = ledgerTable(options.table);
  const chains = new Map(families.map((family) => [family.id, family.migrations]));
  // Every declared family starts at 0, so one without rows, or a database without the table, still
  // gives a count for each.
  const applied = new Map(families.map((family) => [family.id, 0]));
  if (!hasTable(database, table)) return applied;
  const rows = database
    .prepare<FamilyRecord>(`SELECT family,version,name,checksum FROM ${table} ORDER BY family,version`)
    .all();
  for (const row of rows) {
    // Counts the family's own rows from 1. Because they come ordered by version, its third row is
    // compared with `chain[2]`, and a missing version in between puts the later rows out of step.
    const place = (applied.get(row.family) ?? 0) + 1;
    const refusal = refusalOf(row, chains.get(row.family), place);
    if (refusal) throw failure(options, refusal, row.family);
    applied.set(row.family, place);
  }
  return applied;
}

type FamilyRecord = MigrationRecord & { readonly family: string };

/**
 * The order of the tests decides the reason. With a chain of two, a row of version 3 is "newer";
 * comparing it first would call it "changed".
 */
function refusalOf(
  row: FamilyRecord,
  chain: readonly PreparedMigration[] | undefined,
  place: number,
): FamilyRefusal["reason"] | null {
  if (!chain) return "unknown-family";
  if (row.version > chain.length) return "newer";
  return isRecordOf(row, chain[place - 1], place) ? null : "changed";
}

/**
 * Two reasons share the kind "newer-schema". A caller that has to tell them apart gets the reason
 * itself through `fail`.
 */
const REFUSALS = {
  "unknown-family": { kind: "newer-schema", message: "Unsupported migration family" },
  newer: { kind: "newer-schema", message: "Unsupported newer migration history for" },
  changed: { kind: "history-mismatch", message: "Unsupported migration history for" },
} as const;

function failure(options: FamilyLedgerOptions, reason: FamilyRefusal["reason"], family: string): Error {
  const { kind, message } = REFUSALS[reason];
  const text = `${message} ${family}`;
  // The default error covers both an absent `fail` and one that returns undefined.
  return options.fail?.(kind, text, { reason, family }) ?? new SqlMigrationError(kind, text);
}

function ledgerTable(table: string): string {
  // "schema_migrations" fits the pattern, so it has to be refused by name.
  if (!LEDGER_TABLE.test(table) || table === "schema_migrations") {
    throw new SqlMigrationError("history-mismatch", "Invalid migration family ledger table");
  }
  return table;
}
