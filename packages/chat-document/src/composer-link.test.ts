import assert from "node:assert/strict";
import { test } from "node:test";
import { findMarkdownLink } from "./composer-link.ts";

test("the next link is found from any place in a text", () => {
  const text = "[a](b) [x]\n[y](z\n [c d](e\\)) [f](g)";
  assert.equal(findMarkdownLink(text, -1)?.end, 6);
  assert.deepEqual(findMarkdownLink(text, 1), { start: 18, end: 28, label: "c d", path: "e\\)" });
  assert.equal(findMarkdownLink(text, 30), undefined);
});
