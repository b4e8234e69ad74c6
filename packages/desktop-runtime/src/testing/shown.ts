/** What the person at the screen was shown, one after another. A test takes each when it comes. */
export class Shown<Item> {
  readonly all: Item[] = [];
  readonly #waiting: ((item: Item) => void)[] = [];
  #taken = 0;

  /** The first that no test has taken yet; waits for it if need be. */
  next(): Promise<Item> {
    const item = this.all[this.#taken];
    if (item === undefined) return new Promise((resolve) => this.#waiting.push(resolve));
    this.#taken++;
    return Promise.resolve(item);
  }

  add(item: Item): void {
    this.all.push(item);
    const taker = this.#waiting.shift();
    if (taker === undefined) return;
    this.#taken++;
    taker(item);
  }
}
