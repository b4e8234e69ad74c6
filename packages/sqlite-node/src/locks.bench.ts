/*
 * Compares 50 file replacements, each under a lock taken and freed for it alone, with the same 50
 * replacements made without a lock.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { replacePrivateFile } from "@quillmoor/private-files/private-files";
import { lockFileExclusive } from "./locks.ts";

const CHANGES = 50;
const directory = mkdtempSync(join(tmpdir(), "locks-bench-"));
const path = join(directory, "document.json");
/**
 * Both sides write this same text, so the locking is all that differs between them.
 */
const text = JSON.stringify({ revision: 1, title: "x".repeat(500) });

async function changeLocked(): Promise<void> {
  for (let change = 0; change < CHANGES; change += 1) {
    const release = await lockFileExclusive(`${path}.lock`);
    replacePrivateFile(path, text);
    // Awaited, so that the next round finds the lock free.
    await release();
  }
}

function changePlainly(): void {
  for (let change = 0; change < CHANGES; change += 1) replacePrivateFile(path, text);
}

await reportComparedTimes(
  `${CHANGES} durable changes under a lock`,
  changeLocked,
  changePlainly,
  "those without one",
  2.5,
);
rmSync(directory, { recursive: true });
