/** What comes in through a pipe. Some callers leave theirs open and write nothing, so nobody has to wait for its end. */
export class PipedText {
  readonly #begun = Promise.withResolvers<void>();
  readonly #ended = Promise.withResolvers<void>();
  #text = "";
  #isOpen = true;

  constructor(stop: AbortSignal) {
    const end = () => {
      this.#isOpen = false;
      this.#begun.resolve();
      this.#ended.resolve();
    };
    process.stdin.setEncoding("utf8").on("data", (piece) => {
      this.#text += piece;
      if (this.#text.trim() !== "") this.#begun.resolve();
    });
    process.stdin.once("end", end).once("error", end);
    stop.addEventListener("abort", end);
  }

  /** Whether more may come. */
  get isOpen(): boolean {
    return this.#isOpen;
  }

  /** Whether something was written, or is within the time. */
  async begins(withinMs: number): Promise<boolean> {
    const { promise: waited, resolve } = Promise.withResolvers<void>();
    const silence = setTimeout(resolve, withinMs);
    await Promise.race([this.#begun.promise, waited]);
    clearTimeout(silence);
    return this.#text.trim() !== "";
  }

  /** All of it, however slowly it comes. */
  async read(): Promise<string> {
    await this.#ended.promise;
    return this.#text.trim();
  }

  close(): void {
    process.stdin.destroy();
  }
}
