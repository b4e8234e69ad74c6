/** A clock of the ms since its creation that never runs backwards, whatever its source does. */
export function createElapsedNow(read: () => number = platformNow()): () => number {
  let previous = read();
  let elapsed = 0;
  return () => {
    const reading = read();
    if (reading > previous) elapsed += reading - previous;
    previous = reading;
    return elapsed;
  };
}

function platformNow(): () => number {
  return typeof globalThis.performance?.now === "function" ? () => performance.now() : () => Date.now();
}
