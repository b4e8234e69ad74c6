/** Writes one value after the other. Of those that come meanwhile, only the newest is written. */
export class NewestWriter<Value> {
  readonly #write: (value: Value) => Promise<void>;
  #waiting: { readonly value: Value } | null = null;
  #isWriting = false;

  constructor(write: (value: Value) => Promise<void>) {
    this.#write = write;
  }

  /** Fails with the write that has failed. */
  async save(value: Value): Promise<void> {
    this.#waiting = { value };
    if (this.#isWriting) return;
    this.#isWriting = true;
    try {
      for (let next = this.#take(); next; next = this.#take()) await this.#write(next.value);
    } finally {
      this.#isWriting = false;
    }
  }

  #take(): { readonly value: Value } | null {
    const next = this.#waiting;
    this.#waiting = null;
    return next;
  }
}
