import { Marked, type TokenizerExtension } from "marked";
import { jsonBlockTokenizer } from "./bare-json.ts";
import { composerLinkTokenizer } from "./composer-link.ts";
import { hanEmphasisTokenizer } from "./han-emphasis.ts";
import { mathBlockTokenizer, mathInlineTokenizer } from "./math.ts";
import { userMessageImageTokenizer } from "./user-message-image.ts";
import { visualizationTokenizer } from "./visualization.ts";

/** What an assistant writes. `lexer(text)` gives the tokens. */
export const assistantMarkdown = chatMarkdown([
  mathBlockTokenizer,
  mathInlineTokenizer,
  jsonBlockTokenizer,
  visualizationTokenizer,
]);

/** What a user types in the composer. `lexer(text)` gives the tokens. */
export const userMessageMarkdown = chatMarkdown([
  mathBlockTokenizer,
  mathInlineTokenizer,
  userMessageImageTokenizer,
  composerLinkTokenizer,
  jsonBlockTokenizer,
]);

/** The extensions are tried in the order in which they are listed. */
function chatMarkdown(extensions: readonly TokenizerExtension[]): Marked {
  // The library tries the last one first.
  const lastFirst = extensions.toReversed();
  return new Marked({ gfm: true, breaks: true, extensions: lastFirst, tokenizer: hanEmphasisTokenizer });
}
