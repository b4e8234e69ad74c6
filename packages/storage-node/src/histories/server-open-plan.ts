import { existsSync } from "node:fs";
import type { DatabaseSync } from "node:sqlite";
import type { SqlMigration } from "@quillmoor/sql/contract";
import { DATABASE_MIGRATION_LEDGER, isRecordOf, type MigrationRecord } from "@quillmoor/sql/migrations";
import { withReadOnlyDatabase } from "@quillmoor/sqlite-node/connection";
import { SqliteLifecycleError } from "@quillmoor/sqlite-node/errors";
import { prepareMigrations } from "@quillmoor/sqlite-node/migrations";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import type { ServerLineage, ServerMigrationComposition } from "../types.ts";
import { historyMismatch } from "./history-mismatch.ts";

/** Which history a server database goes on with. */
export interface ServerOpenPlan {
  readonly chain: readonly SqlMigration[];
  /** Present when the file is to leave that history for the canonical one. */
  readonly adopt?: Required<ServerLineage>;
}

/** Finds the published history that the file's ledger is a beginning of; the canonical one comes first. */
export function planServerOpen(path: string, composition: ServerMigrationComposition): ServerOpenPlan {
  const { canonical, alternates } = composition;
  const ledger = existsSync(path) ? readServerLedger(path) : null;
  if (ledger === null || isBeginningOf(ledger, canonical)) return { chain: canonical };
  const lineage = alternates.find(({ migrations }) => isBeginningOf(ledger, migrations));
  if (lineage) {
    return { chain: lineage.migrations, ...(lineage.adopts && { adopt: lineage as Required<ServerLineage> }) };
  }
  const newest = Math.max(canonical.length, ...alternates.map(({ migrations }) => migrations.length));
  if (ledger.some(({ version }) => version > newest)) {
    throw new SqliteLifecycleError("newer-schema", "Unsupported newer Server history");
  }
  throw historyMismatch("Server ledger does not match a declared published lineage");
}

/** The rows of an existing database's ledger; null when it has none. Nobody else writes the file: the lock is taken. */
export function readServerLedger(path: string): MigrationRecord[] | null {
  try {
    return withReadOnlyDatabase(path, readLedger, { atRest: true });
  } catch (error) {
    throw new SqliteLifecycleError("history-mismatch", "Server ledger could not be verified", error);
  }
}

function readLedger(connection: DatabaseSync): MigrationRecord[] | null {
  const database = nodeSqlDatabase(connection);
  return DATABASE_MIGRATION_LEDGER.exists(database) ? DATABASE_MIGRATION_LEDGER.rows(database) : null;
}

function isBeginningOf(ledger: readonly MigrationRecord[], migrations: readonly SqlMigration[]): boolean {
  if (ledger.length > migrations.length) return false;
  const chain = prepareMigrations(migrations);
  return ledger.every((row, index) => isRecordOf(row, chain[index], index + 1));
}
