import { lstatSync, mkdirSync, readdirSync, renameSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { uptime } from "node:os";
import { join } from "node:path";
import { canonicalJson } from "@quillmoor/encoding/canonical-json";
import { randomUUID } from "@quillmoor/encoding/digests";
import { isRecord, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { createPrivateFile, isFileError, readPrivateFile } from "@quillmoor/private-files/private-files";
import { isBusy } from "@quillmoor/sqlite-node/errors";
import { takeExclusiveFile } from "@quillmoor/sqlite-node/exclusive-file";
import { processStat } from "@quillmoor/sqlite-node/process-stat";
import { sleep } from "./sleep.ts";

const LOCK = ".write-lock";
const MAX_WAIT_MS = 250;
const RETRY_MS = 5;
const MAX_OWNER_BYTES = 4096;
const MS_PER_TICK = 10;

/** Callers branch on `code`. */
class MemoryRootLocked extends Error {
  override readonly name = "MemoryRootLocked";
  readonly code: "EEXIST" | "MEMORY_BUSY";

  constructor(message: string, code: "EEXIST" | "MEMORY_BUSY") {
    super(message);
    this.code = code;
  }
}

interface LockOwner {
  readonly pid: number;
  /** When it took the lock, in ms since 1970. */
  readonly since: number;
}

/**
 * Lets one at a time into a memory, among all processes. The lock is a directory that comes and goes in one rename,
 * always with its owner's id inside, so a process that is killed leaves a whole lock or none.
 */
export class RootLock {
  readonly lock: string;
  readonly #root: string;
  #held = false;

  constructor(root: string) {
    this.#root = root;
    this.lock = join(root, LOCK);
  }

  get held(): boolean {
    return this.#held;
  }

  /** Waits for a living holder for a moment, and takes the lock of a dead one. */
  acquire(): void {
    const deadline = performance.now() + MAX_WAIT_MS;
    let unreadable = 0;
    while (!this.#tryToClaim()) {
      const owner = this.#readOwner();
      const isAbandoned = this.#isAbandoned(owner);
      if (isAbandoned && this.#breakAbandoned()) continue;
      // Perhaps this very thread has it, which can't wait for itself.
      if (!isAbandoned && owner?.pid === process.pid) throw busy();
      unreadable = owner === null ? unreadable + 1 : 0;
      if (performance.now() >= deadline) {
        if (owner !== null) throw busy();
        // Once means nothing: the holder may just have let go.
        if (unreadable > 1) throw new Error("Memory root lock has incomplete metadata; recovery required");
      }
      sleep(RETRY_MS);
    }
  }

  /** Takes the lock if nobody has it. */
  claim(): void {
    const prepared = this.#ownName();
    mkdirSync(prepared, { mode: 0o700 });
    try {
      const ownerPath = join(prepared, "owner.json");
      writeFileSync(ownerPath, canonicalJson({ pid: process.pid }), { flag: "wx", mode: 0o600 });
      // By this machine's clock, which tells when processes began: a shared folder may go by another one.
      const now = new Date();
      for (const path of [ownerPath, prepared]) utimesSync(path, now, now);
      this.#moveInto(prepared);
    } catch (error) {
      rmSync(prepared, { recursive: true, force: true });
      throw error;
    }
    this.#held = true;
    this.sweepStaged();
  }

  release(): void {
    if (!this.#held) return;
    const retired = this.#retire();
    this.#held = false;
    rmSync(retired, { recursive: true, force: true });
  }

  /** Removes what processes left behind that died while they took the lock or gave it up. */
  sweepStaged(): void {
    for (const name of readdirSync(this.#root)) {
      const pid = Number(/^\.write-lock\.(\d+)\./.exec(name)?.[1]);
      if (!isWholeNumber(pid, 1)) continue;
      const path = join(this.#root, name);
      const found = lstatSync(path, { throwIfNoEntry: false });
      if (found && isSurelyGone({ pid, since: found.mtimeMs })) rmSync(path, { recursive: true, force: true });
    }
  }

  #tryToClaim(): boolean {
    try {
      this.claim();
      return true;
    } catch (error) {
      if (isFileError(error, "EEXIST")) return false;
      throw error;
    }
  }

  #moveInto(prepared: string): void {
    try {
      renameSync(prepared, this.lock);
    } catch (error) {
      const isHeld = ["ENOTEMPTY", "EEXIST", "EPERM", "EACCES"].some((code) => isFileError(error, code));
      throw isHeld ? new MemoryRootLocked("Memory root lock is held", "EEXIST") : error;
    }
  }

  /** In one rename: an emptied lock could be replaced by another's before it is removed. */
  #retire(): string {
    const retired = `${this.#ownName()}.released`;
    renameSync(this.lock, retired);
    return retired;
  }

  #ownName(): string {
    return `${this.lock}.${process.pid}.${randomUUID()}`;
  }

  // A lock that its holder can't give up any more

  #isAbandoned(owner: LockOwner | null): boolean {
    if (owner !== null) return hasEnded(owner);
    // After a power cut the owner's file may be empty, and nobody from before it holds anything.
    const found = lstatSync(this.lock, { throwIfNoEntry: false });
    return found !== undefined && found.mtimeMs < Date.now() - uptime() * 1000;
  }

  /** False while another waiter is at it: of two, the second would take away the lock that the first has got. */
  #breakAbandoned(): boolean {
    const free = takeIfFree(`${this.lock}-breaker`);
    if (free === null) return false;
    try {
      if (this.#isAbandoned(this.#readOwner())) rmSync(this.#retire(), { recursive: true, force: true });
      return true;
    } finally {
      free();
    }
  }

  /** Null when the lock is gone again, or doesn't say. */
  #readOwner(): LockOwner | null {
    let since = 0;
    let owner: unknown;
    try {
      const bytes = readPrivateFile(join(this.lock, "owner.json"), (stats) => {
        if (!stats.isFile() || stats.size > MAX_OWNER_BYTES) throw new Error("Not a lock's owner");
        since = stats.mtimeMs;
      });
      if (bytes === null) return null;
      owner = JSON.parse(bytes.toString());
    } catch {
      return null;
    }
    if (!isRecord(owner) || !isWholeNumber(owner.pid, 1)) throw new Error("Invalid memory lock owner");
    return { pid: owner.pid, since };
  }
}

