// Replacing a small file durably under its lock, against the same without a lock.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { replacePrivateFile } from "@quillmoor/private-files/private-files";
import { lockFileExclusive } from "./locks.ts";

const CHANGES = 200;
const ROUNDS = 5;
const directory = mkdtempSync(join(tmpdir(), "locks-bench-"));
const path = join(directory, "document.json");
const text = JSON.stringify({ revision: 1, title: "x".repeat(500) });

async function changeLocked(): Promise<void> {
  const release = await lockFileExclusive(`${path}.lock`);
  replacePrivateFile(path, text);
  await release();
}

async function measure(change: () => void | Promise<void>): Promise<number> {
  const start = performance.now();
  for (let left = CHANGES; left > 0; left -= 1) await change();
  return ((performance.now() - start) * 1000) / CHANGES;
}

const plain: number[] = [];
const locked: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  plain.push(await measure(() => replacePrivateFile(path, text)));
  locked.push(await measure(changeLocked));
}
const [plainBest, lockedBest] = [Math.min(...plain), Math.min(...locked)];
const times = `${lockedBest.toFixed(0)} µs against ${plainBest.toFixed(0)} µs`;
console.log(`a locked change: ${(lockedBest / plainBest).toFixed(2)} of one without a lock (${times})`);
rmSync(directory, { recursive: true });
