import type { Token, TokenizerExtension, Tokens } from "marked";
import { lineSearch } from "./paragraph-lines.ts";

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

const findLabelEnd = lineSearch(/\]\(|\n/);

/** A link as the composer writes it: its path may hold blanks, and its label is shown as it stands. */
export const composerLinkTokenizer: TokenizerExtension = {
  name: "composerLink",
  level: "inline",
  tokenizer(source, run) {
    if (!source.startsWith("[") || findLabelEnd(source, run) === -1) return undefined;
    const link = linkAt(source, 0);
    // Brackets that are almost a link stay as they were typed.
    if (!link) return textToken(source.split("\n", 1)[0]!);
    separateColon(run);
    return linkToken(source.slice(0, link.end), link);
  },
};

/** A colon directly before a link is a token by itself. */
function separateColon(run: Token[]): void {
  const text = run.at(-1);
  if (text?.type !== "text" || text.raw === ":" || !text.raw.endsWith(":")) return;
  run.splice(-1, 1, { ...text, raw: text.raw.slice(0, -1), text: text.text.slice(0, -1) }, textToken(":"));
}

function linkToken(raw: string, { label, path }: MarkdownLink): Tokens.Link {
  const text = unescapeMarkdownLabel(label);
  return { type: "link", raw, href: unescapeBackslashPairs(path), title: null, text, tokens: [textToken(text)] };
}
