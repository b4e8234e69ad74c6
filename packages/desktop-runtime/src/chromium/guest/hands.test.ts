import assert from "node:assert/strict";
import { after, before, describe, test } from "node:test";
import { missingForWindows } from "../display.fixture.ts";
import { compare, SideBySide, type Step } from "./side-by-side.fixture.ts";

const missing = missingForWindows();

if (missing !== null) test("a page hears hands as in plain Chromium", { skip: missing });
else describe("a page hears as in plain Chromium", testHands);

function testHands(): void {
  let sides: SideBySide;
  before(async () => {
    sides = await SideBySide.open();
  });
  after(() => sides?.close());

  const rows: [what: string, html: string, steps: Step[]][] = [
    [
      "how text is marked",
      `<p id="text">Some text that is long enough</p>`,
      ["drag text+2+5 text+60+5", "click text+100+5 2", "click text+150+5 3"],
    ],
    [
      "what is typed",
      `<textarea id="text"></textarea>`,
      ["click text", "type Hi (you)", "keys Return x BackSpace Up End shift+Left Delete"],
    ],
    [
      "what is copied, cut and pasted",
      `<input id="a"><textarea id="b"></textarea>`,
      ["click a", "type Hi", "keys ctrl+a ctrl+c", "click b", "keys ctrl+v ctrl+a ctrl+x ctrl+v ctrl+v"],
    ],
    [
      "what formatted text brings along",
      `<p><b id="bold">Bold</b> text</p><div id="text" contenteditable>Text</div><textarea id="plain"></textarea>`,
      ["click bold 3", "keys ctrl+c", "click text", "keys ctrl+v", "click plain", "keys ctrl+v"],
    ],
    [
      "when a field is left, and when the person is back",
      `<input id="a"><input id="b">`,
      ["click a", "type x", "move address", "click address", "type y", "move a", "click a", "type z", "click b"],
    ],
    [
      "Tab through the page, out of it and back",
      `<input id="a"><a id="b" href="#">b</a><input id="c">`,
      ["click a", "keys Tab Tab", "keys Tab", "keys shift+Tab", "type x", "click a", "keys shift+Tab", "keys Tab"],
    ],
    [
      "how keys change a closed list",
      `<select id="a"><option>one<option>two<option>three</select><input id="b">`,
      ["click b", "keys shift+Tab Down", "type o"],
    ],
  ];
  for (const [what, html, steps] of rows) {
    test(what, async () => {
      for await (const told of sides.take(html, steps)) assert.ok(told.guest === told.plain, compare(told));
    });
  }
}
