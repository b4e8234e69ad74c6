import { clearScreenDown, createInterface, cursorTo, type Interface, moveCursor } from "node:readline";

const { stdin, stdout } = process;

/** A terminal on which more is printed while a person writes. */
export class Screen {
  /** What the person writes, until Ctrl-C or the end of the input. */
  readonly lines: AsyncIterable<string>;
  readonly #interface: LineEditor;
  /** An output that can't be drawn over gets no prompt: it would end up in the middle of everything. */
  #hasPrompt = stdout.isTTY && process.env.TERM !== "dumb";

  constructor(prompt: string, stop: AbortSignal) {
    this.#interface = createInterface({
      input: stdin,
      output: stdout,
      terminal: this.#hasPrompt,
      prompt,
      signal: stop,
    }) as LineEditor;
    // Asked for now, so that it has everything that is written before somebody reads it.
    this.lines = this.#interface[Symbol.asyncIterator]();
    if (!this.#hasPrompt) return;
    this.#interface.prompt();
    this.#interface.on("line", () => this.#interface.prompt());
    this.#interface.once("close", () => {
      this.#hasPrompt = false;
      stdout.write("\n");
    });
  }

  /** Prints above the line that is being written. */
  print(text: string): void {
    if (!this.#hasPrompt) {
      console.log(text);
      return;
    }
    moveCursor(stdout, 0, -this.#interface.getCursorPos().rows);
    cursorTo(stdout, 0);
    clearScreenDown(stdout);
    stdout.write(`${text}\n`);
    this.#interface.prevRows = 0;
    this.#interface.prompt(true);
  }
}

interface LineEditor extends Interface {
  /** How many rows further up the written line begins when it is drawn anew. Node.js gets it wrong after a paste. */
  prevRows: number;
}
