import type { TokenizerExtension, Tokens } from "marked";
import { findInterruption, findOnLine, isBlankFrom } from "./paragraph-lines.ts";

interface MathToken extends Tokens.Generic {
  type: "math";
  /** The formula, without its delimiters. */
  text: string;
  display: boolean;
}

/** A formula on lines of its own, between "$$" and "$$" or between \[ and \]. */
export const mathBlockTokenizer: TokenizerExtension = {
  name: "math",
  level: "block",
  start(source) {
    return findInterruption(source, (line) => displayCloser(source, line) !== null);
  },
  tokenizer(source) {
    const closer = displayCloser(source, 0);
    if (closer === null) return undefined;
    const closing = source.indexOf(closer, 2);
    if (closing === -1 || !isBlankFrom(source, closing + 2)) return undefined;
    return mathToken(source.slice(0, closing + 2), true);
  },
};

/** A formula within a line, between \( and \). */
export const mathInlineTokenizer: TokenizerExtension = {
  name: "math",
  level: "inline",
  start(source) {
    return findOnLine(source, "\\(");
  },
  tokenizer(source) {
    const closer = source.startsWith("\\(") ? source.indexOf("\\)", 2) : -1;
    const raw = source.slice(0, closer + 2);
    return closer === -1 || raw.includes("\n") ? undefined : mathToken(raw, false);
  },
};

function displayCloser(source: string, index: number): string | null {
  if (source.startsWith("$$", index)) return "$$";
  return source.startsWith("\\[", index) ? "\\]" : null;
}

function mathToken(raw: string, display: boolean): MathToken {
  return { type: "math", raw, text: raw.slice(2, -2).trim(), display };
}
