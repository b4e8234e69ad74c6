/** One number in memory that two threads share: work goes on while it is 1, and whoever gave the permit sets it to 0. */
export type SharedPermit = Int32Array<SharedArrayBuffer>;

/** Anything that isn't a permit counts as a revoked one. */
export function isLivePermit(value: unknown): value is SharedPermit {
  return (
    value instanceof Int32Array &&
    value.buffer instanceof SharedArrayBuffer &&
    value.length === 1 &&
    Atomics.load(value, 0) === 1
  );
}
