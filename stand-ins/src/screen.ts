import { clearScreenDown, createInterface, cursorTo, type Interface, moveCursor } from "node:readline";

const { stdin, stdout } = process;

/** A terminal on which more is printed while a person writes. */
export class Screen {
  /** What the person writes, until Ctrl-C or the end of the input. */
  readonly lines: AsyncIterable<string>;
  readonly #interface: Interface;
  /** An output that can't be drawn over gets no prompt: it would end up in the middle of everything. */
  #hasPrompt = stdout.isTTY && process.env.TERM !== "dumb";

  constructor(prompt: string, stop: AbortSignal) {
    this.#interface = createInterface({
      input: stdin,
      output: stdout,
      terminal: this.#hasPrompt,
      prompt,
      signal: stop,
    });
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
    const { rows } = this.#interface.getCursorPos();
    moveCursor(stdout, 0, -rows);
    cursorTo(stdout, 0);
    clearScreenDown(stdout);
    // The prompt is drawn anew that many rows higher, where it has begun so far.
    stdout.write(text + "\n".repeat(rows + 1));
    this.#interface.prompt(true);
  }
}
