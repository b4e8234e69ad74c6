/*
 * Feeds one text to a splitter in pieces of several sizes and expects the same lines each time,
 * then completes the held rest with one more piece.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { LineSplitter } from "./line-splitter.ts";

/**
 * The euro sign takes three bytes, so pieces of one or two bytes cut it apart.
 */
const TEXT = "one\n\ntwo € words\nthe rest";

for (const size of [1, 2, 7, 100]) {
  test(`lines are the same when they arrive in pieces of ${size} bytes`, () => {
    const splitter = new LineSplitter();
    const bytes = Buffer.from(TEXT);
    const lines: Buffer[] = [];
    for (let start = 0; start < bytes.length; start += size) {
      lines.push(...splitter.push(bytes.subarray(start, start + size)));
    }
    assert.deepEqual(lines.map(String), ["one", "", "two € words"]);
    assert.equal(splitter.held, "the rest".length);
    assert.deepEqual(splitter.push(Buffer.from("\nmore")).map(String), ["the rest"]);
    // Compared again, because a later push must not write over lines already handed out.
    assert.deepEqual(lines.map(String), ["one", "", "two € words"]);
    assert.equal(splitter.held, "more".length);
  });
}
