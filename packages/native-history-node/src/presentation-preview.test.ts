/*
 * Runs `presentationItem` on commands and file changes just below and beyond its limits, and
 * compares whole results, so that a field too many fails as well. The expected line counts are
 * worked out by hand from the diffs built here.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { presentationItem } from "./presentation-preview.ts";

const historyDetail = { cursor: "c" };
const long = "x".repeat(300);

test("a preview leaves out what is long, and leads to its details", () => {
  const command = { type: "commandExecution", status: "completed", command: "ls" };
  assert.deepEqual(presentationItem(command, "c"), command);
  // 300 characters are cut to 256, in the command and in its actions, and `output` becomes null
  // because `outputBlobRef` names it. The action without a command stays as it is.
  assert.deepEqual(
    presentationItem(
      {
        ...command,
        command: long,
        commandActions: [{ command: long }, {}],
        output: "…",
        outputBlobRef: { output: {} },
      },
      "c",
    ),
    {
      ...command,
      command: long.slice(0, 256),
      commandActions: [{ command: long.slice(0, 256) }, {}],
      output: null,
      historyDetail,
    },
  );
  assert.equal(presentationItem({ ...command, status: "inProgress" }, "c"), null);
  assert.equal(presentationItem({ type: "agentMessage", text: long }, "c"), null);
});

/**
 * Each file adds two lines and removes one. The long line takes the whole text past 1024
 * characters, and the file names after "---" and "+++" must not count.
 */
const modified = ["a", "b"]
  .map(
    (name) =>
      `diff --git a/${name} b/${name}\n--- a/${name}\n+++ b/${name}\n@@ -1 +1,2 @@\n-old\n+new\n+${"x".repeat(600)}`,
  )
  .join("\n");
/**
 * 2040 characters in 40 lines; the line break at the end must not count as a 41st.
 */
const lines = `${"y".repeat(50)}\n`.repeat(40);

for (const [what, change, additions, deletions] of [
  ["a new file", { kind: "add", diff: lines }, 40, 0],
  ["a deleted file", { kind: { type: "delete" }, unifiedDiff: lines }, 0, 40],
  ["modified files", { kind: { type: "update" }, unified_diff: modified }, 4, 2],
] as const) {
  test(`the lines of ${what} are counted`, () => {
    const preview = presentationItem({ type: "fileChange", changes: [{ path: "p", ...change }] }, "c");
    const { kind } = change;
    assert.deepEqual(preview, {
      type: "fileChange",
      changes: [{ path: "p", kind, additions, deletions, diffStatsVersion: 1 }],
      historyDetail,
    });
  });
}

test("a short diff stays as it is", () => {
  // Exactly at the limit, which still counts as short.
  const item = { type: "fileChange", changes: [{ kind: "add", diff: "x".repeat(1024) }] };
  assert.deepEqual(presentationItem(item, "c"), item);
});
