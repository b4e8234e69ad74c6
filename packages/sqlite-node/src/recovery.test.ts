/*
 * Runs backups, pruning and the recovery journal against real SQLite files in a temporary
 * directory. `createStore` gives a test its own store, with the first of the two migrations in
 * `chain` applied, and removes it afterwards. The pruning tests mock the clock, since backups are
 * ordered by the stamps in their names.
 */
import assert from "node:assert/strict";
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { type TestContext, test } from "node:test";
import { openConnection, withReadOnlyDatabase } from "./connection.ts";
import { applyMigrations, prepareMigrations } from "./migrations.ts";
import { createBackup, durableJson, journalPath, pruneBackups, readRecovery } from "./recovery.ts";

const chain = prepareMigrations(
  ["a", "b"].map((name, index) => ({ version: index + 1, name, sql: `CREATE TABLE ${name} (n INTEGER) STRICT;` })),
);

function createStore(t: TestContext) {
  const directory = mkdtempSync(join(tmpdir(), "quillmoor-recovery-"));
  const path = join(directory, "store.sqlite");
  const connection = openConnection(path);
  applyMigrations(connection, chain.slice(0, 1));
  t.after(() => {
    connection.close();
    rmSync(directory, { recursive: true });
  });
  return { directory, path, connection };
}

test("pruning keeps the current backup and the newest others, and touches no other file", (t) => {
  const { directory, path, connection } = createStore(t);
  // Neither may be deleted: the first has the right prefix but a stamp without milliseconds, which
  // `BACKUP_TAIL` doesn't match, and the second starts with another database's name.
  const strangers = [
    "store.sqlite.pre-v1-2020-01-01T00-00-00Z.sqlite",
    "other.sqlite.pre-v1-2020-01-01T00-00-00.000Z.sqlite",
  ];
  for (const name of strangers) writeFileSync(join(directory, name), "");
  t.mock.timers.enable({ apis: ["Date"], now: Date.UTC(2020, 0, 1) });
  // All within one millisecond; the version says nothing about the age.
  const backups = [9, 8, 7, 1].map((version) => basename(createBackup(connection, path, version)!));
  // The clock stands still, so `reserveBackup` steps on by 1 ms per name: version 9 gets .000, 8
  // gets .001, 7 gets .002 and 1 gets .003. With `keep` at 3, the current one and the two newest
  // others stay, and version 8 goes.
  const current = backups[0]!;
  pruneBackups(path, 3, join(directory, current));
  const left = readdirSync(directory).filter((name) => name.includes(".pre-v"));
  assert.deepEqual(left.sort(), [...strangers, current, backups[2]!, backups[3]!].sort());
});

test("backups that a kill has cut off push out no whole ones, and one that is being written stays", (t) => {
  const { directory, path, connection } = createStore(t);
  t.mock.timers.enable({ apis: ["Date"], now: Date.UTC(2020, 0, 1) });
  const backups = [1, 2, 3, 4, 5, 6].map((version) => {
    t.mock.timers.tick(1);
    return createBackup(connection, path, version)!;
  });
  // Stamps run from .001 to .006. `empty`, `half` and `begun` all look cut off, but `begun` is
  // newer than `current`, so it stays. Cut-off ones take up no place, which leaves the two beside
  // `current` to `older` and `old`.
  const [older, old, empty, half, current, begun] = backups;
  for (const backup of [empty!, begun!]) writeFileSync(backup, "");
  writeFileSync(`${half}-journal`, "");
  pruneBackups(path, 3, current!);
  const left = readdirSync(directory).filter((name) => name.includes(".pre-v"));
  assert.deepEqual(left.sort(), [older!, old!, current!, begun!].map((file) => basename(file)).sort());
});

for (const [why, record, message] of [
  [
    "names a file elsewhere",
    { backup: "../store.sqlite.pre-v1.sqlite", targetVersion: 1 },
    "Invalid pending migration recovery record",
  ],
  [
    "has no whole target",
    { backup: "store.sqlite.pre-v1.sqlite", targetVersion: 2.5 },
    "Invalid pending migration recovery record",
  ],
  ["is no record", null, "Invalid pending migration recovery record"],
  [
    "names a lost backup",
    { backup: "store.sqlite.pre-v1.sqlite", targetVersion: 1 },
    "Pending migration recovery point is missing",
  ],
] as const) {
  // The first three fail the check of the record itself; the last passes it and fails because no
  // such file stands beside the store.
  test(`a recovery journal is refused when it ${why}`, (t) => {
    const { path } = createStore(t);
    durableJson(journalPath(path), record);
    assert.throws(() => readRecovery(path, chain, 1), { name: "SqliteLifecycleError", message });
  });
}

test("an upgrade begun by a newer owner stands in the way only once it has changed the store", (t) => {
  const { path, connection } = createStore(t);
  const backupPath = createBackup(connection, path, 9)!;
  durableJson(journalPath(path), { backup: basename(backupPath), targetVersion: 9 });
  // Target 9 is beyond the chain of 2, and the backup's ledger has 1 entry. With 1 applied the
  // store hasn't moved since the backup, so the point is returned; with 2 it has, and the call
  // throws.
  assert.deepEqual(readRecovery(path, chain, 1), { backupPath, targetVersion: 9 });
  assert.throws(() => readRecovery(path, chain, 2), {
    kind: "newer-schema",
    message: "A newer data upgrade is incomplete",
  });
});

test("reading a store at rest leaves no files beside it, and reading a live one sees its last changes", (t) => {
  const { directory, path, connection } = createStore(t);
  const countTables = (database: typeof connection) =>
    database.prepare("SELECT count(*) AS count FROM sqlite_master").get()?.count;
  const live = countTables(connection);
  assert.equal(withReadOnlyDatabase(path, countTables, { atRest: true }), live);
  const copy = join(directory, "copy.sqlite");
  connection.prepare("VACUUM INTO ?").run(copy);
  const writer = openConnection(copy);
  writer.close();
  assert.equal(withReadOnlyDatabase(copy, countTables, { atRest: true }), live);
  // A sidecar left by the reading, such as `copy.sqlite-wal`, would show up here.
  assert.deepEqual(
    readdirSync(directory).filter((name) => name.startsWith("copy")),
    ["copy.sqlite"],
  );
});
