/*
 * Tests managed stores as files on disk, from creation through upgrade, adoption and refusal to
 * retirement. A typical test opens a store with part of the chain, changes or damages it through a
 * plain connection, opens it again and then inspects rows, ledger, backup and journal. Kills and
 * races need real processes, so those tests start fixture programs and judge the files they leave.
 * Every test works in a temporary directory of its own.
 */
import assert from "node:assert/strict";
import { type ChildProcess, execFileSync, fork, spawnSync } from "node:child_process";
import { once } from "node:events";
import { chmodSync, copyFileSync, existsSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { type TestContext, test } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { asOrdinaryUser, withoutModes } from "@quillmoor/encoding/testing/ordinary-user";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { MIGRATED_SUM, chain as numbersChain } from "./migrating-owner.fixture.ts";
import { type ManagedDatabaseOptions, openManagedDatabase } from "./open.ts";
import { durableJson, journalPath } from "./recovery.ts";
import { retiredInto, retireManagedDatabase } from "./retirement.ts";
import { createMissingLegacyObjects, joinMigrations } from "./schema.ts";

const chain = ["notes", "tags", "links"].map((name, index) => ({
  version: index + 1,
  name,
  sql: `CREATE TABLE ${name} (id INTEGER PRIMARY KEY) STRICT;`,
}));
/**
 * The first statement succeeds before the second fails, so a failure here has something to roll
 * back. Version 3 lets it follow the first two migrations of `chain`.
 */
const broken = { version: 3, name: "broken", sql: "CREATE TABLE half (n INTEGER); INSERT INTO nowhere VALUES (1);" };

function storePath(t: TestContext): string {
  return join(temporaryDirectory(t), "store.sqlite");
}

/** Opens the store, closes it again and returns what the open did. */
function open(path: string, options: Partial<ManagedDatabaseOptions> = {}) {
  const { database, outcome } = openManagedDatabase({ path, migrations: chain, ...options });
  database.close();
  return outcome;
}

/**
 * Goes around `openManagedDatabase`, so neither ledger nor journal is consulted or changed by the
 * open itself.
 */
function write(path: string, sql: string): void {
  const database = new DatabaseSync(path);
  database.exec(sql);
  database.close();
}

/**
 * Keeps only the first column of each row; the queries passed in select a single one.
 */
function read(path: string, sql: string): unknown[] {
  const database = new DatabaseSync(path);
  const rows = database.prepare(sql).all();
  database.close();
  return rows.map((row) => Object.values(row)[0]);
}

test("a new store and its directory are private to their user", { skip: process.platform === "win32" }, (t) => {
  const directory = join(temporaryDirectory(t), "new", "stores");
  assert.equal(open(join(directory, "store.sqlite")).status, "fresh");
  assert.equal(statSync(directory).mode & 0o777, 0o700);
  assert.equal(statSync(join(directory, "store.sqlite")).mode & 0o777, 0o600);
});

test("a store is private from its first moment, in which its owner may be killed", {
  skip: process.platform === "win32",
}, (t) => {
  const path = storePath(t);
  // Loaded before the owner, this replaces `chmodSync` and makes named imports see the
  // replacement. The process dies at the first mode change after the store file exists, so a file
  // that was created with wider rights and narrowed afterwards would be caught with the wider
  // ones.
  const killBeforeChange = `
    import fs from "node:fs";
    import { syncBuiltinESMExports } from "node:module";
    const { chmodSync } = fs;
    fs.chmodSync = (path, mode) => {
      if (fs.existsSync(${JSON.stringify(path)})) process.kill(process.pid, "SIGKILL");
      chmodSync(path, mode);
    };
    syncBuiltinESMExports();`;
  const hook = `data:text/javascript,${encodeURIComponent(killBeforeChange)}`;
  const owner = fileURLToPath(new URL("./writing-owner.fixture.ts", import.meta.url));
  // The signal is checked too: without it the owner could have run to its end, and the mode below
  // would prove nothing about the first moment.
  assert.equal(spawnSync(process.execPath, ["--import", hook, owner, path, ""]).signal, "SIGKILL");
  assert.equal(statSync(path).mode & 0o777, 0o600);
});

test("a store restored from a write-protected copy can be written, with its last changes", {
  skip: withoutModes,
}, (t) => {
  const path = storePath(t);
  const { database } = openManagedDatabase({ path, migrations: chain });
  database.exec("INSERT INTO notes VALUES (1)");
  const copy = join(temporaryDirectory(t), "store.sqlite");
  // Copied while the connection is open: closing the last connection would move the log into the
  // main file and remove it. Row 1 may therefore exist only in the copied `-wal`, which the final
  // read needs to find both rows.
  for (const suffix of ["", "-wal", "-shm"]) {
    copyFileSync(path + suffix, copy + suffix);
    chmodSync(copy + suffix, 0o400);
  }
  database.close();
  const owner = join(import.meta.dirname, "writing-owner.fixture.ts");
  execFileSync(...asOrdinaryUser(owner, copy, "INSERT INTO notes VALUES (2)"));
  assert.deepEqual(read(copy, "SELECT id FROM notes"), [1, 2]);
});

test("an upgrade that failed keeps its backup, and the next one goes on with it", (t) => {
  const path = storePath(t);
  open(path, { migrations: chain.slice(0, 1) });
  write(path, "INSERT INTO notes VALUES (7)");
  // Version 2 is applied and stays recorded, then version 3 fails. The journal left behind still
  // aims at version 3, so the next open sees 2 < 3 and takes the upgrade for unfinished.
  assert.throws(() => open(path, { migrations: [...chain.slice(0, 2), broken] }), {
    kind: "migration-failed",
    message: "SQLite lifecycle failed (migration-failed)",
  });
  assert.equal(existsSync(journalPath(path)), true);
  const { status, backupPath } = open(path);
  assert.equal(status, "migrated");
  // Only "notes" is recorded in the backup, so it dates from before the first attempt. A backup
  // made by the second open would also list "tags".
  assert.deepEqual(read(backupPath!, "SELECT name FROM schema_migrations"), ["notes"]);
  assert.deepEqual(read(path, "SELECT id FROM notes"), [7]);
  // A single name may match, so the retry left no second backup beside the one it went on with.
  assert.deepEqual(
    readdirSync(join(path, "..")).filter((name) => name.includes(".p")),
    [basename(backupPath!)],
  );
});

test("the backup of an upgrade that was finished is not used for the next upgrade", (t) => {
  const path = storePath(t);
  open(path, { migrations: chain.slice(0, 1) });
  const stale = open(path, { migrations: chain.slice(0, 2) }).backupPath!;
  // As after an upgrade whose cleaning up failed; the store was written since.
  durableJson(journalPath(path), { backup: basename(stale), targetVersion: 2 });
  write(path, "INSERT INTO notes VALUES (7)");
  // The ledger holds 2 and the journal aims at 2, so that upgrade counts as finished and
  // `secureBackup` makes a new copy. Row 7 was written after the stale one and would be lacking in
  // it.
  const { backupPath } = open(path);
  assert.notEqual(backupPath, stale);
  assert.deepEqual(read(backupPath!, "SELECT id FROM notes"), [7]);
});

test("an upgrade that stopped before its cleaning up is finished by the next open", (t) => {
  const path = storePath(t);
  open(path, { migrations: chain.slice(0, 1) });
  const backupPath = open(path).backupPath!;
  // Puts the journal back after a complete upgrade. With all 3 migrations recorded the next open
  // migrates nothing, yet it reports the backup named here and removes the journal.
  durableJson(journalPath(path), { backup: basename(backupPath), targetVersion: 3 });
  assert.deepEqual(open(path), { status: "up-to-date", appliedVersion: 3, backupPath, movedAsidePaths: [] });
  assert.equal(existsSync(journalPath(path)), false);
});

for (const [what, lose] of [
  ["missing", (path: string) => rmSync(path)],
  [
    "empty",
    (path: string) => {
      rmSync(path);
      writeFileSync(path, "");
    },
  ],
] as const) {
  test(`a store that is ${what} beside its backups is not started anew`, (t) => {
    const path = storePath(t);
    open(path, { migrations: chain.slice(0, 1) });
    // The upgrade from 1 to 3 is what makes a backup; the first open had nothing to save. That
    // backup later shows that a store once stood here.
    open(path);
    lose(path);
    assert.throws(() => open(path), { kind: "unsupported-legacy", message: /restore the owner before opening/ });
  });
}

test("a schema changed by hand is refused", (t) => {
  const path = storePath(t);
  open(path);
  // The ledger stays complete, so no migration is due. The refusal comes from the schema check,
  // which `completeStore` also runs for an up-to-date store.
  write(path, "CREATE INDEX by_hand ON notes(id)");
  assert.throws(() => open(path), { kind: "history-mismatch" });
});

// "adopted" means that the tables already match the whole chain and only the ledger is added;
// "migrated" means that SQL had to run as well. The last case holds just `tags`, which is no
// beginning of the chain, so `legacyMigration` has to add `notes` and `links`.
for (const [what, given, options, status, recorded] of [
  ["the whole schema", chain, {}, "adopted", [1, 2, 3]],
  ["the schema of the boundary", chain.slice(0, 1), { legacyVersion: 1 }, "migrated", [1, 2, 3]],
  ["the whole schema beyond the boundary", chain, { legacyVersion: 1 }, "adopted", [1, 2, 3]],
  [
    "a part of the schema that its owner completes",
    chain.slice(1, 2),
    { legacyMigration: createMissingLegacyObjects(joinMigrations(chain)) },
    "migrated",
    [1, 2, 3],
  ],
] as const) {
  test(`a file without ledger is taken over when it has ${what}`, (t) => {
    const path = storePath(t);
    write(path, `${joinMigrations(given)} INSERT INTO ${given[0]!.name} VALUES (7);`);
    const outcome = open(path, options);
    assert.equal(outcome.status, status);
    assert.deepEqual(read(path, "SELECT version FROM schema_migrations"), recorded);
    assert.deepEqual(read(path, `SELECT id FROM ${given[0]!.name}`), [7]);
    // The backup has no ledger, so it was taken before the adoption wrote one.
    assert.deepEqual(read(outcome.backupPath!, "SELECT name FROM sqlite_master WHERE name='schema_migrations'"), []);
  });
}

test("a file without ledger stays as it is when what follows its adoption fails", (t) => {
  const path = storePath(t);
  write(path, joinMigrations(chain.slice(0, 1)));
  // Adoption covers version 1, then version 2 works and version 3 fails. Unlike a store with a
  // ledger, which keeps the migrations before the failing one, this file loses version 2 and the
  // new ledger again.
  const options = { migrations: [...chain.slice(0, 2), broken], legacyVersion: 1 };
  assert.throws(() => open(path, options), { kind: "migration-failed" });
  assert.deepEqual(read(path, "SELECT name FROM sqlite_master"), ["notes"]);
  assert.equal(open(path, { legacyVersion: 1 }).status, "migrated");
});

for (const [why, options, message] of [
  ["its owner requires one", { legacyPolicy: "reject" }, "This owner requires a database migration ledger"],
  ["its schema is unknown", {}, "Unknown owner database schema"],
] as const) {
  test(`a file without ledger is refused untouched when ${why}`, (t) => {
    const path = storePath(t);
    write(path, "CREATE TABLE other (n INTEGER)");
    assert.throws(() => open(path, options), { kind: "unsupported-legacy", message });
    assert.deepEqual(read(path, "SELECT name FROM sqlite_master"), ["other"]);
    // The refusal comes while the store is being read, before `secureBackup`, so neither a backup
    // nor a journal appears.
    assert.deepEqual(readdirSync(join(path, "..")), ["store.sqlite"]);
  });
}

// `planOf` checks the options before a connection is opened. Boundary 4 lies outside 1 to 3, the
// length of the chain. Ordinary objects inherit a property named `constructor`, so the last case
// also shows that such a name doesn't pass for a published store.
for (const [why, options, message] of [
  ["no backup would remain", { backup: { keep: 0 } }, "Backup keep must be a positive integer"],
  ["the boundary lies beyond the chain", { legacyVersion: 4 }, "Invalid legacy migration boundary"],
  ["the store isn't published", { schemaId: "constructor" }, "Published migration prefix differs for constructor"],
] as const) {
  test(`options are refused before anything is created when ${why}`, (t) => {
    const directory = temporaryDirectory(t);
    assert.throws(() => open(join(directory, "new", "store.sqlite"), options), { message });
    assert.deepEqual(readdirSync(directory), []);
  });
}

test("a read-only projection attaches to an older store as it is", (t) => {
  const path = storePath(t);
  open(path, { migrations: chain.slice(0, 2) });
  // This text isn't JSON, so an attach that parsed the journal would stumble over it.
  writeFileSync(journalPath(path), "not read");
  const attach = (minimumVersion: number) =>
    openManagedDatabase({ path, migrations: chain, readOnly: { minimumVersion } });
  const { database, outcome } = attach(2);
  // The version comes from the ledger, 2, and not from the length of the given chain, 3. That
  // satisfies a minimum of 2 but not the minimum of 3 below.
  assert.deepEqual(outcome, { appliedVersion: 2 });
  assert.throws(() => database.exec("INSERT INTO notes VALUES (1)"), /readonly/);
  database.close();
  assert.throws(() => attach(3), { message: "Database is too old for this read-only projection" });
});

test("a retired store names its successor and is closed to its old owner", (t) => {
  const path = storePath(t);
  const { database } = openManagedDatabase({ path, migrations: chain });
  assert.equal(retiredInto(database), null);
  assert.throws(() => retireManagedDatabase(database, "../client.sqlite"), { message: "Invalid retirement target" });
  retireManagedDatabase(database, "client.sqlite");
  // Repeating the retirement with the same target is accepted; only a different target is an
  // error.
  retireManagedDatabase(database, "client.sqlite");
  assert.throws(() => retireManagedDatabase(database, "other.sqlite"), {
    message: "Database was already retired into another database",
  });
  assert.equal(retiredInto(database), "client.sqlite");
  database.close();
  assert.throws(() => open(path), { kind: "newer-schema" });
  // Retirement adds a fourth ledger row to the three of the chain. To the old owner that is a
  // version beyond its chain, hence "newer-schema" above.
  assert.equal(read(path, "SELECT version FROM schema_migrations").length, 4);
});

function startOwner(task: "create-stores" | "open-on-demand", directory: string): ChildProcess {
  return fork(new URL("./migrating-owner.fixture.ts", import.meta.url), [task, directory]);
}

test("a store whose owner is killed at any moment opens again whole and migrated", async (t) => {
  for (let round = 0; round < 12; round += 1) {
    const directory = temporaryDirectory(t);
    const owner = startOwner("create-stores", directory);
    await once(owner, "message");
    // The first message comes once store 0 is complete, so there is at least one store to check.
    // The random wait of up to 30 ms then lets the kill land in different steps of creating or
    // upgrading a later one.
    await delay(Math.random() * 30);
    owner.kill("SIGKILL");
    await once(owner, "exit");
    for (const name of readdirSync(directory)) {
      const path = join(directory, name, "store.sqlite");
      assert.equal(open(path, { migrations: numbersChain }).appliedVersion, numbersChain.length);
      // Each number goes 0, 1, 5, 16 through the three updates, so 500 rows sum to 8000. If the
      // second update were left out, a row would end at 4; if the last ran twice, at 49.
      assert.deepEqual(read(path, "SELECT sum(n) FROM numbers"), [MIGRATED_SUM]);
      assert.equal(existsSync(journalPath(path)), false);
    }
  }
});

for (const [what, version] of [
  ["a missing", 0],
  ["an older", 2],
] as const) {
  test(`processes that open ${what} store together all succeed, with one backup at most`, async (t) => {
    const directory = temporaryDirectory(t);
    const owners = Array.from({ length: 3 }, () => startOwner("open-on-demand", directory));
    t.after(() => {
      for (const owner of owners) owner.kill();
    });
    // Waits until each process has reported "ready", so that slow starts don't spread the first
    // round's opens apart.
    await Promise.all(owners.map((owner) => once(owner, "message")));
    for (let round = 0; round < 25; round += 1) {
      const path = join(directory, String(round), "store.sqlite");
      if (version > 0) open(path, { migrations: numbersChain.slice(0, version) });
      // The names go out without waiting for an answer in between, so the three opens can overlap
      // on the same path.
      const answers = owners.map((owner) => once(owner, "message"));
      for (const owner of owners) owner.send(String(round));
      // An owner whose open raised sends the error text instead of a status, which fails this
      // match.
      for (const [answer] of await Promise.all(answers)) assert.match(answer, /^(fresh|migrated|up-to-date)$/);
      assert.deepEqual(read(path, "SELECT sum(n) FROM numbers"), [MIGRATED_SUM]);
      // One opener makes the backup under the write lock; the others find it in the journal or
      // find the chain complete. For a missing store there may be none, since nothing had to be
      // saved.
      assert.ok(readdirSync(join(path, "..")).filter((name) => name.includes(".pre-v")).length <= 1);
    }
  });
}
