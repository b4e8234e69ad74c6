/*
 * Pins which code each check of untrusted input refuses with, and what still passes. The refusals
 * run from one table; two further tests cover the control characters that a text may keep and the
 * one error whose message differs from its code.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { CollaborationError, creationOperationKey, fields, record, text } from "./fields.ts";

// Both bad keys pass `text()`, which allows tab and delete, and fail only at the stricter second
// check, hence the other code. In the last case "missing" may be absent, but "other" counts as a
// member although its value is undefined.
for (const [why, code, check] of [
  ["a text of white space", "invalid_field", () => text(" \n\t")],
  ["a text that is too long", "invalid_field", () => text("abcd", 3)],
  ["a text with an escape character", "invalid_field", () => text("a\u001bb")],
  ["a number for a text", "invalid_field", () => text(1)],
  ["a key with a tab", "invalid_operation_key", () => creationOperationKey("a\tb")],
  ["a key with a delete character", "invalid_operation_key", () => creationOperationKey("a\u007fb")],
  ["a list for a record", "invalid_body", () => record([])],
  ["an unknown member", "unexpected_field", () => fields({ known: 1, other: undefined }, ["known", "missing"])],
] as const) {
  test(`${why} is refused`, () => assert.throws(check, { status: 400, code, message: code }));
}

test("a text keeps its lines, tabs and other scripts' control characters", () => {
  assert.equal(text("a\tb\r\nc\u007f\u0085"), "a\tb\r\nc\u007f\u0085");
});

test("the model catalog's failure speaks to people", () => {
  const { code, message } = new CollaborationError(400, "model_catalog_unavailable");
  assert.deepEqual(
    [code, message],
    ["model_catalog_unavailable", "Models are temporarily unavailable. Try again later."],
  );
});
