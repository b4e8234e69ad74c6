/*
 * Checks that the window drops its oldest pieces under two limits, one on base64 and one on JSON,
 * and still returns the exact bytes of the others once its ring has been written round more than
 * once.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ReplayWindow } from "./replay-window.ts";

/** Pieces that can be told apart. */
function fill(bytes: number, count: number): ReplayWindow {
  const window = new ReplayWindow("terminal \u0001");
  for (let sequence = 1; sequence <= count; sequence += 1) window.add(pieceOf(bytes, sequence));
  return window;
}

function pieceOf(bytes: number, sequence: number): Buffer {
  return Buffer.alloc(bytes, `${sequence}.`);
}

test("a window keeps the newest megabyte and tells that older output is gone", () => {
  const window = fill(16_384, 100);
  const kept = window.after(0);
  // A piece takes ceil(16384 / 3) * 4 = 21848 base64 characters, so 47 fit into 1048576 and pieces
  // 1 to 53 are gone.
  assert.deepEqual([kept.length, kept[0]?.sequence, kept.at(-1)?.sequence], [47, 54, 100]);
  for (const { sequence, deltaBase64 } of kept) {
    assert.equal(deltaBase64, pieceOf(16_384, sequence).toString("base64"));
  }
  assert.equal(window.isTruncatedAfter(52), true);
  assert.equal(window.isTruncatedAfter(53), false);
  assert.deepEqual(window.after(99), [kept.at(-1)]);
  assert.deepEqual([window.after(100), window.isTruncatedAfter(100)], [[], false]);
});

test("a window of tiny pieces stays half as large as the largest frame", () => {
  const kept = fill(11, 70_000).after(0);
  const bytes = Buffer.byteLength(JSON.stringify(kept));
  // The window doesn't count the array's commas and brackets; two bytes for each piece cover them.
  assert.ok(bytes <= 2 * 1024 * 1024 + 2 * kept.length && bytes > 2_000_000, `${bytes} bytes`);
});
