/*
 * Checks that the search gives the first whole link at or after an index, with offsets into the
 * full text.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { findMarkdownLink } from "./composer-link.ts";

test("the next link is found from any place in a text", () => {
  const text = "[a](b) [x]\n[y](z\n [c d](e\\)) [f](g)";
  assert.equal(findMarkdownLink(text, -1)?.end, 6);
  // "[x]" has no path and "[y](z" ends with its line, so the next whole link stands at 18.
  assert.deepEqual(findMarkdownLink(text, 1), { start: 18, end: 28, label: "c d", path: "e\\)" });
  // The last "[" stands at 29, just before this start.
  assert.equal(findMarkdownLink(text, 30), undefined);
});

for (const [text, found] of [
  ["[a [b](c)", "[a [b](c)"],
  ["[a [b] [c](d)", "[c](d)"],
  ["[](a [b](c)", "[b](c)"],
  ["[a]()[b](c)", "[b](c)"],
  ["[a\\](b)", "[a\\](b)"],
  ["[a](b [c](d\\)", undefined],
] as const) {
  test(`the first link in ${text} is ${found}`, () => {
    const link = findMarkdownLink(text, 0);
    assert.equal(link && text.slice(link.start, link.end), found);
  });
}
