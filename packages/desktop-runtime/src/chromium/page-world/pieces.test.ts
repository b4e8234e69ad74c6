import assert from "node:assert/strict";
import { test } from "node:test";
import { cut, Joiner } from "./pieces.ts";

test("a text arrives whole, however long it is, and no character is cut in two", () => {
  const joiner = new Joiner();
  for (const text of ["", "+", ".", "short", "x".repeat(1_000_000), `a${"😀".repeat(400_000)}`]) {
    const pieces = [...cut(text)];
    assert.ok(pieces.every((piece) => piece.isWellFormed()));
    assert.deepEqual(
      pieces.map((piece) => joiner.join(piece)).filter((whole) => whole !== null),
      [text],
    );
  }
});

test("a text that never comes to its end costs only itself", () => {
  const joiner = new Joiner();
  const piece = `+${"x".repeat(1_000_000)}`;
  for (let n = 0; n < 1000; n++) assert.equal(joiner.join(piece), null);
  assert.equal(joiner.join(".left"), null);
  assert.equal(joiner.join(".next"), "next");
});
