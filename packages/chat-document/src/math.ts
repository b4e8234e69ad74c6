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

/** What follows the opening "$$" or \[ first: its closer, or what no formula of its kind holds. */
const DISPLAY_ENDS = new Map([
  ["$$", /\$\$|\n[ \t]*\n/],
  ["\\[", /\\\]|\n\\\[/],
]);

function displayMath(source: string): MathToken | undefined {
  const end = DISPLAY_ENDS.get(source.slice(0, 2))?.exec(source.slice(2));
  if (!end || end[0].startsWith("\n")) return undefined;
  const length = 2 + end.index + 2;
  return isBlankFrom(source, length) ? mathToken(source.slice(0, length), true) : undefined;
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
