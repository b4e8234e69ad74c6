import { lstatSync, rmdirSync } from "node:fs";
import { DatabaseSync } from "node:sqlite";

/** A directory at a lock's path is a lease of an older form of lock; this long after its last renewal it is void. */
const LEGACY_OWNER_LEASE_EXPIRED_MS = 60_000;

/** Callers branch on `code`, here as on the far side of a worker's port. */
export class FileLocked extends Error {
  readonly code = "ELOCKED";
  readonly file: string;

  constructor(message: string, file: string, options?: ErrorOptions) {
    super(message, options);
    this.file = file;
  }
}

const held = new Set<DatabaseSync>();

/**
 * Holds the file against every other process and thread until the returned function is called, or raises SQLite's busy
 * error at once. While it is held, nothing in this process may open and close the file: that would free it silently.
 */
export function takeExclusiveFile(path: string): () => void {
  const connection = new DatabaseSync(path, { timeout: 0 });
  try {
    // In memory, the journal costs no file and a killed holder leaves none behind that the next would have to play back.
    // Two that begin EXCLUSIVE together can both be refused; IMMEDIATE always lets one of them in.
    // The change is never committed: it fails where the file can't be written, since SQLite wouldn't lock it either.
    connection.exec("PRAGMA journal_mode=MEMORY; BEGIN IMMEDIATE; PRAGMA user_version=1");
  } catch (error) {
    connection.close();
    throw error;
  }
  // A connection that nobody refers to is closed by the garbage collector, and its lock with it.
  held.add(connection);
  return () => {
    held.delete(connection);
    connection.close();
  };
}

/** Removes an expired lease from a lock's path. False when there is none, or it is still good or in use. */
export function removeExpiredLease(path: string): boolean {
  const found = lstatSync(path, { throwIfNoEntry: false });
  if (!found?.isDirectory() || Date.now() - found.mtimeMs <= LEGACY_OWNER_LEASE_EXPIRED_MS) return false;
  try {
    rmdirSync(path);
    return true;
  } catch {
    // Not empty, or gone already: either way the next attempt to lock tells.
    return false;
  }
}
