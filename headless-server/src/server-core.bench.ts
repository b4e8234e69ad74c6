// The start of the server core on an existing directory, held against a worker that only imports the same modules and
// opens the same directory.
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { reportRatio } from "@quillmoor/encoding/testing/compared-times";
import { ownerEntry, WorkerOwner } from "@quillmoor/worker-owner/client";

const ROUNDS = 25;
/**
 * Made once and shared by both kinds of start, so they open the same files.
 */
const directory = mkdtempSync(join(tmpdir(), "quillmoor-server-core-bench-"));
const workerData = { directory };

async function startCore() {
  const entry = ownerEntry(import.meta.url, "server-core");
  const { owner } = await WorkerOwner.open(entry, { name: "Server core", workerData });
  return () => owner.close();
}

async function startBare() {
  const worker = new Worker(new URL("./server-core.bench.fixture.ts", import.meta.url), { workerData });
  await once(worker, "message");
  return async () => {
    // The listener is there before the message goes out, so an exit that follows quickly isn't
    // missed.
    const ended = once(worker, "exit");
    worker.postMessage("close");
    await ended;
  };
}

/**
 * The clock covers `start` alone. The close comes after the reading, yet is awaited, so the next
 * start finds the directory released.
 */
async function time(start: () => Promise<() => Promise<unknown>>): Promise<number> {
  const begin = performance.now();
  const close = await start();
  const elapsed = performance.now() - begin;
  await close();
  return elapsed;
}

/**
 * Sorts the given array in place. With 25 times the index is 25 >> 1 = 12, the thirteenth
 * smallest, so a few slow rounds don't move the result.
 */
const median = (times: number[]) => times.sort((left, right) => left - right)[times.length >> 1]!;

try {
  // This time is dropped: the first start finds an empty directory, and the rounds are to measure
  // an existing one.
  await time(startCore);
  const [core, bare]: [number[], number[]] = [[], []];
  // The two kinds take turns, so a machine that slows down midway burdens both.
  for (let round = 0; round < ROUNDS; round += 1) {
    bare.push(await time(startBare));
    core.push(await time(startCore));
  }
  const [coreTime, bareTime] = [median(core), median(bare)];
  reportRatio(
    {
      what: "start of the server core",
      plainly: "a worker that opens the same directory",
      ratio: coreTime / bareTime,
      limit: 1.2,
    },
    `${coreTime.toFixed(0)} ms`,
  );
} finally {
  rmSync(directory, { recursive: true });
}
