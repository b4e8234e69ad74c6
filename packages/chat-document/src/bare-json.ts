import type { Token, Tokens } from "marked";
import type { LineBlock } from "./paragraph-lines.ts";

interface BareJsonToken extends Tokens.Generic {
  type: "bareJson";
  /** The JSON code: a bracket and all within, or a member with its name. */
  text: string;
  /** What stands before the code on its first line. */
  prefix: string;
  tokens: Token[];
}

interface JsonCandidate {
  readonly prefix: string;
  readonly code: string;
  /** The index behind the code. */
  readonly end: number;
  readonly valid: boolean;
}

/** JSON of several lines that stands in the text as it is, perhaps behind a few words. */
export const jsonBlockTokenizer: LineBlock = {
  name: "bareJson",
  level: "block",
  childTokens: ["tokens"],
  beginsIn(text, paragraphEnd) {
    let searchedTo = 0;
    return (line) => {
      if (line < searchedTo || text[line] === " " || text[line] === "\t") return false;
      const found = candidate(text.slice(line), paragraphEnd - line);
      if (found) searchedTo = line + found.end;
      // Where there is code in backticks, the JSON may be a part of it.
      return found?.valid === true && !text.includes("`");
    };
  },
  tokenizer(source, tokens) {
    // A list item is read as blocks of its own, and "- {" is no more than an item.
    if (!this.lexer.state.top && tokens.length === 0) return undefined;
    const found = candidate(source, 0);
    if (!found?.valid) return undefined;
    const { prefix, code, end } = found;
    return {
      type: "bareJson",
      raw: source.slice(0, end),
      text: code,
      prefix,
      tokens: this.lexer.inlineTokens(prefix.trimEnd()),
    } satisfies BareJsonToken;
  },
};

/** What no prefix holds: it would be code, a link or markup, or the JSON itself. */
const PREFIX_END = /[\n`~<>[\]{}=\\"();]/;
const CODE_BEFORE = /\b(?:return|throw|yield|export|import)\s*$/;
const ITEM_OR_HEADING = /^ {0,3}(?:[-+*]|#{1,6}|\d+[.)])[ \t]/;
/** A bracket, with its name before it when it is a member's. */
const OPENING = /^("(?:[^"\\\n]|\\.)*"[ \t]*:[ \t]*)?[[{]/;
const BRACKET_OF_JSON = /^(?:\{\s*["}]|\[\s*(?:["[\]{\d-]|true|false|null))/;
const CODE_BEHIND = /^[ \t]*[;)]/;

/** What may be JSON from the first line of a text on. `codeEnd` is for `jsonEnd`. */
export function candidate(source: string, codeEnd = source.length): JsonCandidate | null {
  const start = source.search(PREFIX_END);
  const opening = start === -1 ? null : OPENING.exec(source.slice(start));
  const prefix = source.slice(0, start);
  if (opening === null || CODE_BEFORE.test(prefix) || ITEM_OR_HEADING.test(prefix)) return null;

  const bracket = start + opening[0].length - 1;
  const end = jsonEnd(source, bracket, codeEnd);
  if (end === -1) return { prefix, code: source.slice(start), end: source.length, valid: false };

  const code = source.slice(start, end);
  const isBlock = code.includes("\n") && !CODE_BEHIND.test(source.slice(end));
  const isMember = opening[1] !== undefined;
  return { prefix, code, end, valid: isBlock && isJson(isMember ? `{${code}}` : code) };
}

function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}

/** Nobody nests JSON deeper. */
const MAX_DEPTH = 100;

/**
 * The index behind the bracket that closes the one at `opening`, or -1. Beyond `codeEnd` only what may be JSON is followed:
 * otherwise a text with many brackets would be read to its end for each.
 */
export function jsonEnd(source: string, opening: number, codeEnd = source.length): number {
  const closers: string[] = [];
  let inString = false;
  let mayBeJson = BRACKET_OF_JSON.test(source.slice(opening));
  for (let index = opening; index < source.length; index += 1) {
    const character = source[index]!;
    if (character === "\n") {
      mayBeJson &&= !inString && closers.length <= MAX_DEPTH;
      if (!mayBeJson && index >= codeEnd) return -1;
    } else if (inString) {
      if (character === "\\") index += 1;
      else if (character === '"') inString = false;
    } else if (character === '"') {
      inString = true;
    } else if (character === "{") {
      closers.push("}");
    } else if (character === "[") {
      closers.push("]");
    } else if (character === "}" || character === "]") {
      if (closers.pop() !== character) return -1;
      if (closers.length === 0) return index + 1;
    }
  }
  return -1;
}