function busy(): MemoryRootLocked {
  return new MemoryRootLocked("Memory root is busy", "MEMORY_BUSY");
}

function takeIfFree(path: string): (() => void) | null {
  createPrivateFile(path);
  // SQLite would go through a link, and write to whatever is there.
  if (!lstatSync(path).isFile()) throw new Error("The breaker of the memory lock is no regular file");
  try {
    return takeExclusiveFile(path);
  } catch (error) {
    if (isBusy(error)) return null;
    throw error;
  }
}

/** Also when another process has the id by now: it began after the lock was taken. */
function hasEnded({ pid, since }: LockOwner): boolean {
  let refusal: unknown = null;
  try {
    process.kill(pid, 0);
  } catch (error) {
    if (isFileError(error, "ESRCH")) return true;
    refusal = error;
  }
  if (isOver(pid) || startOf(pid) > latestMoment(since)) return true;
  if (refusal !== null) throw refusal;
  return false;
}

/** Some file systems keep whole seconds only, and such a time may stand for any moment of its second. */
function latestMoment(fileTime: number): number {
  return fileTime % 1000 === 0 ? fileTime + 999 : fileTime;
}

/** Whether a process has stopped that still has its id. Its last threads may yet be in the middle of a rename. */
function isOver(pid: number): boolean {
  const state = processStat(pid)?.state;
  if (state !== "Z" && state !== "X") return false;
  try {
    return readdirSync(`/proc/${pid}/task`).length === 1;
  } catch (error) {
    if (isFileError(error, "ENOENT")) return true;
    throw error;
  }
}

function isSurelyGone(owner: LockOwner): boolean {
  try {
    return hasEnded(owner);
  } catch {
    // Some process is there, and the system won't tell more.
    return false;
  }
}

/** In ms since 1970; 0 where the system doesn't tell when another process began. */
function startOf(pid: number): number {
  const own = processStat(process.pid);
  const other = processStat(pid);
  if (own === null || other === null) return pid === process.pid ? Date.now() - process.uptime() * 1000 : 0;
  const ownStart = Number(own.start);
  // The larger is right: the first stands still while the machine sleeps, and some containers give their own uptime.
  const ownAge = Math.max(process.uptime() * 1000, uptime() * 1000 - ownStart * MS_PER_TICK);
  return Date.now() - ownAge + (Number(other.start) - ownStart) * MS_PER_TICK;
}
