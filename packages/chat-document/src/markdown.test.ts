/*
 * Checks how the assistant's and the user's Markdown split a text into tokens. Random texts prove
 * that the raws of the tokens add up to the input, both at the top level and within paragraphs,
 * list items and images. Tables of examples then turn the tokens into a one-line outline and
 * compare it with the expected one, so a change in what counts as a formula, JSON, a page, a link
 * or emphasis shows as a different string.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { randomNumbers } from "@quillmoor/encoding/testing/random-numbers";
import type { Token, Tokens } from "marked";
import { assistantMarkdown, userMessageMarkdown } from "./markdown.ts";

/**
 * Openers and closers stand alone as well as in whole constructs, so that the random texts also
 * hold halves, wrong orders and blocks that cut into each other.
 */
const PIECES = [
  ...["word ", "a_b_ ", " ", "\n", "\n\n", "\n \n", "\t", "\\", "!", ":", "|", "&amp;", "http://a.b ", "x@y.zz "],
  ...["**", "*", "~~", "`", "```\n", "- ", "1. ", "# ", "> ", "---\n"],
  ...["a | b\n--- | ---\n", "<b>", "<code>", "</code>"],
  ...["$$x=1$$", "$$", "\\[", "\\]", "\\(a\\)", "\\(", "\\)", "他", "令", "。", "“", "”"],
  ...["{\n", '"a": 1\n', "}", '\n{"a": [\n1]}', '\ndata: {\n  "b": 2\n}', "\n[1,\n2]", ";"],
  ...["[", "](", "]", ")", "[see](a b)", "![pic](x.png)", "![*pic*][r]", "\n[r]: http://x.y\n\n", ":[l](p)"],
  '\uE200visualize\uE202{"path":"/a.html"}\uE201',
];

function joined(tokens: readonly Token[]): string {
  return tokens.map(({ raw }) => raw).join("");
}

/** Each paragraph, text of a list item and image in a user's message, with what its own tokens must add up to. */
function* wholes(tokens: readonly Token[], inItem = false): Generator<[tokens: Token[], text: string]> {
  for (const token of tokens as Tokens.Generic[]) {
    // An item's text is measured by `text`, an image by `raw`, since the image's tokens cover its
    // "!" too.
    if (token.type === "paragraph" || (token.type === "text" && inItem)) yield [token.tokens!, token.text];
    else if (token.type === "text" && token.tokens) yield [token.tokens, token.raw];
    // The flag reaches only the direct children of an item. Texts further down may have no tokens,
    // and `joined` would fail on them.
    yield* wholes(token.items ?? token.tokens ?? [], token.type === "list_item");
  }
}

test("whatever is written, nothing of it is lost, doubled or invented", () => {
  const below = randomNumbers(1);
  for (let count = 0; count < 10_000; count += 1) {
    const text = Array.from({ length: 1 + below(12) }, () => PIECES[below(PIECES.length)]).join("");
    for (const markdown of [assistantMarkdown, userMessageMarkdown]) {
      const tokens = markdown.lexer(text);
      // An exact comparison works because no piece holds a carriage return, which the library
      // would turn into a line feed.
      assert.equal(joined(tokens), text);
      // The message quotes the whole random text with its line feeds escaped, as the parts alone
      // would not tell which input failed.
      for (const [parts, whole] of wholes(tokens)) assert.equal(joined(parts), whole, JSON.stringify(text));
    }
  }
});

/** The tokens on one line, each with what it shows. */
function outline(tokens: readonly Token[]): string {
  // Blank lines and definitions of references are left out, since they show nothing to a reader.
  const shown = tokens.filter(({ type }) => type !== "space" && type !== "def").map(outlineToken);
  return shown.join(" ");
}

