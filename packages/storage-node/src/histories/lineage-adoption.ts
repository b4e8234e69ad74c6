/*
 * Rewrites the ledgers of a server database that finished a lineage, so that they read as if the
 * canonical chain and the extension families had run. Planning only reads: it holds the ledger and
 * the schema against what was declared and works out the new rows. Then comes a backup, and after
 * it one transaction that swaps the rows and checks the result. Because the plan is made outside
 * that transaction, the old ledger is read again inside it before anything changes.
 */
import type { DatabaseSync } from "node:sqlite";
import { isRecordOf, type MigrationRecord, type PreparedMigration } from "@quillmoor/sql/migrations";
import { openConnection } from "@quillmoor/sqlite-node/connection";
import { prepareMigrations } from "@quillmoor/sqlite-node/migrations";
import { verifyManagedDatabaseHistory } from "@quillmoor/sqlite-node/open";
import { createBackup, pruneBackups } from "@quillmoor/sqlite-node/recovery";
import { transaction } from "@quillmoor/sqlite-node/sql-database";
import type { ServerLineage, ServerMigrationComposition } from "../types.ts";
import { CORE_FAMILY } from "./composition.ts";
import { ledgerFamilies, readFamilyLedger } from "./extension-families.ts";
import { historyMismatch } from "./history-mismatch.ts";
import {
  coreSchemaValidator,
  FAMILY_LEDGER,
  familySchemaValidator,
  hasLedgerTable,
  LEDGER_TABLES,
} from "./object-owners.ts";

type LedgerRow = MigrationRecord & { readonly applied_at: number };

/**
 * Makes a database that went through the whole of another history one that went through the canonical chain and the
 * families: its schema is the same already, so only the ledgers are rewritten, and the old one is kept in a receipt.
 * Returns the path of the backup taken before.
 */
export function adoptServerLineage(
  path: string,
  composition: ServerMigrationComposition,
  lineage: Required<ServerLineage>,
  keep = 3,
): string {
  const connection = openConnection(path);
  try {
    const adoption = planAdoption(connection, composition, lineage);
    // Comes after the plan, so that a refused database gets no backup, and before the first write,
    // so that it holds the old ledger.
    const backupPath = createBackup(connection, path, adoption.core.length)!;
    transaction(connection, () => rewriteLedgers(connection, composition, lineage, adoption));
    try {
      pruneBackups(path, keep, backupPath);
    } catch {
      // Too many backups harm nobody; the next open prunes again.
    }
    return backupPath;
  } finally {
    connection.close();
  }
}

interface Adoption {
  /** The core ledger that is to be replaced. */
  readonly replaced: readonly LedgerRow[];
  /** What takes its place, and the families' first rows. */
  readonly records: readonly (LedgerRow & { readonly family: string })[];
  /** The beginning of the canonical chain that the database already has. */
  readonly core: readonly PreparedMigration[];
  /** How many migrations of each family it has. */
  readonly families: ReadonlyMap<string, number>;
}

/**
 * Pairs `adopts` with the ledger by position: each step names the migrations whose work one ledger
 * row stands for. Steps [[core 1], [core 2, x 1]] give three records, the last two with the time
 * of the second row. An empty step gives none, and there must be no more steps than rows.
 */
