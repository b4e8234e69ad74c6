const ROUNDS = 25;

/** How much longer something takes than the plain code that does the same work, and how much longer it may take. */
export interface ComparedTimes {
  readonly what: string;
  readonly plainly: string;
  readonly ratio: number;
  readonly limit: number;
}

/** For benchmarks: compares `ours` with the plain code, each at its best of several rounds. */
export async function reportComparedTimes(
  what: string,
  ours: () => unknown,
  plain: () => unknown,
  plainly: string,
  limit: number,
): Promise<void> {
  let [ourTime, plainTime] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  for (let round = 0; round < ROUNDS; round += 1) {
    plainTime = Math.min(plainTime, await time(plain));
    ourTime = Math.min(ourTime, await time(ours));
  }
  reportRatio({ what, plainly, ratio: ourTime / plainTime, limit }, `${ourTime.toFixed(2)} ms`);
}

/** For benchmarks that take their times themselves: prints the ratio, and hands it to the program that runs them all. */
export function reportRatio(compared: ComparedTimes, detail: string): void {
  const { what, plainly, ratio, limit } = compared;
  console.log(`${what}: ${ratio.toFixed(2)}x ${plainly}, at most ${limit}x (${detail})`);
  process.send?.(compared);
}

/** For benchmarks that report the ratio themselves: the mean time of an action, at its best of several rounds. */
export async function bestTime(times: number, action: () => unknown): Promise<number> {
  const repeat = async () => {
    for (let count = 0; count < times; count += 1) await action();
  };
  let shortest = Number.POSITIVE_INFINITY;
  for (let round = 0; round < ROUNDS; round += 1) shortest = Math.min(shortest, await time(repeat));
  return shortest / times;
}

async function time(action: () => unknown): Promise<number> {
  const start = performance.now();
  await action();
  return performance.now() - start;
}
