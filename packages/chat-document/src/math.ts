import type { TokenizerExtension, Tokens } from "marked";
import { isBlankFrom, type LineBlock, lineSearch } from "./paragraph-lines.ts";

interface MathToken extends Tokens.Generic {
  type: "math";
  /** The formula, without its delimiters. */
  text: string;
  display: boolean;
}

/** A formula on lines of its own, between "$$" and "$$" or between \[ and \]. */
export const mathBlockTokenizer: LineBlock = {
  name: "math",
  level: "block",
  beginsIn: (text) => (line) => displayMath(text.slice(line)) !== undefined,
  tokenizer: displayMath,
};

/** What follows the opening "$$" or \[ first: its closer, or what a formula of its kind holds only within a fence. */
const DISPLAY_ENDS = new Map([
  ["$$", /\$\$|\n[ \t]*\n/],
  ["\\[", /\\\]|\n\\\[/],
]);

function displayMath(source: string): MathToken | undefined {
  const closer = displayCloser(source);
  return closer !== -1 && isBlankFrom(source, closer + 2) ? mathToken(source.slice(0, closer + 2), true) : undefined;
}

function displayCloser(source: string): number {
  const end = DISPLAY_ENDS.get(source.slice(0, 2))?.exec(source.slice(2));
  if (!end) return -1;
  return end[0].startsWith("\n") ? closingFence(source) : 2 + end.index;
}

/** Between two "$$" that have lines of their own, there may be blank ones too. */
function closingFence(source: string): number {
  const closer = source.startsWith("$$") && isBlankFrom(source, 2) ? source.indexOf("$$", 2) : -1;
  const line = source.lastIndexOf("\n", closer) + 1;
  return source.slice(line, closer).trim() === "" ? closer : -1;
}

const findInlineCloser = lineSearch(/\\\)|\n/);

/** A formula within a line, between \( and \). */
export const mathInlineTokenizer: TokenizerExtension = {
  name: "math",
  level: "inline",
  tokenizer(source, run) {
    const closer = source.startsWith("\\(") ? findInlineCloser(source, run) : -1;
    return closer === -1 ? undefined : mathToken(source.slice(0, closer + 2), false);
  },
};

function mathToken(raw: string, display: boolean): MathToken {
  return { type: "math", raw, text: raw.slice(2, -2).trim(), display };
}
