/*
 * Checks how model defaults are read and replaced, through the two storage methods on a test
 * server database. A write names the revision it was based on, and the record that comes back
 * shows what is stored afterwards, whether or not the write went through.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestServerDatabase } from "../testing/server-database.ts";
import { accountModelDefaultsMethods } from "./account-model-defaults.ts";

const none = { revision: 0, selection: null };

test("model defaults are written only over the revision that was read", () => {
  const { defaults } = openDefaults();
  const write = (revision: number, model: string) =>
    defaults.compareAndSetAccountModelDefaults("actor", "host", revision, { model });
  // Nothing is stored yet, so there is no revision 2 to replace. Only revision 0 inserts, and only
  // once: the later write over 0 meets the stored row and leaves it alone.
  assert.deepEqual(write(2, "a"), { updated: false, record: none });
  const first = { revision: 1, selection: { model: "b" } };
  assert.deepEqual(write(0, "b"), { updated: true, record: first });
  assert.deepEqual(write(0, "c"), { updated: false, record: first });
  assert.deepEqual(write(1, "d"), { updated: true, record: { revision: 2, selection: { model: "d" } } });
  assert.deepEqual(write(1, "e"), { updated: false, record: { revision: 2, selection: { model: "d" } } });
  assert.deepEqual(defaults.readAccountModelDefaults("actor", "another"), none);
});

test("a selection takes up to 4,096 characters of JSON", () => {
  const { defaults } = openDefaults();
  const write = (selection: unknown) =>
    defaults.compareAndSetAccountModelDefaults("actor", "host", 0, selection as Record<string, unknown>);
  // The frame {"model":""} takes 12 characters, which leaves 4,084 for the name. One more x makes
  // 4,097.
  const longest = { model: "x".repeat(4096 - '{"model":""}'.length) };
  // Apart from the first, these fail by their JSON: it starts with a bracket, a quote or the n of
  // null, or there is none.
  for (const selection of [{ model: `${longest.model}x` }, ["a"], new Date(0), null, undefined]) {
    assert.throws(() => write(selection), { message: "Invalid model selection" });
  }
  assert.deepEqual(write(longest).record.selection, longest);
});

test("model defaults belong to an actor and a host with names", () => {
  const { defaults } = openDefaults();
  assert.deepEqual(defaults.readAccountModelDefaults("   ", "host"), none);
  assert.throws(() => defaults.readAccountModelDefaults("actor", "   "), { message: "Invalid model defaults Host" });
  assert.throws(() => defaults.readAccountModelDefaults("", "host"), { message: "Invalid model defaults Actor" });
});

test("defaults of a later format are neither read nor replaced", () => {
  const { database, defaults } = openDefaults();
  defaults.compareAndSetAccountModelDefaults("actor", "host", 0, {});
  database.exec("UPDATE account_model_defaults SET format = 2");
  const unsupported = { message: "Unsupported model defaults format" };
  assert.throws(() => defaults.readAccountModelDefaults("actor", "host"), unsupported);
  // Revision 1 is the stored one, so the format alone causes the refusal.
  assert.throws(() => defaults.compareAndSetAccountModelDefaults("actor", "host", 1, {}), unsupported);
});

function openDefaults() {
  const { database } = openTestServerDatabase();
  return { database, defaults: accountModelDefaultsMethods(database) };
}
