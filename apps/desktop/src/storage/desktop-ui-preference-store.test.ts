/*
 * Exercises the revision check, the size limit and the refusal of bad input in the preference
 * store. Each test opens a store over a new in-memory database, so no rows pass from one test to
 * another. Writes are judged by the result of `compareAndSet` and by what `load` finds afterwards.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { DESKTOP_STORES } from "@quillmoor/document-storage/desktop-stores";
import { openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { DesktopUiPreferenceStore } from "./desktop-ui-preference-store.ts";

function openPreferences(): DesktopUiPreferenceStore {
  const migrations = DESKTOP_STORES["desktop-client"]!;
  return new DesktopUiPreferenceStore(
    openManagedDatabase({ path: ":memory:", schemaId: "desktop-client", migrations }),
  );
}

test("of two writes with one revision one wins, and the other learns the current one", () => {
  const preferences = openPreferences();
  const key = "shell.navigationWidth";
  assert.equal(preferences.load(key), null);
  // With no row the stored revision counts as 0, so a write that expects 5 is a conflict and
  // learns 0.
  assert.deepEqual(preferences.compareAndSet(key, 5, "1"), { outcome: "conflict", revision: 0 });
  // The spaces around 200 are valid JSON; the check below shows that the text is kept as it came,
  // not parsed and written anew.
  const written = preferences.compareAndSet(key, 0, " 200 ");
  assert.equal(written.outcome, "updated");
  assert.deepEqual(preferences.compareAndSet(key, 0, "300"), { outcome: "conflict", revision: 1 });
  const record = preferences.load(key)!;
  assert.deepEqual(record, written.outcome === "updated" && written.record);
  assert.deepEqual([record.valueJson, record.revision], [" 200 ", 1]);
  preferences.compareAndSet(key, 1, "300");
  assert.equal(preferences.load(key)?.revision, 2);
});

test("a value has at most 65,536 bytes", () => {
  const preferences = openPreferences();
  // An ü takes two bytes in UTF-8, so 2 × 32,767 and two quotes make 65,536 bytes, exactly the
  // limit.
  const longest = JSON.stringify("ü".repeat(32_767));
  preferences.compareAndSet("locale.override", 0, longest);
  assert.equal(preferences.load("locale.override")?.valueJson, longest);
});

// The value that is too long has one ü more than the longest one above: 2 × 32,768 + 2 = 65,538
// bytes.
for (const [what, key, revision, value, message] of [
  ["an unknown key", "shell.colour", 0, "1", "Invalid UI preference key"],
  ["a key that is no text", null, 0, "1", "Invalid UI preference key"],
  ["a negative revision", "locale.override", -1, "1", "Invalid UI preference revision"],
  ["a revision in a text", "locale.override", "1", "1", "Invalid UI preference revision"],
  ["a value that is too long", "locale.override", 0, `"${"ü".repeat(32_768)}"`, "Invalid UI preference value"],
  ["a value that is no text", "locale.override", 0, 1, "Invalid UI preference value"],
  ["a text that isn't JSON", "locale.override", 0, "en", /JSON/],
] as const) {
  test(`${what} is refused, and nothing is written`, () => {
    const preferences = openPreferences();
    assert.throws(() => preferences.compareAndSet(key, revision, value), { message });
    assert.equal(preferences.load("locale.override"), null);
  });
}
