import { readdirSync } from "node:fs";
import { isFileError } from "@quillmoor/private-files/private-files";
import { isRunning, type ProcessStat, processStat } from "@quillmoor/sqlite-node/process-stat";

/** What a terminal's program may leave behind when it ends: the other processes of its session. */
interface TerminalProcessSession {
  /** The id of the terminal's program, which leads the session. */
  readonly id: number;
  /** When the leader started, in clock ticks since boot; null when it was gone too soon to tell. */
  readonly born: bigint | null;
  /** The processes that have had their SIGTERM: many take a second one as "stop without cleaning up". */
  readonly asked: Set<string>;
}

interface DrainEntry {
  readonly session: TerminalProcessSession;
  readonly force: boolean;
}

/** What the system offers to find and to end processes. */
export interface NativeSystem {
  readonly platform: NodeJS.Platform;
  stat(pid: number): ProcessStat | null;
  pids(): number[];
  signal(pid: number, signal: "SIGTERM" | "SIGKILL"): void;
}

export const nativeSystem: NativeSystem = {
  platform: process.platform,
  stat: processStat,
  pids: () =>
    readdirSync("/proc")
      .filter((name) => /^\d+$/.test(name))
      .map(Number),
  signal: (pid, signal) => process.kill(pid, signal),
};

export function terminalProcessSession(pid: number, system = nativeSystem): TerminalProcessSession | undefined {
  if (system.platform !== "linux") return undefined;
  return { id: pid, born: startOf(pid, system), asked: new Set() };
}

/** Null also when the look fails: by now the program runs, and mustn't be lost for that. */
function startOf(pid: number, system: NativeSystem): bigint | null {
  try {
    const stat = system.stat(pid);
    return stat === null ? null : BigInt(stat.start);
  } catch {
    return null;
  }
}

/** Signals every process that is left of these sessions, and counts them. Only Linux tells which they are. */
export function drainTerminalProcessSessions(entries: readonly DrainEntry[], system = nativeSystem): number {
  if (system.platform !== "linux") return 0;
  const leaders = new Map(entries.map((entry) => [entry.session.id, entry]));
  for (const { session } of leaders.values()) {
    if (isReused(session, system)) leaders.delete(session.id);
  }
  if (leaders.size === 0) return 0;
  return system.pids().filter((pid) => isLeft(pid, leaders, system)).length;
}

/** A leader that is gone may still have its session. One that started at another time is a stranger with its id. */
function isReused({ id, born }: TerminalProcessSession, system: NativeSystem): boolean {
  const stat = born === null ? null : system.stat(id);
  return stat !== null && BigInt(stat.start) !== born;
}

function isLeft(pid: number, leaders: ReadonlyMap<number, DrainEntry>, system: NativeSystem): boolean {
  const stat = system.stat(pid);
  if (!isRunning(stat)) return false;
  const entry = leaders.get(stat.session);
  if (entry === undefined) return false;
  const { born, asked } = entry.session;
  if (born === null) return true;
  // Of an older session with the same id.
  if (BigInt(stat.start) < born) return false;
  if (entry.force) return signalled(pid, "SIGKILL", system);
  const process = `${pid} ${stat.start}`;
  if (!asked.has(process) && !signalled(pid, "SIGTERM", system)) return false;
  asked.add(process);
  return true;
}

/** False for a process that has ended, and for another user's, which one `sudo` is enough to leave here. */
function signalled(pid: number, signal: "SIGTERM" | "SIGKILL", system: NativeSystem): boolean {
  try {
    system.signal(pid, signal);
    return true;
  } catch (error) {
    if (isFileError(error, "ESRCH") || isFileError(error, "EPERM")) return false;
    throw error;
  }
}
