import type { TokenizerExtension, Tokens } from "marked";
import { textToken } from "./composer-link.ts";

/** An image in a user message is shown as "!" and a link to it, and never loaded. */
export const userMessageImageTokenizer: TokenizerExtension = {
  name: "userMessageImage",
  level: "inline",
  childTokens: ["tokens"],
  tokenizer(source) {
    if (!source.startsWith("![")) return undefined;
    const { tokenizer, tokens, state } = this.lexer;
    const image = tokenizer.link(source) ?? tokenizer.reflink(source, tokens.links);
    if (image?.type !== "image") return undefined;
    const { raw, href, title, text, tokens: label } = image;
    const link: Tokens.Link = { type: "link", raw: raw.slice(1), href, title, text, tokens: label };
    return {
      ...textToken(raw, `!${text}`),
      tokens: [textToken("!"), link],
      // Plain text has the opposite here. If both were equal, the library would join the text that follows to this token,
      // and its `tokens`, which are what views show, would lack it. It doesn't say that `text` is safe to show as HTML.
      escaped: !state.inRawBlock,
    } satisfies Tokens.Text;
  },
};
