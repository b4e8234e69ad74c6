/*
 * Turns a seed into a repeatable series of edits to a list of facts that the caller owns and the
 * story changes in place. Each draw moves one shared number state on, so the order of the draws is
 * part of the story: one draw more or fewer changes what follows. Texts handed out are remembered,
 * so that one that no fact carries any longer can come back.
 */
import type { MemoryFactChange } from "../memory/memory-rows.ts";
import { newFact } from "./test-runner.ts";

export type DraftFact = { -readonly [Name in keyof MemoryFactChange]: MemoryFactChange[Name] };

const DAY_MS = 86_400_000;

/** What assistants do to facts, in any order. The same seed tells the same story. */
export class RandomStory {
  #state: number;
  #last = 0;
  readonly #texts: string[] = [];

  constructor(seed: number) {
    this.#state = seed;
  }

  /**
   * The result is 0 up to limit - 1. The mask keeps the state within 31 bits and never negative,
   * and the shift drops the low bits, which repeat soonest in such a generator. From seed 0 the
   * state becomes 12345, 12345 >>> 8 is 48, and below(5) gives 3.
   */
  below(limit: number): number {
    this.#state = (Math.imul(this.#state, 1_103_515_245) + 12_345) & 0x7fff_ffff;
    return (this.#state >>> 8) % limit;
  }

  oneOf<Item>(items: readonly Item[]): Item {
    return items[this.below(items.length)]!;
  }

  /** Does a few things to the facts, as one write. */
  write(facts: DraftFact[]): DraftFact[] {
    for (let left = 1 + this.below(4); left > 0; left -= 1) {
      const live = facts.filter(({ deleted }) => !deleted);
      if (live.length < 3) this.#tell(facts, this.newText(facts));
      else this.#change(facts, this.oneOf(live), this.oneOf(live));
    }
    return facts;
  }

  /** A text that no fact has now, though one may have had it before. */
  newText(facts: readonly DraftFact[]): string {
    const free = this.#texts.filter((text) => facts.every(({ value }) => value !== text));
    if (free.length > 0 && this.below(2) === 0) return this.oneOf(free);
    this.#texts.push(`Fact ${this.#texts.length}`);
    return this.#texts.at(-1)!;
  }

  #change(facts: DraftFact[], fact: DraftFact, other: DraftFact): void {
    // Kept before any step, since forget empties the fact whose text merge and retell still need.
    const { value } = fact;
    const step = this.oneOf(["tell", "reword", "swap", "merge", "forget", "retell", "move", "explain"]);
    if (step === "tell") this.#tell(facts, this.newText(facts));
    if (step === "reword") fact.value = this.newText(facts);
    if (step === "swap") [fact.value, other.value] = [other.value, value];
    if (step === "merge" || step === "forget" || step === "retell") forget(fact);
    if (step === "merge" && fact !== other) other.value = value;
    if (step === "retell") this.#tell(facts, value);
    if (step === "move") Object.assign(fact, this.#place());
    if (step === "explain") Object.assign(fact, { origin: this.#origin(), evidenceIds: [`message-${this.below(9)}`] });
  }

  #tell(facts: DraftFact[], value: string): void {
    this.#last += 1;
    facts.push(newFact(`key-${this.#last}`, value, { origin: this.#origin(), ...this.#place() }));
  }

  #origin(): "explicit" | "automatic" | "legacy" {
    return this.oneOf(["explicit", "automatic", "legacy"]);
  }

  #place(): Pick<MemoryFactChange, "kind" | "updatedAt"> {
    return { kind: this.oneOf(["profile", "log"]), updatedAt: this.below(100) * DAY_MS };
  }
}

function forget(fact: DraftFact): void {
  Object.assign(fact, { value: "", deleted: 1, revision: fact.revision + 1 });
}
