/*
 * Checks migration chains, here called families, that share one ledger table in a single database.
 * `family` builds small chains whose steps each create a table. The tests either apply them
 * through a ledger per family or write ledger rows directly, then compare what
 * `readSqlMigrationFamilyLedger` counts or refuses.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { migrationFamilyLedger, migrationFamilyLedgerSql, readSqlMigrationFamilyLedger } from "@quillmoor/sql/families";
import { applySqlMigrations } from "@quillmoor/sql/migrations";
import { openConnection } from "./connection.ts";
import { prepareMigrations } from "./migrations.ts";
import { nodeSqlDatabase } from "./sql-database.ts";

const table = "schema_extension_migrations";
const notes = family("notes", 3);
const tags = family("tags", 2);

function family(id: string, length: number) {
  const steps = Array.from({ length }, (_, index) => index + 1);
  return {
    id,
    migrations: prepareMigrations(
      steps.map((version) => ({
        version,
        name: `${id}-${version}`,
        sql: `CREATE TABLE ${id}_${version} (n INTEGER);`,
      })),
    ),
  };
}

test("each family is counted and continued on its own", () => {
  const database = nodeSqlDatabase(openConnection(":memory:"));
  // Reads the ledger anew at each call. The first call comes before any ledger table exists and
  // must give 0 for both families.
  const counts = () => Object.fromEntries(readSqlMigrationFamilyLedger(database, [notes, tags], { table }));
  assert.deepEqual(counts(), { notes: 0, tags: 0 });
  applySqlMigrations(database, notes.migrations.slice(0, 2), { ledger: migrationFamilyLedger(table, "notes") });
  assert.deepEqual(counts(), { notes: 2, tags: 0 });
  applySqlMigrations(database, tags.migrations, { ledger: migrationFamilyLedger(table, "tags") });
  // Passes the whole chain again: versions 1 and 2 are already counted and skipped, so only
  // version 3 runs.
  applySqlMigrations(database, notes.migrations, { ledger: migrationFamilyLedger(table, "notes") });
  assert.deepEqual(counts(), { notes: 3, tags: 2 });
});

const [firstTag, secondTag] = tags.migrations as [(typeof tags.migrations)[0], (typeof tags.migrations)[0]];

// The last case has both a wrong checksum at version 1 and a version past the chain. "changed"
// must win, whereas `validateMigrationHistory` looks for newer versions first.
for (const [why, id, rows, refusal] of [
  ["of an unknown family", "drafts", [firstTag], { reason: "unknown-family", family: "drafts" }],
  [
    "beyond the chain",
    "tags",
    [firstTag, secondTag, { ...secondTag, version: 3 }],
    { reason: "newer", family: "tags" },
  ],
  ["after a gap", "tags", [secondTag], { reason: "changed", family: "tags" }],
  [
    "that was changed, before a newer one",
    "tags",
    [
      { ...firstTag, checksum: "0" },
      { ...secondTag, version: 9 },
    ],
    { reason: "changed", family: "tags" },
  ],
] as const) {
  test(`a family ledger is refused for a row ${why}`, () => {
    const database = nodeSqlDatabase(openConnection(":memory:"));
    const ledger = migrationFamilyLedger(table, id);
    database.exec(ledger.createSql);
    // Recorded without running any migration, which allows histories that applying a chain in
    // order wouldn't leave.
    for (const row of rows) ledger.record(database, row);
    const refusals: unknown[] = [];
    // Returns undefined, so the default error is still raised while the third argument is kept for
    // comparison.
    const fail = (_kind: string, _message: string, given: unknown) => void refusals.push(given);
    assert.throws(() => readSqlMigrationFamilyLedger(database, [tags], { table, fail }), { name: "SqlMigrationError" });
    assert.deepEqual(refusals, [refusal]);
  });
}

test("names that could harm the SQL text or the main ledger are refused", () => {
  // `schema_migrations` is a well-formed name, but it is the main ledger's own table.
  for (const name of ["schema_migrations", "schema_Notes", "notes", "schema_a; DROP TABLE a"]) {
    assert.throws(() => migrationFamilyLedgerSql(name), { message: "Invalid migration family ledger table" });
  }
  for (const id of ["Notes", "1", "", "a".repeat(65)]) {
    assert.throws(() => migrationFamilyLedger(table, id), { kind: "history-mismatch" });
  }
});
