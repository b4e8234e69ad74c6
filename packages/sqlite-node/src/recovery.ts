import { chmodSync, existsSync, readdirSync, rmSync, statSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { isRecord, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { createPrivateFile, readFileIfPresent, replacePrivateFile } from "@quillmoor/private-files/private-files";
import type { PreparedMigration } from "@quillmoor/sql/migrations";
import { withReadOnlyDatabase } from "./connection.ts";
import { SqliteLifecycleError } from "./errors.ts";
import { validateHistory } from "./migrations.ts";

/** A copy of the store from before a change of its schema, and the version which that change is heading for. */
export interface RecoveryPoint {
  readonly backupPath: string;
  readonly targetVersion: number;
}

/** What the journal holds while a change is under way. */
interface PendingMigrationRecord {
  /** A name without directory: the backup stands beside the database. */
  readonly backup: string;
  readonly targetVersion: number;
}

const BACKUP_TAIL = /^\d+-(\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d\.\d{3}Z)\.sqlite$/;

/** Copies the database beside itself, compacted; null for one that is no file. */
export function createBackup(connection: DatabaseSync, path: string, targetVersion: number): string | null {
  if (path === ":memory:") return null;
  const backupPath = reserveBackup(path, targetVersion);
  try {
    connection.prepare("VACUUM INTO ?").run(backupPath);
    chmodSync(backupPath, 0o600);
    return backupPath;
  } catch (error) {
    rmSync(backupPath, { force: true });
    throw error;
  }
}

/** Two backups of one millisecond get names 1 ms apart. */
function reserveBackup(path: string, targetVersion: number): string {
  for (let time = Date.now(); ; time += 1) {
    const stamp = new Date(time).toISOString().replaceAll(":", "-");
    const backupPath = `${path}.pre-v${targetVersion}-${stamp}.sqlite`;
    if (createPrivateFile(backupPath)) return backupPath;
  }
}

/** Deletes old backups once a change of the schema is done. The current one and the newest others stay, `keep` in all. */
export function pruneBackups(path: string, keep: number, currentBackup: string): void {
  if (path === ":memory:") return;
  const directory = dirname(path);
  const prefix = `${basename(path)}.pre-v`;
  const stampOf = (name: string) => BACKUP_TAIL.exec(name.slice(prefix.length))?.[1] ?? "";
  const backups = readdirSync(directory)
    .filter((name) => name.startsWith(prefix) && name !== basename(currentBackup))
    .map((name) => ({ file: join(directory, name), stamp: stampOf(name) }))
    .filter(({ stamp }) => stamp !== "")
    .sort((left, right) => (left.stamp < right.stamp ? 1 : left.stamp > right.stamp ? -1 : 0));
  // One that was cut off by a kill is no backup, and mustn't take the place of one. A newer one than the current may
  // only look so: another opener may be writing it.
  const current = stampOf(basename(currentBackup));
  const cutOff = backups.filter(({ file }) => isCutOff(file));
  const old = backups.filter((backup) => !cutOff.includes(backup)).slice(keep - 1);
  for (const { file } of [...old, ...cutOff.filter(({ stamp }) => stamp < current)]) {
    // Another opener that is done may be deleting the same ones.
    for (const suffix of ["", "-journal"]) rmSync(file + suffix, { force: true });
  }
}

function isCutOff(backup: string): boolean {
  return existsSync(`${backup}-journal`) || statSync(backup, { throwIfNoEntry: false })?.size === 0;
}

export function journalPath(path: string): string {
  return `${path}.pending-migration.json`;
}

/** Replaces a file by the value's JSON text, so that it lasts once this returns. */
export function durableJson(path: string, value: unknown): void {
  replacePrivateFile(path, JSON.stringify(value));
}

/**
 * Refuses to start a new store where an old one was lost: its backups or journal are still there.
 * `empty` judges an existing file without content, whose SQLite sidecars say nothing.
 */
export function assertRecoveryState(path: string, empty = false): void {
  if (path === ":memory:" || (!empty && existsSync(path)) || !existsSync(dirname(path))) return;
  const name = basename(path);
  const leftovers = [basename(journalPath(path)), ...(empty ? [] : [`${name}-wal`, `${name}-shm`])];
  const lost = readdirSync(dirname(path)).some(
    (entry) => leftovers.includes(entry) || entry.startsWith(`${name}.legacy-`) || entry.startsWith(`${name}.pre-v`),
  );
  if (!lost) return;
  // Another opener may have created the store since the first look; then these files are its own.
  if (!empty && existsSync(path)) return;
  throw new SqliteLifecycleError(
    "unsupported-legacy",
    "Database is missing or empty but recovery files exist; restore the owner before opening",
  );
}

/** Finds what an interrupted run left behind. `applied` is the length of the live ledger. */
export function readRecovery(
  path: string,
  migrations: readonly PreparedMigration[],
  applied: number,
): RecoveryPoint | null {
  if (path === ":memory:") return null;
  const record = readJournal(path);
  if (!record) return null;
  const backupPath = join(dirname(path), record.backup);
  if (!existsSync(backupPath)) {
    throw new SqliteLifecycleError("io", "Pending migration recovery point is missing");
  }
  withReadOnlyDatabase(backupPath, (backup) => {
    const appliedBefore = validateHistory(backup, migrations);
    if (record.targetVersion > migrations.length && applied > appliedBefore) {
      throw new SqliteLifecycleError("newer-schema", "A newer data upgrade is incomplete");
    }
    assertIntact(backup);
  });
  return { backupPath, targetVersion: record.targetVersion };
}

/** Null when no change is under way. */
function readJournal(path: string): PendingMigrationRecord | null {
  const text = readFileIfPresent(journalPath(path));
  if (text === null) return null;
  const record: unknown = JSON.parse(text.toString());
  if (!isPendingMigration(record, basename(path))) {
    throw new SqliteLifecycleError("history-mismatch", "Invalid pending migration recovery record");
  }
  return record;
}

function isPendingMigration(value: unknown, name: string): value is PendingMigrationRecord {
  if (!isRecord(value)) return false;
  const { backup, targetVersion } = value;
  return (
    typeof backup === "string" &&
    backup === basename(backup) &&
    backup.startsWith(`${name}.pre-v`) &&
    backup.endsWith(".sqlite") &&
    isWholeNumber(targetVersion, 1)
  );
}

/**
 * Makes sure of a backup and notes it in the journal; only then may the schema change. `existing` is what `readRecovery`
 * has just found. The caller may hold the store's write lock, so the copy is taken over a connection of its own.
 */
export function beginRecovery(
  path: string,
  migrations: readonly PreparedMigration[],
  existing: RecoveryPoint | null,
): RecoveryPoint | null {
  if (path === ":memory:") return null;
  const targetVersion = migrations.length;
  const backupPath =
    existing?.backupPath ?? withReadOnlyDatabase(path, (store) => createBackup(store, path, targetVersion)!);
  const record: PendingMigrationRecord = { backup: basename(backupPath), targetVersion };
  durableJson(journalPath(path), record);
  return { backupPath, targetVersion };
}

/** Another opener that finished the same run may have deleted the journal already. */
export function finishRecovery(path: string): void {
  rmSync(journalPath(path), { force: true });
}

function assertIntact(backup: DatabaseSync): void {
  const findings = backup.prepare("PRAGMA quick_check").all();
  if (findings.length !== 1 || findings[0]?.quick_check !== "ok") {
    throw new SqliteLifecycleError("io", "Invalid recovery point");
  }
}
