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
      ["drag text+2+5 text+60+5", "click text+20+5", "click text+20+5 2", "click text+20+5 3"],
    ],
    [
      "what is typed, copied, cut and pasted",
      `<input id="a"><textarea id="b"></textarea>`,
      ["click a", "type Hi there", "keys ctrl+a ctrl+c", "click b", "keys ctrl+v ctrl+a ctrl+x", "keys ctrl+v"],
    ],
  ];
  for (const [what, html, steps] of rows) {
    test(what, async () => {
      for await (const told of sides.take(html, steps)) assert.ok(told.guest === told.plain, compare(told));
    });
  }
}