function outlineToken(token: Tokens.Generic): string {
  // An empty list of tokens still counts as one, so JSON without a prefix gives "" here and not
  // its code.
  const inner = token.tokens ? outline(token.tokens) : token.text;
  // Paragraphs leave no mark: in "text(LANGUAGE sql;) text(AS $$)" only the lack of a br() between
  // the two tells of the blank line.
  if (token.type === "paragraph") return inner;
  if (token.type === "list") return `list ${outline(token.items)}`;
  if (token.type === "link") return `link(${token.href}: ${inner})`;
  if (token.type === "bareJson") return `json(${inner}|${token.prefix}|${token.text})`;
  if (token.type === "math") return `${token.display ? "display" : "inline"} math(${inner})`;
  if (token.type === "visualization") return `page(${token.path}, ${token.mode}, ${token.title})`;
  return `${token.type}(${inner ?? ""})`;
}

/**
 * The members are written as JSON, so the backslash in a Windows path is doubled in the text and
 * single again in the token.
 */
function embed(members: object): string {
  return `\uE200visualize\uE202${JSON.stringify(members)}\uE201`;
}

// In "x = {" the "=" ends the prefix before any bracket, so no JSON begins. The member `"a": [` is
// parsed with braces put around it, and a ")" behind the closing brace marks code. A "$$" alone on
// its line may reach over blank lines, but only to a "$$" that begins its own line, which "AS $$"
// does not. Stars between a Han character and punctuation make strong text, whereas those behind
// the Latin "a" don't.
for (const [text, expected] of [
  ["$$\nx^2\n$$ \t\n", "display math(x^2)"],
  ["So\n\\[ x \\]\nholds", "text(So) display math(x) text(holds)"],
  ["$$ [1,\n2]\n$$", "display math([1,\n2])"],
  ["\\[ x\n\n+ y \\]", "display math(x\n\n+ y)"],
  ["So\n$$\n\nx\n\n+ y\n\n$$\nholds", "text(So) display math(x\n\n+ y) text(holds)"],
  ["$$\nLANGUAGE sql;\n\nAS $$\nBEGIN", "text($$) br() text(LANGUAGE sql;) text(AS $$) br() text(BEGIN)"],
  ["\\[ x\n\\[ y \\]", "escape([) text( x) display math(y)"],
  ["$$ is this shell\n\n```\necho $$\n```", "text($$ is this shell) code(echo $$)"],
  [
    "AS $$\nBEGIN\n$$ LANGUAGE sql;\n\nAS\n$$",
    "text(AS $$) br() text(BEGIN) br() text($$ LANGUAGE sql;) text(AS) br() text($$)",
  ],
  ["$$x$$ holds", "text($$x$$ holds)"],
  ["x $$y$$ z", "text(x $$y$$ z)"],
  ["令$$x=1$$", "text(令$$x=1$$)"],
  ["With \\( x \\), too", "text(With ) inline math(x) text(, too)"],
  ["\\(x\ny\\)", "escape(() text(x) br() text(y) escape())"],

  ['*My* answer: {\n"a": 1\n}', 'json(em(text(My)) text( answer:)|*My* answer: |{\n"a": 1\n})'],
  ['It is\n"a": [\n1] so', 'text(It is) json(||"a": [\n1]) text(so)'],
  ['- with\n  {\n  "a": 1\n  }', 'list list_item(text(text(with)) json(||{\n"a": 1\n}))'],
  ['- {\n  "a": 1\n  }', 'list list_item(text(text({) br() text("a": 1) br() text(})))'],
  ['## A {\n"a": 1\n}', 'heading(text(A {)) text("a": 1) br() text(})'],
  ['Answer: {"a": 1}', 'text(Answer: {"a": 1})'],
  ['{\n"a": 1\n} );', 'text({) br() text("a": 1) br() text(} );)'],
  ["{\na: 1\n}", "text({) br() text(a: 1) br() text(})"],
  ["See\n{a:\n[1,\n2]}", "text(See) br() text({a:) br() text([1,) br() text(2]})"],
  ['x = {\n"a": 1\n}', 'text(x = {) br() text("a": 1) br() text(})'],
  [
    "a | b | c\n--- | ---\na | b\n--- | ---\n[1,\n2]",
    "text(a | b | c) br() text(--- | ---) br() text(a | b) br() text(--- | ---) json(||[1,\n2])",
  ],
  ["It is\n[1,\n2]\n\n`x`", "text(It is) br() text([1,) br() text(2]) codespan(x)"],

  [`See\n${embed({ path: "/a b.html" })} \nthere`, "text(See) page(/a b.html, inline, ) text(there)"],
  [embed({ path: "C:\\a.HTM", mode: "wide", title: "A", more: 1 }), "page(C:\\a.HTM, wide, A)"],

  ["1. Write\n   ```make\n   all:\n   \tgo build\n   ```", "list list_item(text(text(Write)) code(all:\n\tgo build))"],
  ["- $$x$$\n  ```\n  a\n  \tb\n  ```", "list list_item(display math(x) code(a\n\tb))"],

  ["他说**“好。”**然后", "text(他说) strong(text(“好。”)) text(然后)"],
  ["他**“好”**", "text(他) strong(text(“好”))"],
  ["a**“b”**", "text(a**“b”**)"],
] as const) {
  test(`an assistant's ${JSON.stringify(text)}`, () => assert.equal(outline(assistantMarkdown.lexer(text)), expected));
}

