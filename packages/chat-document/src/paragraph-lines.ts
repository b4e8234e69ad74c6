import { Lexer, type Token, type TokenizerExtension } from "marked";

const BLANK_REST = /[ \t]*(?:\r?\n|$)/y;

/** Whether nothing but spaces and tabs stands from there to the end of the line. */
export function isBlankFrom(text: string, index: number): boolean {
  BLANK_REST.lastIndex = index;
  return BLANK_REST.test(text);
}

/** Goes on through tables: what looks like the head of one may still be text. */
const PARAGRAPH = Lexer.rules.block.normal.paragraph;

/** A block that may begin on any line, even within a paragraph. */
export interface LineBlock extends TokenizerExtension {
  /** Tells of the lines of the paragraph that a text begins with, each in its turn, whether the block begins there. */
  beginsIn(text: string, paragraphEnd: number): (line: number) => boolean;
}

/**
 * Ends a paragraph where the first of the blocks begins. One search serves all of them: each by itself would read the rest
 * of the paragraph again behind every block of another kind.
 */
export function interruption(blocks: readonly LineBlock[]): TokenizerExtension {
  return {
    name: "interruption",
    level: "block",
    start(source) {
      const second = source.indexOf("\n") + 1;
      // In a list item every line is tried as a block anyway.
      if (!this.lexer.state.top || second === 0 || isBlankFrom(source, second)) return undefined;
      // To look beyond the paragraph would be to read the whole text again for each one.
      const end = second + PARAGRAPH.exec(source.slice(second))![0].length;
      const tests = blocks.map((block) => block.beginsIn(source, end));
      for (let line = second; line > 0 && line < end; line = source.indexOf("\n", line) + 1) {
        if (tests.some((begins) => begins(line))) return line;
      }
      return undefined;
    },
    tokenizer: () => undefined,
  };
}

/**
 * Finds where something ends on the line at hand, for the tokenizers of inline extensions, which hand on what they are
 * given. A line that lacks the end is read once, and not again at each place where something seems to begin.
 */
export function lineSearch(endOrLineFeed: RegExp): (source: string, run: readonly Token[]) => number {
  /** For each inline run, how much of its source stands behind the last line that lacks the end. */
  const behindLack = new WeakMap<readonly Token[], number>();
  return (source, run) => {
    if (source.length > (behindLack.get(run) ?? Number.POSITIVE_INFINITY)) return -1;
    const index = source.search(endOrLineFeed);
    if (index !== -1 && source[index] !== "\n") return index;
    behindLack.set(run, index === -1 ? 0 : source.length - index);
    return -1;
  };
}
