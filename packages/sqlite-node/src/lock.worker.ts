// Holds file locks for the thread that started it. Each is known to that thread by a token.
import { chmodSync, lstatSync } from "node:fs";
import { createPrivateFile, isPrivateFile } from "@quillmoor/private-files/private-files";
import { serveWorkerOwner } from "@quillmoor/worker-owner/server";
import { isBusy } from "./errors.ts";
import { FileLocked, removeExpiredLease, takeExclusiveFile } from "./exclusive-file.ts";
import { acquireOwnerLock } from "./writer-lock.ts";

export type LockMethods = typeof methods;

const releases = new Map<number, () => void>();
let lastToken = 0;

const methods = {
  /** Null while another holder has the file. */
  exclusive(path: string): number | null {
    if (!prepare(path)) return null;
    try {
      return grant(takeExclusiveFile(path));
    } catch (error) {
      if (isBusy(error)) return null;
      throw error;
    }
  },

  async owner(path: string): Promise<number | null> {
    try {
      return grant(await acquireOwnerLock(path));
    } catch (error) {
      if (error instanceof FileLocked) return null;
      throw error;
    }
  },

  release(token: number): void {
    const release = releases.get(token);
    releases.delete(token);
    release?.();
  },
};

function grant(release: () => void): number {
  lastToken += 1;
  releases.set(lastToken, release);
  return lastToken;
}

/** Whether a lock may be tried on the path; false while an older form of lock stands there. */
function prepare(path: string): boolean {
  removeExpiredLease(path);
  createPrivateFile(path);
  const found = lstatSync(path);
  if (found.isDirectory()) return false;
  if (!isPrivateFile(found)) throw new Error("Lock must be a private regular file");
  // A restored directory may hold a write-protected one, which nobody could lock.
  chmodSync(path, 0o600);
  return true;
}

serveWorkerOwner(() => ({
  methods,
  close() {
    for (const token of releases.keys()) methods.release(token);
  },
}));
