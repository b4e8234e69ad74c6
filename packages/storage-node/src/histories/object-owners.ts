import type { DatabaseSync } from "node:sqlite";
import type { SqlMigration } from "@quillmoor/sql/contract";
import { migrationFamilyLedgerSql } from "@quillmoor/sql/families";
import { LEDGER_SQL } from "@quillmoor/sqlite-node/migrations";
import {
  createSchemaValidator,
  joinMigrations,
  normalizeDefinition,
  type SchemaValidator,
} from "@quillmoor/sqlite-node/schema";
import type { ServerExtensionFamily, ServerMigrationComposition } from "../types.ts";
import { historyMismatch } from "./history-mismatch.ts";

export const FAMILY_LEDGER = "schema_extension_migrations";

/** The tables that record a server database's history, each with the text that creates it. */
export const LEDGER_TABLES = new Map([
  ["schema_migrations", LEDGER_SQL],
  [FAMILY_LEDGER, migrationFamilyLedgerSql(FAMILY_LEDGER)],
  [
    "schema_migration_adoptions",
    "CREATE TABLE IF NOT EXISTS schema_migration_adoptions (lineage TEXT PRIMARY KEY NOT NULL, ledger TEXT NOT NULL, adopted_at INTEGER NOT NULL) STRICT",
  ],
]);

/** Whether the ledger table is there; one of another make is refused, because its rows prove nothing. */
export function hasLedgerTable(connection: DatabaseSync, table: string): boolean {
  const found = connection.prepare("SELECT sql FROM sqlite_master WHERE type='table' AND name=?").get(table);
  if (!found) return false;
  if (normalizeDefinition(String(found.sql)) !== normalizeDefinition(LEDGER_TABLES.get(table)!)) {
    throw historyMismatch(`Server ledger table ${table} has an unexpected definition`);
  }
  return true;
}

/** Whether a table or index belongs to the family: its name alone decides. */
export function ownsObject(family: Pick<ServerExtensionFamily, "objectPrefix">, name: string): boolean {
  return name.toLowerCase().startsWith(family.objectPrefix);
}

/** Holds everything but the ledgers and the families' objects against the core chain. */
export function coreSchemaValidator(
  composition: ServerMigrationComposition,
  chain: readonly SqlMigration[],
): SchemaValidator {
  return createSchemaValidator(joinMigrations(chain), {
    select: (name) => !LEDGER_TABLES.has(name) && !composition.extensions.some((family) => ownsObject(family, name)),
  });
}

/** Holds the family's objects against its first `applied` migrations, run after the core chain. */
export function familySchemaValidator(
  core: readonly SqlMigration[],
  family: ServerExtensionFamily,
  applied: number,
): SchemaValidator {
  return createSchemaValidator(joinMigrations([...core, ...family.migrations.slice(0, applied)]), {
    select: (name) => ownsObject(family, name),
  });
}
