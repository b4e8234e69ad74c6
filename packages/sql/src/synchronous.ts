/** Whether a value stands for work that completes later. */
export function isThenable(value: unknown): value is PromiseLike<unknown> {
  return (
    (typeof value === "object" || typeof value === "function") &&
    value !== null &&
    typeof (value as { then?: unknown }).then === "function"
  );
}

/** Returns the value of synchronous work; for unfinished work it raises what `refuse` makes. */
export function requireSynchronous<Result>(value: Result, refuse: () => Error): Result {
  if (!isThenable(value)) return value;
  // Nobody waits for the refused work: without a handler its later failure would end the process.
  value.then(undefined, () => {});
  throw refuse();
}