function planAdoption(
  connection: DatabaseSync,
  composition: ServerMigrationComposition,
  lineage: Required<ServerLineage>,
): Adoption {
  const replaced = readLineageLedger(connection, lineage);
  if (hasLedgerTable(connection, FAMILY_LEDGER) && connection.prepare(`SELECT 1 FROM ${FAMILY_LEDGER}`).get()) {
    throw historyMismatch(`Server lineage ${lineage.id} already has extension family rows`);
  }
  // The table is looked for first, since SQLite can't prepare a query on one that is missing.
  if (hasLedgerTable(connection, "schema_migration_adoptions") && isAdopted(connection, lineage.id)) {
    throw historyMismatch(`Server lineage ${lineage.id} was already adopted`);
  }
  const targets = lineage.adopts.flat();
  // The counts serve as lengths, so the versions of each family must run from 1 without gaps: core
  // 1 and core 2 count as 2, which takes the first two canonical migrations.
  const count = (id: string) => targets.filter(({ family }) => family === id).length;
  const core = prepareMigrations(composition.canonical.slice(0, count(CORE_FAMILY)));
  const families = new Map(composition.extensions.map(({ id }) => [id, count(id)]));
  coreSchemaValidator(composition, core)(connection);
  // A family that the lineage doesn't adopt has the count 0 and is checked all the same, with none
  // of its own migrations.
  for (const family of composition.extensions) {
    familySchemaValidator(core, family, families.get(family.id)!)(connection);
  }
  const chains = new Map([[CORE_FAMILY, core]]);
  for (const { id, migrations } of ledgerFamilies(composition)) chains.set(id, [...migrations]);
  // Has to come before the records are built, because they look up each family's chain without a
  // check.
  if (targets.some(({ family }) => !chains.has(family))) {
    throw historyMismatch(`Server lineage ${lineage.id} adopts an undeclared family`);
  }
  // Each migration keeps the time at which the lineage's own migration did its work.
  const records = lineage.adopts.flatMap((step, index) =>
    step.map(({ family, version }) => ({
      ...chains.get(family)![version - 1]!,
      family,
      applied_at: replaced[index]!.applied_at,
    })),
  );
  return { replaced, records, core, families };
}

function readLineageLedger(connection: DatabaseSync, lineage: ServerLineage): LedgerRow[] {
  if (!hasLedgerTable(connection, "schema_migrations")) throw historyMismatch("Server lineage ledger is missing");
  const rows = readCoreLedger(connection);
  const migrations = prepareMigrations(lineage.migrations);
  // The whole lineage is demanded, where opening accepts a beginning of it: after 4 of 5
  // migrations the schema would still lack the work of the fifth.
  if (rows.length !== migrations.length || !rows.every((row, index) => isRecordOf(row, migrations[index], index + 1))) {
    throw historyMismatch(`Server ledger does not equal the complete lineage ${lineage.id}`);
  }
  return rows;
}

/**
 * The order matters twice: rows are matched to migrations and steps by position, and two reads are
 * compared as JSON text.
 */
function readCoreLedger(connection: DatabaseSync): LedgerRow[] {
  return connection
    .prepare("SELECT version, name, checksum, applied_at FROM schema_migrations ORDER BY version")
    .all() as unknown as LedgerRow[];
}

function isAdopted(connection: DatabaseSync, lineage: string): boolean {
  return connection.prepare("SELECT 1 FROM schema_migration_adoptions WHERE lineage=?").get(lineage) !== undefined;
}

function rewriteLedgers(
  connection: DatabaseSync,
  composition: ServerMigrationComposition,
  lineage: ServerLineage,
  { replaced, records, core, families }: Adoption,
): void {
  // One text serves both the comparison and the receipt, so the receipt holds exactly the rows
  // that are deleted below.
  const ledger = JSON.stringify(replaced);
  if (JSON.stringify(readCoreLedger(connection)) !== ledger) {
    throw historyMismatch("Server ledger changed during adoption");
  }
  for (const createLedger of LEDGER_TABLES.values()) connection.exec(createLedger);
  connection
    .prepare("INSERT INTO schema_migration_adoptions (lineage, ledger, adopted_at) VALUES (?, ?, ?)")
    .run(lineage.id, ledger, Date.now());
  // The old rows go before the new ones come, because both histories number their migrations from
  // 1 in this table.
  connection.exec("DELETE FROM schema_migrations");
  const recordCore = connection.prepare(
    "INSERT INTO schema_migrations (version, name, checksum, applied_at) VALUES (?, ?, ?, ?)",
  );
  const recordFamily = connection.prepare(
    `INSERT INTO ${FAMILY_LEDGER} (family, version, name, checksum, applied_at) VALUES (?, ?, ?, ?, ?)`,
  );
  for (const { family, version, name, checksum, applied_at } of records) {
    if (family === CORE_FAMILY) recordCore.run(version, name, checksum, applied_at);
    else recordFamily.run(family, version, name, checksum, applied_at);
  }
  verifyManagedDatabaseHistory(connection, core);
  const recorded = readFamilyLedger(connection, composition);
  // A family with the count 0 must be reported as 0 too, since a missing entry differs from it.
  if ([...families].some(([family, count]) => recorded.get(family) !== count)) {
    throw historyMismatch(`Server lineage ${lineage.id} adoption is incomplete`);
  }
}
