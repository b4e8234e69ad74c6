// A thread that ends its process when that has started too many others: a page that multiplies stops the whole machine.
import { readdirSync, readFileSync, writeSync } from "node:fs";

const MOST = 200;
const CHECK_MS = 200;

setInterval(() => {
  const count = countBelow(process.pid);
  if (count <= MOST) return;
  writeSync(2, `A page multiplies: ${count} processes\n`);
  process.kill(process.pid, "SIGKILL");
}, CHECK_MS);

function countBelow(root: number): number {
  const children = new Map<number, number[]>();
  for (const pid of readdirSync("/proc").map(Number)) {
    const parent = pid > 0 ? parentOf(pid) : null;
    if (parent !== null) children.set(parent, [...(children.get(parent) ?? []), pid]);
  }
  const found = [root];
  for (const pid of found) found.push(...(children.get(pid) ?? []));
  return found.length - 1;
}

function parentOf(pid: number): number | null {
  try {
    return Number(/^PPid:\s*(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, "utf8"))?.[1]);
  } catch {
    return null; // It has ended meanwhile.
  }
}
