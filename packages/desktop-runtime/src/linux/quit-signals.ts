import type { Off, Veto } from "../contract/events.ts";

/** npm passes a Ctrl+C on to a program that has got it from the terminal already. */
const DOUBLED_MS = 500;

/** Tells of the signals that ask the program to quit, and ends it with code 0 unless that is prevented. */
export function onQuitSignal(quitRequest: (urgent: boolean) => Veto): Off {
  let lastInterrupt = Number.NEGATIVE_INFINITY;
  const heard = (signal: NodeJS.Signals) => {
    if (signal === "SIGINT") {
      const now = performance.now();
      if (now - lastInterrupt <= DOUBLED_MS) return;
      lastInterrupt = now;
    }
    if (!quitRequest(signal !== "SIGINT")) process.exit(0);
  };
  const signals = ["SIGINT", "SIGTERM", "SIGHUP"] as const;
  for (const signal of signals) process.on(signal, heard);
  return () => {
    for (const signal of signals) process.off(signal, heard);
  };
}
