// A thread that ends its process and all below that, when there are too many: a page that multiplies stops the machine.
import { readdirSync, readFileSync, writeSync } from "node:fs";

const MOST = 200;
const CHECK_MS = 200;

setInterval(() => {
  const below = processesBelow(process.pid);
  if (below.length <= MOST) return;
  writeSync(2, `There are ${below.length} processes: a page multiplies.\n`);
  for (const pid of [...below, process.pid]) {
    try {
      process.kill(pid, "SIGKILL");
    } catch {
      // It has gone with its parent.
    }
  }
}, CHECK_MS);

function processesBelow(root: number): number[] {
  const children = new Map<number, number[]>();
  for (const pid of readdirSync("/proc").map(Number)) {
    const parent = pid > 0 ? parentOf(pid) : null;
    if (parent !== null) children.set(parent, [...(children.get(parent) ?? []), pid]);
  }
  const found = [root];
  for (const pid of found) found.push(...(children.get(pid) ?? []));
  return found.slice(1);
}

function parentOf(pid: number): number | null {
  try {
    return Number(/^PPid:\s*(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, "utf8"))?.[1]);
  } catch {
    return null; // It has ended meanwhile.
  }
}
