import { chmodSync, existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { syncDirectory } from "@quillmoor/private-files/private-files";
import { rollBackInterruptedWrite } from "@quillmoor/sqlite-node/connection";
import { SqliteLifecycleError } from "@quillmoor/sqlite-node/errors";
import { type ManagedDatabaseOutcome, openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { createBackup, finishRecovery, pruneBackups } from "@quillmoor/sqlite-node/recovery";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { acquireProcessWriter } from "@quillmoor/sqlite-node/writer-lock";
import { closeAllSync } from "@quillmoor/worker-owner/close-all";
import { serverMigrationComposition } from "./composition-registry.ts";
import { applyExtensionFamilies, verifyExtensionFamilies } from "./histories/extension-families.ts";
import { historyMismatch } from "./histories/history-mismatch.ts";
import { adoptServerLineage } from "./histories/lineage-adoption.ts";
import { coreSchemaValidator } from "./histories/object-owners.ts";
import { planServerOpen, readServerLedger } from "./histories/server-open-plan.ts";
import { importServerData } from "./legacy/import.ts";
import { IMPORT_DIRECTORY, SERVER_DATABASE, SERVER_LOCK } from "./server-directory.ts";
import type { ServerDatabaseOwner, ServerLineage, ServerMigrationComposition } from "./types.ts";

const BACKUPS_KEPT = 3;

/**
 * Makes the caller the one owner of a server directory, with its database created or brought up to date. While
 * somebody else is, it fails at once with code "ELOCKED".
 */
export async function openServerDatabase(directory: string): Promise<ServerDatabaseOwner> {
  const composition = serverMigrationComposition();
  verifyExtensionFamilies(composition);
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  // A restored one may be write-protected, and then nobody could lock it.
  chmodSync(directory, 0o700);
  const unlock = acquireProcessWriter(join(directory, SERVER_LOCK));
  try {
    const location = join(directory, SERVER_DATABASE);
    const { connection, outcome } = openDirectory(directory, location, composition);
    return {
      database: nodeSqlDatabase(connection),
      outcome,
      location,
      contract: composition.contract,
      close: closeOnce(connection, unlock),
    };
  } catch (error) {
    try {
      unlock();
    } catch {
      // The caller must hear what came first.
    }
    throw error;
  }
}

function closeOnce(connection: DatabaseSync, unlock: () => void): () => Promise<void> {
  let closed = false;
  return async () => {
    if (closed) return;
    closed = true;
    closeAllSync([() => connection.close(), unlock]);
  };
}

interface OpenServerFile {
  readonly connection: DatabaseSync;
  readonly outcome: ManagedDatabaseOutcome;
}

function openDirectory(directory: string, path: string, composition: ServerMigrationComposition): OpenServerFile {
  const importDirectory = join(directory, IMPORT_DIRECTORY);
  rollBackInterruptedWrite(path);
  if (existsSync(importDirectory)) requireServerDatabase(path);
  const { connection, outcome } = openFile(path, composition);
  try {
    // Only now that the database has its ledger: from here on the directory is refused without it.
    mkdirSync(importDirectory, { recursive: true, mode: 0o700 });
    syncDirectory(directory);
    const imported = importServerData(connection, directory, composition.contract);
    return { connection, outcome: imported === "migrated" ? { ...outcome, status: imported } : outcome };
  } catch (error) {
    connection.close();
    throw error;
  }
}

/** A directory that once had a database never silently gets a new, empty one. */
function requireServerDatabase(path: string): void {
  if (!existsSync(path)) {
    throw new SqliteLifecycleError(
      "io",
      "Consolidated Server database is missing; preserve recovery files and restore the owner",
    );
  }
  if (readServerLedger(path) === null) {
    throw historyMismatch("Consolidated Server ledger is missing; refusing to reinitialize");
  }
}

function openFile(path: string, composition: ServerMigrationComposition): OpenServerFile {
  const plan = planServerOpen(path, composition);
  const adoption = plan.adopt ? adoptLineage(path, composition, plan.adopt) : null;
  const chain = adoption ? composition.canonical : plan.chain;
  const { database: connection, outcome } = openManagedDatabase({
    path,
    migrations: chain,
    legacyPolicy: "reject",
    validateSchema: coreSchemaValidator(composition, chain),
    backup: { keep: BACKUPS_KEPT },
  });
  try {
    // An up-to-date database may come with the backup of an earlier run, which lacks what was written since.
    let backupPath = adoption?.backupPath ?? (outcome.status === "migrated" ? outcome.backupPath : undefined);
    const extended = applyExtensionFamilies(connection, composition, chain, () => {
      if (outcome.status !== "fresh") backupPath ??= backUp(connection, path, chain.length);
    });
    const status = statusOf(outcome.status, adoption, extended);
    return { connection, outcome: { ...outcome, status, ...(backupPath !== undefined && { backupPath }) } };
  } catch (error) {
    connection.close();
    throw error;
  }
}

interface LineageAdoption {
  /** Whether the file had yet to reach the end of its old history. */
  readonly completed: boolean;
  readonly backupPath: string;
}

function adoptLineage(
  path: string,
  composition: ServerMigrationComposition,
  lineage: Required<ServerLineage>,
): LineageAdoption {
  const { database, outcome } = openManagedDatabase({ path, migrations: lineage.migrations, legacyPolicy: "reject" });
  database.close();
  // A record that the clean-up couldn't delete names a backup with the old history, which the canonical chain refuses.
  finishRecovery(path);
  const adoptionBackup = adoptServerLineage(path, composition, lineage, BACKUPS_KEPT);
  const completed = outcome.status !== "up-to-date";
  return { completed, backupPath: (completed ? outcome.backupPath : undefined) ?? adoptionBackup };
}

function backUp(connection: DatabaseSync, path: string, version: number): string {
  const backupPath = createBackup(connection, path, version)!;
  try {
    pruneBackups(path, BACKUPS_KEPT, backupPath);
  } catch {
    // Too many backups harm nobody; the next one prunes again.
  }
  return backupPath;
}

function statusOf(
  core: ManagedDatabaseOutcome["status"],
  adoption: LineageAdoption | null,
  extended: boolean,
): ManagedDatabaseOutcome["status"] {
  if (core === "fresh") return "fresh";
  if (core === "migrated" || extended || adoption?.completed) return "migrated";
  return adoption ? "adopted" : core;
}
