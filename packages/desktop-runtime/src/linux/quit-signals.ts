import type { Off, Veto } from "../contract/events.ts";

/** npm passes a Ctrl+C on to a program that has got it from the terminal already. */
const DOUBLED_MS = 500;
/** Whoever presses Ctrl+C again by then insists. Later, they only ask once more. */
const INSISTING_MS = 10_000;

/** Tells of the signals that ask the program to quit, and ends it with code 0 unless that is prevented. */
export function onQuitSignal(quitRequest: (urgent: boolean) => Veto): Off {
  let lastInterrupt = Number.NEGATIVE_INFINITY;
  const heard = (signal: NodeJS.Signals) => {
    let urgent = true;
    if (signal === "SIGINT") {
      const now = performance.now();
      const passed = now - lastInterrupt;
      if (passed <= DOUBLED_MS) return;
      lastInterrupt = now;
      urgent = passed <= INSISTING_MS;
    }
    if (!quitRequest(urgent)) process.exit(0);
  };
  const signals = ["SIGINT", "SIGTERM", "SIGHUP"] as const;
  for (const signal of signals) process.on(signal, heard);
  return () => {
    for (const signal of signals) process.off(signal, heard);
  };
}
