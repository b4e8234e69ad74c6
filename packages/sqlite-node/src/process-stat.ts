import { readFileSync } from "node:fs";
import { isFileError } from "@quillmoor/private-files/private-files";

export interface ProcessStat {
  /** One letter; "Z" and "X" are processes that have ended. */
  readonly state: string;
  /** The id of the process that leads the session. */
  readonly session: number;
  /** In clock ticks since the system's start. */
  readonly start: string;
}

/** False for a process that has ended as well, of which its parent hasn't heard yet. */
export function isRunning(stat: ProcessStat | null): stat is ProcessStat {
  return stat !== null && stat.state !== "Z" && stat.state !== "X";
}

/** What Linux tells of a process; null when there is none with this id, and on every other system. */
export function processStat(pid: number): ProcessStat | null {
  let line: string;
  try {
    line = readFileSync(`/proc/${pid}/stat`, "utf8");
  } catch (error) {
    // The process may also end between the opening of the file and its reading.
    if (isFileError(error, "ENOENT") || isFileError(error, "ESRCH")) return null;
    throw error;
  }
  // The program's name comes before, in brackets, and may hold brackets and blanks itself.
  const fields = line.slice(line.lastIndexOf(")") + 2).split(" ");
  return { state: fields[0]!, session: Number(fields[3]), start: fields[19]! };
}
