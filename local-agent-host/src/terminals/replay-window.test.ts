/*
 * Checks by number and size alone which pieces the window keeps: the base64 limit decides for
 * large pieces, the JSON limit for tiny ones.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ReplayWindow } from "./replay-window.ts";

function fill(bytes: number, count: number): ReplayWindow {
  const window = new ReplayWindow("terminal \u0001");
  // One buffer serves for all pieces, since the window keeps references and tells them apart by
  // number.
  const piece = Buffer.alloc(bytes);
  for (let added = 0; added < count; added += 1) window.add(piece);
  return window;
}

test("a window keeps the newest megabyte and tells that older output is gone", () => {
  const window = fill(16_384, 100);
  const kept = window.after(0);
  // With 21848 base64 characters a piece, 47 make 1026856 and a 48th would pass 1048576.
  assert.deepEqual([kept.length, kept[0]?.sequence, kept.at(-1)?.sequence], [47, 54, 100]);
  assert.equal(window.isTruncatedAfter(52), true);
  assert.equal(window.isTruncatedAfter(53), false);
  assert.deepEqual(window.after(99).length, 1);
  assert.deepEqual([window.after(100), window.isTruncatedAfter(100)], [[], false]);
});

test("a window of tiny pieces stays half as large as the largest frame", () => {
  // Eleven bytes are only 16 base64 characters, so the names and the handle around them fill the
  // window first.
  const window = fill(11, 70_000);
  const bytes = Buffer.byteLength(JSON.stringify(window.after(0)));
  assert.ok(bytes <= 2 * 1024 * 1024 + 2 * window.after(0).length && bytes > 2_000_000, `${bytes} bytes`);
});
