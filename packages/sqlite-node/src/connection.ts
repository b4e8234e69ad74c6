import { chmodSync, existsSync, mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { pathToFileURL } from "node:url";
import { createPrivateFile, isFileError } from "@quillmoor/private-files/private-files";
import { isBusy } from "./errors.ts";

const BUSY_TIMEOUT_MS = 5000;
const BUSY_RETRY_MS = 5;

/** Run on each writing connection: a full or read-only temp directory must not stop those whose own disk has room. */
export const TEMPORARY_IN_MEMORY = "PRAGMA temp_store=MEMORY";

/** Opens a store's file with the store kernel's modes, busy time-out and journal; ":memory:" is no file. */
export function openConnection(path: string, readOnly = false): DatabaseSync {
  const writesFile = !readOnly && path !== ":memory:";
  if (writesFile) {
    const directory = dirname(path);
    mkdirSync(directory, { recursive: true, mode: 0o700 });
    chmodSync(directory, 0o700);
    // SQLite would let others read the new file until its mode is changed, or for good if this process is killed.
    createPrivateFile(path);
    // SQLite opens a write-protected file for reading without a word, and a restored store may have all three.
    for (const suffix of ["", "-wal", "-shm"]) makeWritable(path + suffix);
  }
  const connection = connect(path, readOnly);
  if (readOnly) return connection;
  try {
    switchToWriteAheadLog(connection);
    connection.exec(TEMPORARY_IN_MEMORY);
    return connection;
  } catch (error) {
    connection.close();
    throw error;
  }
}

/**
 * Reads a database and closes it again. `atRest` promises that nobody writes the file meanwhile:
 * then no "-wal" and "-shm" are left beside it, as an ordinary reader of a store leaves them.
 */
export function withReadOnlyDatabase<Result>(
  path: string,
  read: (connection: DatabaseSync) => Result,
  { atRest = false } = {},
): Result {
  // With a journal beside it the file alone may lack changes, or hold some that were never committed.
  const whole = atRest && !existsSync(`${path}-wal`) && !existsSync(`${path}-journal`);
  const connection = connect(whole ? immutableUrl(path) : path, true);
  try {
    return read(connection);
  } finally {
    connection.close();
  }
}

/** For a file that is only read next: a writer killed before the file had its write-ahead log can leave changes in it. */
export function rollBackInterruptedWrite(path: string): void {
  if (!existsSync(path) || !existsSync(`${path}-journal`)) return;
  try {
    openConnection(path).close();
  } catch {
    // Whoever reads the file next says what is wrong with it.
  }
}

function connect(path: string | URL, readOnly: boolean): DatabaseSync {
  return new DatabaseSync(path, {
    readOnly,
    timeout: BUSY_TIMEOUT_MS,
    // On by default in this binding; only the stores that ask for enforcement get it.
    enableForeignKeyConstraints: false,
  });
}

/** Another opener may delete the sidecars at any moment, so nobody asks first whether they are there. */
function makeWritable(path: string): void {
  try {
    chmodSync(path, 0o600);
  } catch (error) {
    if (!isFileError(error, "ENOENT")) throw error;
  }
}

function immutableUrl(path: string): URL {
  const url = pathToFileURL(path);
  url.searchParams.set("immutable", "1");
  return url;
}

/** SQLite doesn't wait for this lock by itself: beside another opener of a new file it would fail at once. */
function switchToWriteAheadLog(connection: DatabaseSync): void {
  const deadline = performance.now() + BUSY_TIMEOUT_MS;
  for (;;) {
    try {
      connection.exec("PRAGMA journal_mode=WAL");
      return;
    } catch (error) {
      if (!isBusy(error) || performance.now() >= deadline) throw error;
    }
    // Asleep, since a spinning opener would starve the one that it waits for.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, BUSY_RETRY_MS);
  }
}
