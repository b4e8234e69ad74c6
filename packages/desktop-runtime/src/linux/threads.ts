import { readdirSync, readFileSync } from "node:fs";

/** For how long a thread has had a processor since it began, in milliseconds; 0 once it has ended. */
export function workOf(process: number, thread = process): number {
  return Number(read(`/proc/${process}/task/${thread}/schedstat`).split(" ")[0]) / 1_000_000;
}

/** The thread of this name in each process of a session that was started with the option, by the process. */
export function findThreads(session: number, option: string, name: string): Map<number, number> {
  const found = new Map<number, number>();
  for (const process of numbersIn("/proc")) {
    if (!(process > 0) || sessionOf(process) !== session) continue;
    if (!read(`/proc/${process}/cmdline`).includes(option)) continue;
    const thread = numbersIn(`/proc/${process}/task`).find(
      (each) => read(`/proc/${process}/task/${each}/comm`) === `${name}\n`,
    );
    if (thread !== undefined) found.set(process, thread);
  }
  return found;
}

function sessionOf(process: number): number {
  // The program's name comes before, in parentheses, and may hold anything.
  return Number(read(`/proc/${process}/stat`).split(") ").at(-1)!.split(" ")[3]);
}

function numbersIn(directory: string): number[] {
  try {
    return readdirSync(directory).map(Number);
  } catch {
    return []; // The process has ended meanwhile.
  }
}

function read(file: string): string {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return ""; // The same.
  }
}
