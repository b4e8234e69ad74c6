/*
 * Tests `serializeDocumentValue` at its limits with two tables: values that must come out exactly
 * as `JSON.stringify` writes them, and values that must be refused with a given error name and
 * message.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { serializeDocumentValue } from "./document-value.ts";

function nested(levels: number): unknown {
  // `nested(2)` is [[null]]: the levels count the arrays, not the null inside.
  return levels === 0 ? null : [nested(levels - 1)];
}

/** A small object whose JSON text has twice the length for each level. */
function doubled(levels: number): unknown {
  let value: unknown = 0;
  // Both places hold the same array, so 32 turns make just 32 arrays, yet their text would have
  // over four billion zeros. The depth is still allowed, so it is the quota that must stop the
  // writing early.
  for (let level = 0; level < levels; level += 1) value = [value, value];
  return value;
}

const cycle: Record<string, unknown> = {};
// The way back leads through a second object, so comparing a value with its direct parent wouldn't
// find this cycle.
cycle.self = { cycle };

/**
 * Used twice side by side below, which is no cycle: a serializer that refused every object it had
 * met before would fail.
 */
const shared = { a: [1.5, "ü", false] };

// In the last row each "ü" takes two bytes and the quotes two more: 524,287 * 2 + 2 = 1,048,576.
for (const [what, value] of [
  ["32 levels", nested(32)],
  ["an object that stands in two places", { b: shared, c: shared }],
  ["an object without prototype", Object.assign(Object.create(null), { a: null })],
  ["a member named __proto__", JSON.parse('{"__proto__": 1}')],
  ["just as many bytes as may be", "ü".repeat(524_287)],
] as const) {
  test(`${what} can be stored`, () => assert.equal(serializeDocumentValue(value), JSON.stringify(value)));
}

// The 600,000 line breaks are below the quota as raw text, but each is escaped to two bytes, which
// makes 1,200,002 with the quotes.
for (const [what, value, name, message] of [
  ["33 levels", nested(33), "TypeError", "Extension storage nesting limit exceeded"],
  ["a missing value", { a: undefined }, "TypeError", "Extension storage requires JSON data"],
  ["a hole in a list", new Array(1), "TypeError", "Extension storage requires JSON data"],
  ["no number", [Number.NaN], "TypeError", "Extension storage requires JSON data"],
  ["a big integer", 1n, "TypeError", "Extension storage requires JSON data"],
  ["a cycle", cycle, "TypeError", "Extension storage requires JSON data"],
  ["a date", { a: new Date() }, "TypeError", "Extension storage requires plain JSON objects"],
  ["a map", new Map(), "TypeError", "Extension storage requires plain JSON objects"],
  ["one byte too many", `${"ü".repeat(524_287)}a`, "RangeError", "Extension storage quota exceeded"],
  ["a text that escapes make too long", "\n".repeat(600_000), "RangeError", "Extension storage quota exceeded"],
  ["what would be written for minutes", doubled(32), "RangeError", "Extension storage quota exceeded"],
] as const) {
  test(`${what} can't be stored`, () => assert.throws(() => serializeDocumentValue(value), { name, message }));
}
