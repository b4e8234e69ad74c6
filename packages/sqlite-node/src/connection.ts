import { chmodSync, mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { DatabaseSync } from "node:sqlite";

const BUSY_TIMEOUT_MS = 5000;

/** Opens a store's file with the store kernel's modes, busy time-out and journal; ":memory:" is no file. */
export function openConnection(path: string, readOnly = false): DatabaseSync {
  const writesFile = !readOnly && path !== ":memory:";
  if (writesFile) {
    const directory = dirname(path);
    mkdirSync(directory, { recursive: true, mode: 0o700 });
    chmodSync(directory, 0o700);
  }
  const connection = new DatabaseSync(path, {
    readOnly,
    timeout: BUSY_TIMEOUT_MS,
    // On by default in this binding; only the stores that ask for enforcement get it.
    enableForeignKeyConstraints: false,
  });
  if (readOnly) return connection;
  try {
    if (writesFile) chmodSync(path, 0o600);
    connection.exec(`PRAGMA busy_timeout=${BUSY_TIMEOUT_MS}; PRAGMA journal_mode=WAL`);
    return connection;
  } catch (error) {
    connection.close();
    throw error;
  }
}
