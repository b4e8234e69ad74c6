/** Runs every step in turn, also after one that failed, and raises the first failure at the end. */
export async function closeAll(steps: Iterable<() => unknown>): Promise<void> {
  raiseFirst(await runAll(steps));
}

/** `closeAll` for steps that finish at once. */
export function closeAllSync(steps: Iterable<() => void>): void {
  const failures: unknown[] = [];
  for (const step of steps) {
    try {
      step();
    } catch (error) {
      failures.push(error);
    }
  }
  raiseFirst(failures);
}

/** Runs every step in turn, also after one that failed, and gives all failures. */
export async function runAll(steps: Iterable<() => unknown>): Promise<unknown[]> {
  const failures: unknown[] = [];
  for (const step of steps) {
    try {
      await step();
    } catch (error) {
      failures.push(error);
    }
  }
  return failures;
}

function raiseFirst(failures: readonly unknown[]): void {
  if (failures.length > 0) throw failures[0];
}
