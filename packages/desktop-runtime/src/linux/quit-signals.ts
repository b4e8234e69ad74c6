import type { Off, Veto } from "../contract/events.ts";

/** npm passes a Ctrl+C on to a program that has got it from the terminal already. */
const DOUBLED_MS = 500;

/** Tells of the signals that ask the program to quit, and ends it with code 0 unless that is prevented. */
export function onQuitSignal(quitRequest: (urgent: boolean) => Veto): Off {
  let firstInterrupt: number | undefined;
  const heard = (signal: NodeJS.Signals) => {
    let urgent = true;
    if (signal === "SIGINT") {
      const now = performance.now();
      urgent = firstInterrupt !== undefined;
      firstInterrupt ??= now;
      if (urgent && now - firstInterrupt <= DOUBLED_MS) return;
    }
    if (!quitRequest(urgent)) process.exit(0);
  };
  const signals = ["SIGINT", "SIGTERM", "SIGHUP"] as const;
  for (const signal of signals) process.on(signal, heard);
  return () => {
    for (const signal of signals) process.off(signal, heard);
  };
}
