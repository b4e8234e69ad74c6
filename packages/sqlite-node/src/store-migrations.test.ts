/*
 * Runs `resolveStoreMigrations` against a recorded owner list, first unaltered and then with one
 * thing wrong at a time. The accepted chain must be the owner's list plus the later published
 * step, and each altered input must raise the same history error. A last test opens each recorded
 * store in memory, so that the resolved chains also run as SQL.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { SqlMigration } from "@quillmoor/sql/contract";
import { OUTSIDE_STORES } from "./absent-owners/outside-stores.ts";
import { openManagedDatabase } from "./open.ts";
import { STORE_MIGRATIONS } from "./store-migrations.generated.ts";
import { resolveStoreMigrations } from "./store-migrations.ts";

/**
 * Holds versions 1 to 16, so index 4 is version 5. `with` returns a copy, which leaves this shared
 * list intact for the other cases.
 */
const own = OUTSIDE_STORES["quillmoor-host-state-database"]!;
const changed = (change: Partial<SqlMigration>) => own.with(4, { ...own[4]!, ...change });

test("an owner's own migrations are followed by the published later ones", () => {
  const chain = resolveStoreMigrations("quillmoor-host-state-database", own);
  assert.deepEqual(chain.slice(0, 16), own);
  assert.deepEqual(
    chain.slice(16).map(({ version, name }) => ({ version, name })),
    [{ version: 17, name: "input-delivery-lifecycle" }],
  );
});

// Each row departs from the published list in one respect: the id, the length, or one field of
// version 5. "constructor" would find an inherited member in a plain lookup by key. A single added
// line feed is enough, because texts are compared by their SHA-256.
for (const [why, id, migrations] of [
  ["isn't published", "Quillmoor-host-state-database", own],
  ["has the name of an object's member", "constructor", own],
  ["lacks a published migration", "quillmoor-host-state-database", own.slice(0, 15)],
  [
    "has one that isn't published yet",
    "quillmoor-host-state-database",
    [...own, { version: 17, name: "new", sql: "-- new" }],
  ],
  ["has a text with one more line feed", "quillmoor-host-state-database", changed({ sql: `${own[4]!.sql}\n` })],
  ["has a renamed migration", "quillmoor-host-state-database", changed({ name: "renamed" })],
  ["has a version out of place", "quillmoor-host-state-database", changed({ version: 6 })],
] as const) {
  test(`a store is refused when it ${why}`, () => {
    assert.throws(() => resolveStoreMigrations(id, migrations), {
      name: "SqliteLifecycleError",
      kind: "history-mismatch",
      message: `Published migration prefix differs for ${id}`,
    });
  });
}

// The applied version equals the count of both lists because versions run from 1 without a gap.
test("every published chain makes a store whose schema is whole", () => {
  for (const [schemaId, migrations] of Object.entries(OUTSIDE_STORES)) {
    const { database, outcome } = openManagedDatabase({ path: ":memory:", schemaId, migrations });
    database.close();
    const { baseline, migrations: later } = STORE_MIGRATIONS[schemaId]!;
    assert.equal(outcome.appliedVersion, baseline.length + later.length, schemaId);
  }
});
