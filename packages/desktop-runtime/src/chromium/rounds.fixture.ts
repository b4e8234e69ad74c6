import { type TestContext, test } from "node:test";
import { randomNumbers } from "@quillmoor/encoding/testing/random-numbers";

/** More of them find what happens seldom. One alone: --test-name-pattern="round 17$". */
const ROUNDS = process.env.QUILLMOOR_ROUNDS;

/** A test that does something else in each round, and the same again in a round of the same number. */
export function testInRounds(
  what: string,
  few: number,
  take: (t: TestContext, random: (below: number) => number, round: number) => Promise<void>,
): void {
  for (let round = 1; round <= Number(ROUNDS ?? few); round++) {
    // Neighbours would begin alike.
    test(`${what}: round ${round}`, (t) => take(t, randomNumbers(round * 0x9e3779b1), round));
  }
}

/** What was done when, by the clock of the engine's log. */
export class Diary {
  readonly #lines: string[] = [];

  note(what: string): void {
    this.#lines.push(`${performance.now().toFixed()} ${what}`);
  }

  toString(): string {
    return this.#lines.join("\n");
  }
}
