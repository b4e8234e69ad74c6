/*
 * Checks how a line of a memory file becomes a fact, how its text is normalized and identified,
 * and how its date becomes a time.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { fileContentId, midnight, normalizeMemory, parseFactLine } from "./fact-line.ts";

for (const [line, text] of [
  ["- (2026-03-05) Likes tea", "Likes tea"],
  ["-\t\u00a0(2026-03-05)\u3000 Likes \t tea \r", "Likes tea"],
  ["\ufeff- (2026-03-05) Likes tea", "Likes tea"],
  ["- (2026-13-45) Likes (2026-03-05) tea", "Likes (2026-03-05) tea"],
  ["- (2026-03-05)", null],
  ["- (2026-03-05)  ", null],
  ["- (2026-03-05)Likes tea", null],
  [" - (2026-03-05) Likes tea", null],
  ["- (2026-3-5) Likes tea", null],
  ["- (2026-03-05) Likes\rtea", null],
  ["- (2026-03-05) Likes\u2028tea", null],
  ["# About the user", null],
] as const) {
  test(`${JSON.stringify(line)} is ${text === null ? "no fact" : "a fact"}`, () => {
    assert.equal(parseFactLine(line)?.text ?? null, text);
  });
}

test("a fact with half a million spaces inside takes no minutes to read", () => {
  const start = performance.now();
  assert.equal(parseFactLine(`- (2026-03-05) a${" ".repeat(500_000)}b`)?.text, "a b");
  assert.ok(performance.now() - start < 20_000);
});

test("a text that would lose its last space is cut before it", () => {
  // One space stays before the "y", which makes 501 characters. The cut at 500 would end in that
  // space, so 499 remain.
  assert.equal(normalizeMemory(` ${"x".repeat(499)}  y`), "x".repeat(499));
  assert.throws(() => normalizeMemory("x".repeat(1_000_001)), {
    message: "memory content must contain 1..1000000 characters",
  });
});

test("a text has one id, however it is written", () => {
  const id = parseFactLine("- (2026-03-05) LIKES  tea")!.contentId;
  assert.equal(id, fileContentId("Likes tea"));
  // The id is spelled out because marker files are named after it: another hash or length would no
  // longer match those on disk.
  assert.equal(id, "b0b78b71840803ed");
});

test("a date stands for its midnight in UTC, and one that no calendar has for nothing", () => {
  // 30 February rolls over to 2 March. Year 50 is parsed, since `Date.UTC` would take 50 for 1950.
  assert.deepEqual(["2026-03-05", "0050-01-01", "2026-02-30"].map(midnight), [
    Date.UTC(2026, 2, 5),
    Date.parse("0050-01-01"),
    Date.UTC(2026, 2, 2),
  ]);
  assert.deepEqual(["2026-13-01", "2026-00-01", "2026-01-32", "0000-00-00"].map(midnight), [0, 0, 0, 0]);
});