test("a text that the library can't read is shown as it was written", () => {
  const text = ">".repeat(20_000);
  // So many nested quotes exhaust the stack, and the RangeError becomes a single code token that
  // holds the whole text.
  assert.equal(outline(assistantMarkdown.lexer(text)), `code(${text})`);
  // The same instance must read the next text as usual after such a failure.
  assert.equal(outline(assistantMarkdown.lexer("> *a*")), "blockquote(em(text(a)))");
});

// "inline" is what an embed without a mode shows in the outline above, yet to name it makes the
// embed text.
for (const [what, text] of [
  ["a relative path", embed({ path: "a.html" })],
  ["another machine's path", embed({ path: "//host/a.html" })],
  ["no page", embed({ path: "/a.html.sh" })],
  ["an unknown mode", embed({ path: "/a.html", mode: "inline" })],
  ["a title of 251 characters", embed({ path: "/a.html", title: "a".repeat(251) })],
  ["an end that is far away", embed({ path: "/a.html", more: "a".repeat(16_384) })],
  ["text behind it", `${embed({ path: "/a.html" })} x`],
] as const) {
  test(`an embed with ${what} is text`, () => {
    assert.deepEqual(
      assistantMarkdown.lexer(text).map(({ type }) => type),
      ["paragraph"],
    );
  });
}

// In "[1] see [a](b)" the first bracket has no path, so the rest of that line stays as typed, and
// only the link on the next line counts. The "](" ends a label even behind a backslash, which then
// remains in the label, as does the one before "q", since "q" is no punctuation.
for (const [text, expected] of [
  ["see [a b](c (d\\).txt)", "text(see ) link(c (d).txt: text(a b))"],
  ["[\\*a\\q\\](b\\\\c)", "link(b\\c: text(*a\\q\\))"],
  ["at :[a](b):", "text(at ) text(:) link(b: text(a)) text(:)"],
  ["[*a*][r]\n\n[r]: http://x.y", "link(http://x.y: em(text(a)))"],
  ["[](b) [a]()", "text([](b) [a]())"],
  ["[1] see [a](b)\n[a](b)", "text([1] see [a](b)) br() link(b: text(a))"],
  ['![*a*](b "T") and more', "text(text(!) link(b: em(text(a)))) text( and more)"],
  ["![a][r]\n\n[r]: http://x.y", "text(text(!) link(http://x.y: text(a)))"],
  ["<code>![a](b) c</code>", "html(<code>) text(text(!) link(b: text(a))) text( c) html(</code>)"],
] as const) {
  test(`a user's ${JSON.stringify(text)}`, () => assert.equal(outline(userMessageMarkdown.lexer(text)), expected));
}
