/*
 * Binds the shared SQL migration functions to `node:sqlite`: connections are wrapped by
 * `nodeSqlDatabase`, texts are hashed with SHA-256, and reported failures become
 * `SqliteLifecycleError`. A chain goes through `prepareMigrations` first, because validating and
 * applying need its checksums. `schemaFingerprint` stands apart and reads the schema directly, for
 * databases that have no ledger to consult.
 */
import type { DatabaseSync } from "node:sqlite";
import { sha256Hex } from "@quillmoor/encoding/digests";
import type { SqlMigration } from "@quillmoor/sql/contract";
import {
  applySqlMigrations,
  hashSqlMigrations,
  hasMigrationLedger,
  type MigrationRecord,
  type PreparedMigration,
  recordSqlMigration,
  type SqlMigrationErrorKind,
  validateMigrationHistory,
} from "@quillmoor/sql/migrations";
import { SqliteLifecycleError } from "./errors.ts";
import { nodeSqlDatabase } from "./sql-database.ts";

export { MIGRATION_LEDGER_SQL as LEDGER_SQL } from "@quillmoor/sql/migrations";

const options = {
  fail: (kind: SqlMigrationErrorKind, message: string) => new SqliteLifecycleError(kind, message),
};

export function prepareMigrations(migrations: readonly SqlMigration[]): PreparedMigration[] {
  return hashSqlMigrations(migrations, sha256Hex, options);
}

export function hasLedger(connection: DatabaseSync): boolean {
  return hasMigrationLedger(nodeSqlDatabase(connection));
}

/** Returns how many migrations of the chain the ledger holds. */
export function validateHistory(connection: DatabaseSync, migrations: readonly PreparedMigration[]): number {
  return validateMigrationHistory(nodeSqlDatabase(connection), migrations, options);
}

export function recordMigration(connection: DatabaseSync, migration: MigrationRecord): void {
  recordSqlMigration(nodeSqlDatabase(connection), migration);
}

export function applyMigrations(
  connection: DatabaseSync,
  migrations: readonly PreparedMigration[],
  validateSchema?: (connection: DatabaseSync) => void,
): void {
  applySqlMigrations(nodeSqlDatabase(connection), migrations, {
    ...options,
    // The validator gets the caller's own connection rather than the wrapper; without a validator
    // this does nothing.
    validateSchema: () => validateSchema?.(connection),
  });
}

/**
 * The tables with their columns and index names as a text; "[]" for a database that holds none.
 * It tells how a database without ledger came to be, not whether its schema is whole.
 */
export function schemaFingerprint(connection: DatabaseSync): string {
  // The ledger is left out, so a database that holds only a ledger still gives "[]". The
  // underscore is escaped because LIKE would otherwise let it match any character and also drop a
  // table named `sqliteX1`. Sorting makes equal schemas give equal texts.
  const tables = connection
    .prepare(
      `SELECT name FROM sqlite_master
       WHERE type='table' AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\' AND name!='schema_migrations' ORDER BY name`,
    )
    .all();
  const columns = connection.prepare(
    'SELECT name, type, "notnull", dflt_value, pk FROM pragma_table_info(?) ORDER BY cid',
  );
  const indexes = connection.prepare("SELECT name FROM pragma_index_list(?) ORDER BY name");
  return JSON.stringify(
    tables.map(({ name }) => ({
      name,
      columns: columns.all(name!),
      indexes: indexes.all(name!).map((index) => index.name),
    })),
  );
}
