import type { TokenizerExtension, Tokens } from "marked";

export interface MarkdownLink {
  /** Where its "[" stands. */
  readonly start: number;
  /** The index behind its ")". */
  readonly end: number;
  /** As written, with its backslashes; the path too. */
  readonly label: string;
  readonly path: string;
}

/**
 * A label in brackets, directly followed by a path in parentheses, on one line. A backslash makes the next character
 * plain, except that "](" always ends the label: a composed label may end with a backslash.
 */
const LINK = /\[((?:\\(?!\]\()[^\r\n]|\\(?=\]\()|[^\]\\\r\n])+)\]\(((?:\\[^\r\n]|[^)\\\r\n])+)\)/;
const LINK_HERE = new RegExp(LINK, "y");
const LINK_AHEAD = new RegExp(LINK, "g");

/** The link that begins exactly at `index`. */
export function linkAt(text: string, index: number): MarkdownLink | undefined {
  return matchLink(LINK_HERE, text, index);
}

/** The first link at or after `startIndex`. */
export function findMarkdownLink(text: string, startIndex: number): MarkdownLink | undefined {
  return matchLink(LINK_AHEAD, text, Math.max(0, Math.trunc(startIndex)));
}

function matchLink(pattern: RegExp, text: string, index: number): MarkdownLink | undefined {
  pattern.lastIndex = index;
  const match = pattern.exec(text);
  if (match === null) return undefined;
  const [raw, label, path] = match as unknown as [string, string, string];
  return { start: match.index, end: match.index + raw.length, label, path };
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
    return /[:!]?\[/.exec(source)?.index;
  },
  tokenizer(source) {
    // Taken by itself, so that no other rule reads the colon together with the link.
    if (source.startsWith(":[") && linkAt(source, 1)) return textToken(":");
    if (!source.startsWith("[")) return undefined;
    const link = linkAt(source, 0);
    if (link) return linkToken(source.slice(0, link.end), link);
    // Brackets that are almost a link stay as they were typed.
    const [line] = source.split("\n", 1) as [string];
    return line.includes("](") ? textToken(line) : undefined;
  },
};

function linkToken(raw: string, { label, path }: MarkdownLink): Tokens.Link {
  const text = unescapeMarkdownLabel(label);
  return { type: "link", raw, href: unescapeBackslashPairs(path), title: null, text, tokens: [textToken(text)] };
}
