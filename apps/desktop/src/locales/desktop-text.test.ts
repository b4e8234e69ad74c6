import assert from "node:assert/strict";
import { test } from "node:test";
import { ENGLISH } from "./desktop-text.ts";
import chinese from "./zh-CN.json" with { type: "json" };

test("every text of the desktop is translated, with the same values in it", () => {
  const valuesById = (texts: Record<string, string>) =>
    Object.fromEntries(Object.entries(texts).map(([id, text]) => [id, text.match(/\{\w+/g)?.toSorted()]));
  assert.deepEqual(valuesById(chinese), valuesById(ENGLISH));
});
