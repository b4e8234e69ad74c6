const ROUNDS = 25;

/**
 * For benchmarks: prints how much longer `ours` takes than the plain code, each at its best of several rounds, and
 * beside that how much longer it may take.
 */
export async function reportComparedTimes(
  what: string,
  ours: () => unknown,
  plain: () => unknown,
  plainly: string,
  limit?: number,
): Promise<void> {
  let [ourTime, plainTime] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  for (let round = 0; round < ROUNDS; round += 1) {
    plainTime = Math.min(plainTime, await time(plain));
    ourTime = Math.min(ourTime, await time(ours));
  }
  const bound = limit === undefined ? "" : `, at most ${limit}x`;
  console.log(`${what}: ${(ourTime / plainTime).toFixed(2)}x ${plainly}${bound} (${ourTime.toFixed(2)} ms)`);
}

async function time(action: () => unknown): Promise<number> {
  const start = performance.now();
  await action();
  return performance.now() - start;
}
