import { chmodSync, readFileSync, rmSync } from "node:fs";
import { uptime } from "node:os";
import { isAbsolute } from "node:path";
import { setTimeout } from "node:timers/promises";
import {
  createPrivateFile,
  isClosedToOthers,
  isFileError,
  isPrivatePath,
  readPrivateFile,
  replacePrivateFile,
} from "@quillmoor/private-files/private-files";
import { FileLocked, removeExpiredLease, takeExclusiveFile } from "./exclusive-file.ts";
import { isRunning, processStat } from "./process-stat.ts";

/** Names the process that holds a writer lock, in "<lock>.owner.json" beside it. */
export interface WriterOwnerRecord {
  readonly version: 1;
  readonly pid: number;
  readonly boot: string;
  readonly start: string;
  readonly claim: string;
  readonly released: boolean;
}

/** A record that doesn't tell whether its writer still runs. No waiting changes that. */
class InvalidOwner extends Error {
  readonly code = "INVALID_OWNER";
}

const MAX_RECORD_BYTES = 4096;
const RETRY_MS = 1000;
const CLOCK_TOLERANCE_MS = 60_000;

/** Makes this process the one writer of what the lock file stands for, or fails at once with code "ELOCKED". */
export function acquireProcessWriter(path: string): () => void {
  if (!isAbsolute(path)) throw new Error("Writer lock requires an absolute path");
  try {
    return becomeWriter(path);
  } catch (cause) {
    throw new FileLocked("Writer lock is already being held or ownership cannot be verified", path, { cause });
  }
}

/** `acquireProcessWriter` with waiting retries, which also clears away the expired lease of an older form of lock. */
export async function acquireOwnerLock(path: string, { retries = 0 } = {}): Promise<() => void> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      return acquireProcessWriter(path);
    } catch (error) {
      if (!(error instanceof FileLocked)) throw error;
      if (removeExpiredLease(path)) continue;
      if (attempt >= retries) throw error;
    }
    await setTimeout(RETRY_MS);
  }
}

function becomeWriter(path: string): () => void {
  createPrivateFile(path);
  if (!isPrivatePath(path)) throw new Error("Writer lock must be a private regular file");
  // A restored directory may hold a write-protected one, which nobody could lock.
  chmodSync(path, 0o600);
  const recordPath = `${path}.owner.json`;
  const unlock = takeExclusiveFile(path);
  try {
    refuseLivingOwner(recordPath);
    const claim = crypto.randomUUID();
    writeRecord(recordPath, { version: 1, pid: process.pid, ...ownIdentity(), claim, released: false });
    return releaseOnce(recordPath, claim, unlock);
  } catch (error) {
    unlock();
    throw error;
  }
}

function releaseOnce(recordPath: string, claim: string, unlock: () => void): () => void {
  let released = false;
  return () => {
    if (released) return;
    released = true;
    try {
      const record = readRecord(recordPath)?.record;
      if (record === undefined) return;
      if (record.claim !== claim) throw new Error("Writer identity changed before release");
      // Said before the file is free, so that the next holder needn't look for this process.
      recordRelease(recordPath, record);
    } finally {
      unlock();
    }
  };
}

function recordRelease(path: string, record: WriterOwnerRecord): void {
  try {
    writeRecord(path, { ...record, released: true });
  } catch (error) {
    // On a full disk the old record would stay, and keep everybody out for as long as this process lives.
    rmSync(path);
    throw error;
  }
}

/** The file lock alone doesn't show a writer that lost its connection but still runs. */
function refuseLivingOwner(recordPath: string): void {
  const found = readRecord(recordPath);
  if (found === null || found.record.released) return;
  if (isAlive(found.record, found.writtenAt)) throw new Error(`Writer owner ${found.record.pid} is still alive`);
}

function writeRecord(path: string, { version, pid, boot, start, claim, released }: WriterOwnerRecord): void {
  replacePrivateFile(path, JSON.stringify({ version, pid, boot, start, claim, released }));
}

function readRecord(path: string): { record: WriterOwnerRecord; writtenAt: number } | null {
  let writtenAt = 0;
  const bytes = readPrivateFile(path, (stats) => {
    if (!isClosedToOthers(stats) || stats.size > MAX_RECORD_BYTES) throw new InvalidOwner("Invalid writer owner file");
    writtenAt = stats.mtimeMs;
  });
  return bytes === null ? null : { record: parseRecord(bytes.toString()), writtenAt };
}

function parseRecord(text: string): WriterOwnerRecord {
  const record = parseJson(text) as WriterOwnerRecord | null;
  const valid =
    record?.version === 1 &&
    Number.isSafeInteger(record.pid) &&
    record.pid >= 1 &&
    typeof record.boot === "string" &&
    typeof record.start === "string" &&
    typeof record.claim === "string" &&
    typeof record.released === "boolean";
  if (!valid) throw new InvalidOwner("Invalid writer owner identity");
  return record;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new InvalidOwner((error as Error).message);
  }
}

interface ProcessIdentity {
  readonly boot: string;
  readonly start: string;
}

function isAlive(owner: WriterOwnerRecord, writtenAt: number): boolean {
  if (process.platform !== "linux" && writtenAt < Date.now() - uptime() * 1000 - CLOCK_TOLERANCE_MS) {
    // Here a process has no start time to tell it by: after a reboot a stranger may run under the owner's id.
    return false;
  }
  const identity = processIdentity(owner.pid);
  return identity?.boot === owner.boot && identity.start === owner.start;
}

function ownIdentity(): ProcessIdentity {
  const identity = processIdentity(process.pid);
  if (identity === null) throw new Error("This process can't be found");
  return identity;
}

/** Tells a process from every other that ever had its id; null when it doesn't run. */
function processIdentity(pid: number): ProcessIdentity | null {
  if (process.platform === "linux") return linuxIdentity(pid);
  try {
    process.kill(pid, 0);
    return { boot: process.platform, start: "unknown" };
  } catch (error) {
    if (isFileError(error, "ESRCH")) return null;
    throw error;
  }
}

function linuxIdentity(pid: number): ProcessIdentity | null {
  const stat = processStat(pid);
  if (!isRunning(stat)) return null;
  return { boot: readFileSync("/proc/sys/kernel/random/boot_id", "utf8").trim(), start: stat.start };
}
