import { isAbsolute } from "node:path";
import { setTimeout } from "node:timers/promises";
import { ownerEntry, WorkerOwner } from "@quillmoor/worker-owner/client";
import { FileLocked } from "./exclusive-file.ts";
import type { LockMethods } from "./lock.worker.ts";

const FIRST_WAIT_MS = 20;
const LONGEST_WAIT_MS = 200;

let worker: Promise<WorkerOwner<LockMethods>> | null = null;

/** This thread's lock worker, started at the first call and again after it failed. */
export function lockWorker(): Promise<WorkerOwner<LockMethods>> {
  worker ??= startLockWorker();
  return worker;
}

function startLockWorker(): Promise<WorkerOwner<LockMethods>> {
  const started = WorkerOwner.open<LockMethods>(ownerEntry(import.meta.url, "lock"), {
    name: "Lock files",
    onFailure: forget,
  }).then(({ owner }) => owner);
  started.catch(forget);
  return started;

  function forget(): void {
    if (worker === started) worker = null;
  }
}

/**
 * Locks a file for one short change; the holder must release it whether the change succeeded or failed. What a process owns
 * for as long as it lives, a store or a profile, takes `acquireProcessWriter` instead. Both stand on `takeExclusiveFile`,
 * which is for those who can't wait for another thread.
 */
export async function lockFileExclusive(path: string, { retries = 20 } = {}): Promise<() => Promise<void>> {
  if (!isAbsolute(path)) throw new Error("Lock requires an absolute path");
  const { call } = await lockWorker();
  let wait = FIRST_WAIT_MS;
  for (let attempt = 0; ; attempt += 1) {
    const token = await call.exclusive(path);
    if (token !== null) return () => call.release(token);
    if (attempt >= retries) throw new FileLocked("Lock file is already being held", path);
    await setTimeout(wait);
    wait = Math.min(wait * 2, LONGEST_WAIT_MS);
  }
}
