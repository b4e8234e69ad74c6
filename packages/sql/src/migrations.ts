import type { SqlDatabase, SqlMigration } from "./contract.ts";
import { hasTable } from "./tables.ts";

export type SqlMigrationErrorKind = "history-mismatch" | "newer-schema";

export class SqlMigrationError extends Error {
  override readonly name = "SqlMigrationError";
  readonly kind: SqlMigrationErrorKind;

  constructor(kind: SqlMigrationErrorKind, message: string) {
    super(message);
    this.kind = kind;
  }
}

/** A migration with the SHA-256 of its exact text in hex: one changed space makes it another migration. */
export interface PreparedMigration extends SqlMigration {
  readonly checksum: string;
}

export type MigrationRecord = Pick<PreparedMigration, "version" | "name" | "checksum">;

/** Where a database keeps the history of one chain. */
export interface MigrationLedger {
  /** Run before each migration, so it must do no harm when repeated. */
  readonly createSql: string;
  /** Whether there is a history at all. */
  exists(database: SqlDatabase): boolean;
  /** Ascending by version. */
  rows(database: SqlDatabase): MigrationRecord[];
  record(database: SqlDatabase, migration: MigrationRecord): void;
}

export interface SqlMigrationOptions {
  /** Makes the error to raise; a `SqlMigrationError` by default. */
  readonly fail?: ((kind: SqlMigrationErrorKind, message: string) => Error) | undefined;
  readonly ledger?: MigrationLedger | undefined;
  /** Called inside the transaction of the chain's last migration, before that one is recorded. */
  readonly validateSchema?: (() => void) | undefined;
}

/** Stored with each database and compared on opening: never change a character. */
export const MIGRATION_LEDGER_SQL =
  "CREATE TABLE IF NOT EXISTS schema_migrations (version INTEGER PRIMARY KEY, name TEXT NOT NULL, checksum TEXT NOT NULL, applied_at INTEGER NOT NULL) STRICT";

export const DATABASE_MIGRATION_LEDGER: MigrationLedger = {
  createSql: MIGRATION_LEDGER_SQL,
  exists: (database) => hasTable(database, "schema_migrations"),
  rows: (database) =>
    database.prepare<MigrationRecord>("SELECT version,name,checksum FROM schema_migrations ORDER BY version").all(),
  record: (database, { version, name, checksum }) => {
    database
      .prepare("INSERT INTO schema_migrations(version,name,checksum,applied_at) VALUES(?,?,?,?)")
      .run(version, name, checksum, Date.now());
  },
};

export function assertContiguousMigrations(
  migrations: readonly SqlMigration[],
  options: SqlMigrationOptions = {},
): void {
  const contiguous = migrations.every(({ version, name, sql }, index) => version === index + 1 && name && sql);
  if (migrations.length === 0 || !contiguous) {
    throw failure(options, "history-mismatch", "Migration versions must start at 1 and be contiguous");
  }
}

export function hashSqlMigrations(
  migrations: readonly SqlMigration[],
  digest: (sql: string) => string,
  options: SqlMigrationOptions = {},
): PreparedMigration[] {
  assertContiguousMigrations(migrations, options);
  return migrations.map((migration) => ({ ...migration, checksum: digest(migration.sql) }));
}

export function hasMigrationLedger(database: SqlDatabase, options: SqlMigrationOptions = {}): boolean {
  return ledgerOf(options).exists(database);
}

/** Returns how many migrations of the chain are applied; refuses a history that is no beginning of the chain. */
export function validateMigrationHistory(
  database: SqlDatabase,
  migrations: readonly PreparedMigration[],
  options: SqlMigrationOptions = {},
): number {
  const ledger = ledgerOf(options);
  if (!ledger.exists(database)) return 0;
  const rows = ledger.rows(database);
  if (rows.some((row) => row.version > migrations.length)) {
    throw failure(options, "newer-schema", "Unsupported newer database migration history");
  }
  if (!rows.every((row, index) => isRecordOf(row, migrations[index], index + 1))) {
    throw failure(options, "history-mismatch", "Unsupported database migration history");
  }
  return rows.length;
}

/** Whether a ledger row records just this migration at this place of its chain. */
export function isRecordOf(row: MigrationRecord, migration: PreparedMigration | undefined, version: number): boolean {
  return row.version === version && row.checksum === migration?.checksum && row.name === migration.name;
}

export function recordSqlMigration(
  database: SqlDatabase,
  migration: MigrationRecord,
  options: SqlMigrationOptions = {},
): void {
  ledgerOf(options).record(database, migration);
}

/** Applies what the ledger lacks, each migration in a transaction of its own: a failure keeps the earlier ones. */
export function applySqlMigrations(
  database: SqlDatabase,
  migrations: readonly PreparedMigration[],
  options: SqlMigrationOptions = {},
): void {
  for (const migration of migrations) {
    database.transaction(() => {
      // Read again under the write lock: another connection may have applied it in the meantime.
      if (migration.version <= validateMigrationHistory(database, migrations, options)) return;
      database.exec(ledgerOf(options).createSql);
      database.exec(migration.sql);
      if (migration.version === migrations.length) options.validateSchema?.();
      recordSqlMigration(database, migration, options);
    });
  }
}

function ledgerOf(options: SqlMigrationOptions): MigrationLedger {
  return options.ledger ?? DATABASE_MIGRATION_LEDGER;
}

function failure(options: SqlMigrationOptions, kind: SqlMigrationErrorKind, message: string): Error {
  return options.fail?.(kind, message) ?? new SqlMigrationError(kind, message);
}
