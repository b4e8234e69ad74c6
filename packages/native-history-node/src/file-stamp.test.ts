/*
 * Checks `stamp` on a real file with pinned times, first by size and modification time alone, then
 * with the change time added, and at last on a directory, which is refused.
 */
import assert from "node:assert/strict";
import { appendFileSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { stamp } from "./file-stamp.ts";

test("a transcript's stamp tells its changes, and what isn't a file has none", (context) => {
  const directory = temporaryDirectory(context);
  const path = join(directory, "transcript.jsonl");
  writeFileSync(path, "12345");
  utimesSync(path, 1, 2);
  const { identity, watermark, position } = stamp(path, false);
  assert.deepEqual([watermark, position], [`${identity}:5:2000000000`, 5]);
  // No call sets the change time to a chosen value, so only its shape is checked: nanoseconds
  // since the epoch, in 19 digits.
  assert.match(stamp(path).watermark, new RegExp(`^${watermark}:\\d{19}$`));
  appendFileSync(path, "6");
  // Back to 2 s, so that the size alone, 5 and then 6, tells the two watermarks apart.
  utimesSync(path, 1, 2);
  assert.equal(stamp(path, false).watermark, `${identity}:6:2000000000`);
  assert.throws(() => stamp(directory), { message: "Invalid native transcript" });
});
