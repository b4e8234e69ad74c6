import type { TokenizerExtension, Tokens } from "marked";
import { findOnLine } from "./paragraph-lines.ts";

interface MarkdownLink {
  /** Where its "[" stands. */
  readonly start: number;
  /** The index behind its ")". */
  readonly end: number;
  /** As written, with its backslashes; the path too. */
  readonly label: string;
  readonly path: string;
}

/**
 * A label in brackets, directly followed by a path in parentheses, on one line; or the beginning of one, within which no
 * other link can begin. A backslash makes the next character plain, except that "](" always ends the label: a composed
 * label may end with a backslash.
 */
const LINK = /\[(?:((?:\\(?!\]\()[^\r\n]|\\(?=\]\()|[^\]\\\r\n])+)(?:\]\(((?:\\[^\r\n]|[^)\\\r\n])*)(\)?))?)?/g;
const LINK_HERE = new RegExp(LINK, "y");

/** The link that begins exactly at `index`. */
function linkAt(text: string, index: number): MarkdownLink | undefined {
  LINK_HERE.lastIndex = index;
  const match = LINK_HERE.exec(text);
  return match ? wholeLink(match) : undefined;
}

/** The first link at or after `startIndex`. */
export function findMarkdownLink(text: string, startIndex: number): MarkdownLink | undefined {
  LINK.lastIndex = Math.max(0, Math.trunc(startIndex));
  for (const match of text.matchAll(LINK)) {
    const link = wholeLink(match);
    if (link) return link;
  }
  return undefined;
}

function wholeLink({ 0: raw, 1: label, 2: path, 3: end, index }: RegExpExecArray): MarkdownLink | undefined {
  return label && path && end ? { start: index, end: index + raw.length, label, path } : undefined;
}

/** Removes the backslash before each punctuation character of ASCII. */
export function unescapeMarkdownLabel(input: string): string {
  return input.replace(/\\([!-/:-@[-`{-~])/g, "$1");
}

export function unescapeBackslashPairs(input: string): string {
  return input.replaceAll("\\)", ")").replaceAll("\\\\", "\\");
}

export function textToken(raw: string, text = raw): Tokens.Text {
  return { type: "text", raw, text };
}

/** A link as the composer writes it: its path may hold blanks, and its label is shown as it stands. */
export const composerLinkTokenizer: TokenizerExtension = {
  name: "composerLink",
  level: "inline",
  start(source) {
    const bracket = findOnLine(source, "[");
    if (bracket === undefined) return undefined;
    return source[bracket - 1] === ":" || source[bracket - 1] === "!" ? bracket - 1 : bracket;
  },
  tokenizer(source) {
    // Taken by itself, so that no other rule reads the colon together with the link.
    if (source.startsWith(":[") && linkAt(source, 1)) return textToken(":");
    if (!source.startsWith("[")) return undefined;
    const [line] = source.split("\n", 1) as [string];
    if (!line.includes("](")) return undefined;
    const link = linkAt(line, 0);
    // Brackets that are almost a link stay as they were typed.
    return link ? linkToken(line.slice(0, link.end), link) : textToken(line);
  },
};

function linkToken(raw: string, { label, path }: MarkdownLink): Tokens.Link {
  const text = unescapeMarkdownLabel(label);
  return { type: "link", raw, href: unescapeBackslashPairs(path), title: null, text, tokens: [textToken(text)] };
}
