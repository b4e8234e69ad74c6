import { setTimeout } from "node:timers/promises";

/** Waits, and keeps no process from ending. */
export function pause(ms: number): Promise<void> {
  return setTimeout(ms, undefined, { ref: false });
}
