import { Lexer, Marked, type Token, type TokenizerExtension } from "marked";
import { jsonBlockTokenizer } from "./bare-json.ts";
import { composerLinkTokenizer } from "./composer-link.ts";
import { hanEmphasisTokenizer } from "./han-emphasis.ts";
import { mathBlockTokenizer, mathInlineTokenizer } from "./math.ts";
import { interruption, type LineBlock } from "./paragraph-lines.ts";
import { userMessageImageTokenizer } from "./user-message-image.ts";
import { visualizationTokenizer } from "./visualization.ts";

/** What an assistant writes. `lexer(text)` gives the tokens. */
export const assistantMarkdown = chatMarkdown(
  [mathBlockTokenizer, jsonBlockTokenizer, visualizationTokenizer],
  [mathInlineTokenizer],
);

/** What a user types in the composer. `lexer(text)` gives the tokens. */
export const userMessageMarkdown = chatMarkdown(
  [mathBlockTokenizer, jsonBlockTokenizer],
  [mathInlineTokenizer, userMessageImageTokenizer, composerLinkTokenizer],
);

/** The blocks are tried in the order in which they are listed, and so is what stands within lines. */
function chatMarkdown(blocks: readonly LineBlock[], inline: readonly TokenizerExtension[]): Marked {
  // The library tries the last one first.
  const extensions = [interruption(blocks), ...blocks, ...inline].toReversed();
  const markdown = new Marked({ gfm: true, breaks: true, extensions, tokenizer: hanEmphasisTokenizer });
  const { defaults } = markdown;
  markdown.lexer = (text) => {
    const lexer = new Lexer(defaults);
    // The library gives code in list items its tabs back only where no extension makes blocks, lest that one makes code.
    // None of these does, so the rules don't hear of them; the lexer, which is what tries them, does.
    defaults.tokenizer!.options = { ...defaults, extensions: null };
    try {
      return lexer.lex(text);
    } catch (error) {
      // The library's stack is too small for a thousand quotes within each other, and for a paragraph of many megabytes.
      if (!(error instanceof RangeError)) throw error;
      const asWritten: Token[] = [{ type: "code", raw: text, text }];
      return Object.assign(asWritten, { links: {} });
    }
  };
  return markdown;
}
