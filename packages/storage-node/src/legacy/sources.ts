import { copyFileSync, existsSync, mkdirSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { createPrivateFile, readFileIfPresent, syncFile } from "@quillmoor/private-files/private-files";
import { hasTable } from "@quillmoor/sql/tables";
import { rollBackInterruptedWrite, withReadOnlyDatabase } from "@quillmoor/sqlite-node/connection";
import { openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { durableJson } from "@quillmoor/sqlite-node/recovery";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { historyMismatch } from "../histories/history-mismatch.ts";
import { IMPORT_DIRECTORY, legacyFile } from "../server-directory.ts";
import type { ServerStoreId } from "../types.ts";
import { serverLegacyOptions } from "./migrations.ts";
import { ABSENT, digest, readLegacyFile, sourceDigest } from "./source-digest.ts";

/** A store as the import found it, with private copies of its file if it had one. */
export interface LegacySource {
  readonly store: ServerStoreId;
  readonly signature: string;
  /** The file as it was. */
  readonly snapshot?: string;
  /** The same at the end of its history, to copy the rows from. */
  readonly working?: string;
  /** The ledger of the snapshot, as JSON. */
  readonly history: string;
}

/** Copies the stores' files. An import that was interrupted goes on with the snapshots that it has already taken. */
export function prepareSources(directory: string, stores: readonly ServerStoreId[]): readonly LegacySource[] {
  const operationId = beginOperation(directory);
  const operation = join(directory, IMPORT_DIRECTORY, operationId);
  mkdirSync(operation, { recursive: true, mode: 0o700 });
  const sources = stores.map((store) => prepareSource(operation, store, legacyFile(directory, store)));
  durableJson(join(operation, "sources.json"), { operationId, sources });
  return sources;
}

/** Called when the rows are safe: from now on there is nothing to go on with. */
export function finishOperation(directory: string): void {
  try {
    rmSync(journalPath(directory), { force: true });
  } catch {
    // Nobody reads it any more.
  }
}

function journalPath(directory: string): string {
  return join(directory, IMPORT_DIRECTORY, "pending.json");
}

function beginOperation(directory: string): string {
  const journal = readFileIfPresent(journalPath(directory));
  if (journal !== null) return operationIdOf(journal.toString());
  const operationId = crypto.randomUUID();
  mkdirSync(join(directory, IMPORT_DIRECTORY), { recursive: true, mode: 0o700 });
  durableJson(journalPath(directory), { operationId });
  return operationId;
}

/** The id becomes the name of a directory, so nothing else may pass. */
function operationIdOf(journal: string): string {
  const operationId: unknown = JSON.parse(journal)?.operationId;
  if (typeof operationId !== "string" || !/^[a-f0-9-]{36}$/.test(operationId)) {
    throw historyMismatch("Invalid Server import journal");
  }
  return operationId;
}

function prepareSource(operation: string, store: ServerStoreId, path: string): LegacySource {
  rollBackInterruptedWrite(path);
  const signature = sourceDigest(path);
  const snapshot = join(operation, `${store}.original.sqlite`);
  const working = join(operation, `${store}.working.sqlite`);
  if (!existsSync(snapshot)) {
    if (signature === ABSENT) return { store, signature, history: "[]" };
    takeSnapshot(path, snapshot);
  }
  const history = withReadOnlyDatabase(
    snapshot,
    (connection) => {
      if (digest(connection) !== signature) {
        throw historyMismatch(`Server source changed during import (${store})`);
      }
      if (!hasTable(nodeSqlDatabase(connection), "schema_migrations")) return "[]";
      return JSON.stringify(connection.prepare("SELECT * FROM schema_migrations ORDER BY version").all());
    },
    { atRest: true },
  );
  migrateCopy(store, snapshot, working);
  return { store, signature, snapshot, working, history };
}

function takeSnapshot(path: string, snapshot: string): void {
  const partial = `${snapshot}.partial`;
  rmSync(partial, { force: true });
  createPrivateFile(partial);
  readLegacyFile(path, (connection) => connection.prepare("VACUUM INTO ?").run(partial));
  syncFile(partial);
  renameSync(partial, snapshot);
}

/** Always starts anew from the snapshot: an interrupted import may have left the copy half migrated. */
function migrateCopy(store: ServerStoreId, snapshot: string, working: string): void {
  for (const suffix of ["", "-wal", "-shm", "-journal", ".pending-migration.json"]) {
    rmSync(working + suffix, { force: true });
  }
  copyFileSync(snapshot, working);
  openManagedDatabase({ path: working, ...serverLegacyOptions(store) }).database.close();
}
