import { type Lexer, Tokenizer, type TokenizerObject } from "marked";

// Not `this.emStrong`, which is the replacement itself.
const standard = Tokenizer.prototype.emStrong;
const CLOSES_BEFORE_HAN = /((?!\*)\p{P}\*+)(\p{Script=Han})/gu;

interface RelaxedRun {
  /** Each text has its own. Two equal masks of the same text drawn again would be compared to their end at every star. */
  readonly lexer: Lexer | null;
  readonly masked: string;
  readonly relaxed: string;
  readonly lastChange: number;
}

/** The mask of the inline run being read, relaxed once for all positions in it. */
let run: RelaxedRun = { lexer: null, masked: "", relaxed: "", lastChange: -1 };

/**
 * The standard rule wants a blank or punctuation on the outer side of stars whose inner side is punctuation. Chinese and
 * Japanese have no blanks there, so a Han character counts as one.
 */
export const hanEmphasisTokenizer: TokenizerObject = {
  emStrong(source, masked, previous = "") {
    const token = standard.call(this, source, masked, previous);
    if (token || source[0] !== "*") return token;
    const before = /^\p{Script=Han}$/u.test(previous) && /^\*+\p{P}/u.test(source) ? "" : previous;
    if (run.lexer !== this.lexer || run.masked !== masked) run = { lexer: this.lexer, ...relax(masked) };
    let stars = masked.length - source.length;
    while (masked[stars - 1] === "*") stars -= 1;
    // Nothing was relaxed from here on, so the standard rule would refuse again.
    if (before === previous && run.lastChange < stars - 2) return undefined;
    return standard.call(this, source, run.relaxed, before);
  },
};

function relax(masked: string) {
  let lastChange = -1;
  const relaxed = masked.replace(CLOSES_BEFORE_HAN, (_, closer: string, han: string, at: number) => {
    lastChange = at + closer.length;
    return closer + " ".repeat(han.length);
  });
  return { masked, relaxed, lastChange };
}
