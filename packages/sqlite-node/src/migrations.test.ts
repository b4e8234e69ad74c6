/*
 * Exercises the migration chain and its ledger on in-memory databases, with three small migrations
 * that create one table apiece. A history is either produced by `applyMigrations` or written row
 * by row with `recordMigration`; `validateHistory` then counts the recorded migrations or refuses.
 * `schemaFingerprint` and `hasLedger` show what a failed run left behind.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openConnection } from "./connection.ts";
import {
  applyMigrations,
  hasLedger,
  LEDGER_SQL,
  prepareMigrations,
  recordMigration,
  schemaFingerprint,
  validateHistory,
} from "./migrations.ts";

const chain = prepareMigrations(
  ["a", "b", "c"].map((name, index) => ({ version: index + 1, name, sql: `CREATE TABLE ${name} (n INTEGER) STRICT;` })),
);
const [first, second, third] = chain as [(typeof chain)[0], (typeof chain)[0], (typeof chain)[0]];

/**
 * Records the rows without running their SQL, so a history that no regular run produces can be set
 * up; the tables it speaks of don't exist here.
 */
function openWithHistory(rows: typeof chain) {
  const connection = openConnection(":memory:");
  connection.exec(LEDGER_SQL);
  for (const row of rows) recordMigration(connection, row);
  return connection;
}

// The second case has both a gap and a version past the end. With three migrations known, version
// 5 makes it "newer-schema", so that finding outranks the gap.
for (const [why, rows, kind] of [
  ["goes beyond the chain", [first, second, third, { ...third, version: 4 }], "newer-schema"],
  ["goes beyond the chain after a gap", [first, { ...third, version: 5 }], "newer-schema"],
  ["has a gap", [first, third], "history-mismatch"],
  ["records another name", [first, { ...second, name: "other" }], "history-mismatch"],
  ["records a text with one more space", [{ ...first, checksum: checksumOf(`${first.sql} `) }], "history-mismatch"],
] as const) {
  test(`a history is refused when it ${why}`, () => {
    assert.throws(() => validateHistory(openWithHistory([...rows]), chain), { name: "SqliteLifecycleError", kind });
  });
}

function checksumOf(sql: string): string {
  return prepareMigrations([{ version: 1, name: "any", sql }])[0]!.checksum;
}

test("a failing migration keeps the earlier ones and leaves nothing of its own", () => {
  const connection = openConnection(":memory:");
  // In the last text the first statement works and only the second fails, so there is a table `c`
  // to undo.
  const broken = prepareMigrations([
    first,
    second,
    { ...third, sql: "CREATE TABLE c (n INTEGER); INSERT INTO nowhere VALUES (1)" },
  ]);
  assert.throws(() => applyMigrations(connection, broken), /nowhere/);
  assert.equal(validateHistory(connection, chain), 2);
  assert.deepEqual(
    JSON.parse(schemaFingerprint(connection)).map((table: { name: string }) => table.name),
    ["a", "b"],
  );
});

test("a first migration that fails leaves no ledger", () => {
  const connection = openConnection(":memory:");
  assert.throws(() => applyMigrations(connection, prepareMigrations([{ ...first, sql: "CREATE nonsense" }])));
  assert.equal(hasLedger(connection), false);
});

test("only the missing migrations run, and the schema is judged before the last is recorded", () => {
  const connection = openConnection(":memory:");
  applyMigrations(connection, chain.slice(0, 2));
  const recordedWhenJudged: number[] = [];
  // Called after the SQL of version 3 but before its ledger row, hence the count 2. The second run
  // has nothing to apply and doesn't call it, so the list stays [2].
  const judge = () => recordedWhenJudged.push(validateHistory(connection, chain));
  applyMigrations(connection, chain, judge);
  applyMigrations(connection, chain, judge);
  assert.deepEqual(recordedWhenJudged, [2]);
  assert.equal(validateHistory(connection, chain), 3);
});

for (const [why, migrations] of [
  ["is empty", []],
  ["starts at 0", [{ ...first, version: 0 }]],
  ["skips a version", [first, third]],
  ["has a nameless migration", [{ ...first, name: "" }]],
] as const) {
  test(`a chain is refused when it ${why}`, () => {
    assert.throws(() => prepareMigrations(migrations), {
      kind: "history-mismatch",
      message: "Migration versions must start at 1 and be contiguous",
    });
  });
}
