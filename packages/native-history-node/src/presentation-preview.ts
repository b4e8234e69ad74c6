/*
 * Makes light versions of finished commands and file changes: commands are cut, long diffs give
 * way to their line counts, and outputs that lie in blobs become null without being read. The
 * helpers hand back the same object when they change nothing, and `presentationItem` compares
 * identities to decide whether a cursor to the details is needed. A new helper has to keep to
 * that.
 */
import { isRecord } from "@quillmoor/encoding/value-rules";
import type { TranscriptItem } from "./turn-projection.ts";

const MAX_COMMAND = 256;
const MAX_DIFF = 1024;

/**
 * What a history shows of a finished command or file change until someone asks for its details, which `cursor` leads
 * to. Null for an item that is to be shown in full.
 */
export function presentationItem(item: TranscriptItem, cursor: string): TranscriptItem | null {
  if (item.status === "inProgress") return null;
  if (item.type !== "commandExecution" && item.type !== "fileChange") return null;
  // The keys of `outputBlobRef` name the fields whose values lie in blobs. Each is set to null, so
  // that a view sees that the field exists; the reference itself is not passed on.
  const { outputBlobRef, ...kept } = item;
  const moved = Object.keys(outputBlobRef ?? {});
  const light: TranscriptItem = { ...kept, ...Object.fromEntries(moved.map((field) => [field, null])) };
  const preview =
    item.type === "commandExecution"
      ? withEach(withShortCommand(light), "commandActions", withShortCommand)
      : withEach(light, "changes", withCountedDiff);
  // `light` is always a new object, so the comparison is with it and not with `item`. A short
  // command without blobs gets no `historyDetail`.
  return moved.length > 0 || preview !== light ? { ...preview, historyDetail: { cursor } } : preview;
}

// Each of these returns the very record that it was given when there is nothing to change.

function withEach(
  item: TranscriptItem,
  field: string,
  change: (entry: TranscriptItem) => TranscriptItem,
): TranscriptItem {
  const entries = item[field];
  if (!Array.isArray(entries)) return item;
  const changed = entries.map((entry) => (isRecord(entry) ? change(entry) : entry));
  // Compares entry by entry, since `map` gives a new array even when no entry has changed.
  return changed.some((entry, index) => entry !== entries[index]) ? { ...item, [field]: changed } : item;
}

function withShortCommand(holder: TranscriptItem): TranscriptItem {
  const { command } = holder;
  if (typeof command !== "string" || command.length <= MAX_COMMAND) return holder;
  return { ...holder, command: command.slice(0, MAX_COMMAND) };
}

function withCountedDiff(change: TranscriptItem): TranscriptItem {
  const { diff, unifiedDiff, unified_diff, ...kept } = change;
  // The diff may come under any of three names. All three are taken out of `kept`, so none of them
  // slips into the preview.
  const text = diff ?? unifiedDiff ?? unified_diff;
  if (typeof text !== "string" || text.length <= MAX_DIFF) return change;
  const start = performance.now();
  // The kind is either the word itself or a record with the word in `type`.
  const kind = isRecord(change.kind) ? change.kind.type : change.kind;
  const counts = countChanges(text, kind);
  if (process.env.QUILLMOOR_TRACE_CHANGE_STATS === "1") {
    const durationMs = performance.now() - start;
    const report = { stage: "presentation-prepared", at: Date.now(), durationMs, ...counts, bodyChars: text.length };
    console.debug(`[change-stats] ${JSON.stringify(report)}`);
  }
  return { ...kept, ...counts, diffStatsVersion: 1 };
}

function countChanges(diff: string, kind: unknown): { additions: number; deletions: number } {
  const lines = diff.split("\n");
  // "a\nb\n" splits into three pieces but has two lines.
  if (lines.at(-1) === "") lines.pop();
  if (kind === "add" || kind === "added") return { additions: lines.length, deletions: 0 };
  if (kind === "delete" || kind === "deleted") return { additions: 0, deletions: lines.length };
  const counts = { additions: 0, deletions: 0 };
  // Outside of hunks, "+++" and "---" begin the names of files.
  let inHunk = false;
  // A removed line "-- x" reads "--- x" within a hunk and counts as a deletion. The next "diff
  // --git" line ends the hunk, so the file names after it don't count.
  for (const line of lines) {
    if (line.startsWith("diff --git ")) inHunk = false;
    else if (line.startsWith("@@ ")) inHunk = true;
    else if (inHunk && line.startsWith("+")) counts.additions += 1;
    else if (inHunk && line.startsWith("-")) counts.deletions += 1;
  }
  return counts;
}
