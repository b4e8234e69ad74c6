// An identity write behind the commit fence against the same write in the same transaction without it.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { reportRatio } from "@quillmoor/encoding/testing/compared-times";
import { WorkerOwner } from "@quillmoor/worker-owner/client";
import { serveCommitFence } from "./commit-fence.ts";

// Many short rounds, since every write waits for the disk, which others use too.
const WRITES = 20;
const ROUNDS = 300;

const directory = mkdtempSync(join(tmpdir(), "quillmoor-fence-bench-"));
const identityFence = new SharedArrayBuffer(16);
const stop = serveCommitFence(identityFence, () => true);
const { owner } = await WorkerOwner.open<{ measure(fenced: boolean, writes: number): number }>(
  new URL("./commit-fence.bench.fixture.ts", import.meta.url),
  { name: "Bench", workerData: { directory, data: { identityFence } } },
);
const times = { fenced: Number.POSITIVE_INFINITY, open: Number.POSITIVE_INFINITY };
for (let round = 0; round < ROUNDS; round += 1) {
  times.fenced = Math.min(times.fenced, await owner.call.measure(true, WRITES));
  times.open = Math.min(times.open, await owner.call.measure(false, WRITES));
}
const micro = (time: number) => `${((time * 1000) / WRITES).toFixed(0)} µs`;
reportRatio(
  { what: "a fenced write", plainly: "one without a fence", ratio: times.fenced / times.open, limit: 2 },
  `${micro(times.fenced)} against ${micro(times.open)}`,
);
await owner.close();
stop();
rmSync(directory, { recursive: true });
