/*
 * Runs the import of the stores' older files through openServerDatabase, on real SQLite files. One
 * set of older files is written when the module loads, and the tests that need them work on
 * copies. The usual course is to open a directory, change a file behind the server's back, open
 * again and check the status or the refusal. The helpers `read` and `write` go straight to the
 * database files, so they are called while no owner has the directory open.
 */
import assert from "node:assert/strict";
import { copyFileSync, cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, type TestContext, test } from "node:test";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import type { SqlRow } from "@quillmoor/sql/contract";
import { openConnection, withReadOnlyDatabase } from "@quillmoor/sqlite-node/connection";
import { openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { openServerDatabase } from "../server-database.ts";
import { SERVER_MIGRATIONS } from "../server-migrations.ts";
import { readLegacyRows, readServerRows, writeLegacyStores } from "../testing/legacy-stores.ts";
import { LEGACY_STORES } from "./migrations.ts";

/**
 * Made outside of any test, so there is no test context to give to temporaryDirectory, and `after`
 * has to remove it.
 */
const stores = mkdtempSync(join(tmpdir(), "quillmoor-stores-"));
writeLegacyStores(stores);
after(() => rmSync(stores, { recursive: true }));

test("every row of the older files comes over as it was and in its order, and the files stay", async (t) => {
  const directory = directoryWithStores(t);
  const rows = readLegacyRows(directory);
  const owner = await openServerDatabase(directory);
  assert.equal(owner.outcome.status, "migrated");
  assert.deepEqual(readServerRows(owner.database, rows), rows);
  await owner.close();
  assert.equal(await openAndClose(directory), "up-to-date");
  assert.deepEqual(readLegacyRows(directory), rows);
  assert.deepEqual(
    readdirSync(directory).filter((name) => /-(wal|shm|journal)$/.test(name)),
    [],
  );
});

test("a directory without older files gets a receipt for each store all the same", async (t) => {
  const directory = temporaryDirectory(t);
  assert.equal(await openAndClose(directory), "fresh");
  const receipts = read(
    directory,
    "SELECT source, source_digest, row_counts, backup_path FROM quillmoor_server_imports",
  );
  // The receipt of an absent file is what lets a later open notice that one has turned up.
  assert.deepEqual(
    receipts,
    LEGACY_STORES.map((source) => ({ source, source_digest: "absent", row_counts: "{}", backup_path: "" })),
  );
  assert.ok(!existsSync(join(directory, ".server-import", "pending.json")));
});

const CHANGED = "stop old writers and resolve the data conflict";

// Each case acts on a directory whose import is complete; a null message stands for an open that
// still succeeds.
for (const [why, act, message] of [
  ["a retired file may be deleted", (directory: string) => rmSync(join(directory, "actors.sqlite")), null],
  [
    "a retired file may not be deleted without its log",
    (directory: string) => {
      rmSync(join(directory, "actors.sqlite"));
      // An empty log is enough for the refusal: what counts is that its database is gone.
      writeFileSync(join(directory, "actors.sqlite-wal"), "");
    },
    "Retired Server source has orphaned sidecars (actors)",
  ],
  [
    "a retired file may not be written",
    (directory: string) =>
      write(directory, "thread-notes", "UPDATE thread_notes SET updated_at = 99 WHERE thread_id = 'a'"),
    `Retired Server source changed (thread-notes); ${CHANGED}`,
  ],
  [
    "a file may not appear where none was imported",
    (directory: string) => write(directory, "human-logins", "CREATE TABLE late (id TEXT)"),
    `Retired Server source changed (human-logins); ${CHANGED}`,
  ],
] as const) {
  test(`after the import ${why}`, async (t) => {
    const directory = directoryWithStores(t);
    // The receipt of this store then says that it was absent, which the case of the appearing file
    // needs; the other cases touch other stores.
    rmSync(join(directory, "human-logins.sqlite"));
    await openAndClose(directory);
    act(directory);
    if (message === null) assert.equal(await openAndClose(directory), "up-to-date");
    else await assert.rejects(openAndClose(directory), { kind: "history-mismatch", message });
  });
}

// Each damage is met by a different check of verifyReferences, which begins with SQLite's foreign
// key check. The unknown actor in human_logins passes that one and is found only by the search for
// strangers, while the one in actor_grants already fails it.
for (const [store, sql, message] of [
  [
    "actors",
    "DELETE FROM actor_authority",
    "Server import is missing its Actor authority; refusing to generate a replacement identity",
  ],
  ["human-logins", "UPDATE human_logins SET actor_id = 'x'", "Server import refers to a missing Actor authority"],
  ["actors", "UPDATE actor_grants SET actor_id = 'x' WHERE actor_id = 'a'", "Server import contains broken references"],
] as const) {
  test(`older files are refused whole, and again until they are whole: ${message}`, async (t) => {
    const directory = directoryWithStores(t);
    write(directory, store, sql);
    // The second round meets the operation that the first one left pending, and must neither take
    // it as done nor skip the checks.
    for (const _ of ["first open", "resumed"]) {
      await assert.rejects(openAndClose(directory), { kind: "history-mismatch", message });
    }
    // The rows had been copied before the check failed, so the empty table shows that the
    // transaction was undone.
    assert.deepEqual(read(directory, "SELECT * FROM actors"), []);
    write(directory, store, "CREATE TABLE later (id TEXT)");
    await assert.rejects(openAndClose(directory), { message: `Server source changed during import (${store})` });
    // Deleting a file is allowed once its import is complete, but not while it is pending.
    rmSync(join(directory, `${store}.sqlite`));
    await assert.rejects(openAndClose(directory), { message: `Server source changed during import (${store})` });
  });
}

test("what the killed writer of an older file left half written isn't imported", async (t) => {
  const directory = directoryWithStores(t);
  const rows = readLegacyRows(directory);
  const begun = join(temporaryDirectory(t), "thread-notes.sqlite");
  copyFileSync(join(stores, "thread-notes.sqlite"), begun);
  const writer = openConnection(begun);
  // More than the cache holds, so that a part of it is in the file before the commit.
  writer.exec(
    "PRAGMA journal_mode=DELETE; PRAGMA cache_size=2; BEGIN; UPDATE thread_notes SET state = zeroblob(100000)",
  );
  // Copied while the transaction is open, because SQLite needs the journal to roll back the pages
  // already overwritten. Closing the writer first would end the transaction and remove the
  // journal.
  for (const suffix of ["", "-journal"]) copyFileSync(begun + suffix, join(directory, `thread-notes.sqlite${suffix}`));
  writer.close();
  const owner = await openServerDatabase(directory);
  assert.deepEqual(readServerRows(owner.database, rows), rows);
  await owner.close();
});

test("rows that the server database already had are not mixed with imported ones", async (t) => {
  const directory = directoryWithStores(t);
  openManagedDatabase({
    path: join(directory, "quillmoor-server.sqlite"),
    migrations: SERVER_MIGRATIONS,
  }).database.close();
  write(directory, "quillmoor-server", "INSERT INTO members VALUES ('own', 'admin', 1)");
  // Copying adds the older rows to the one that is there, so the server's table has one row more
  // than the older file, and the comparison of the counts fails.
  await assert.rejects(openAndClose(directory), { message: "Server import verification failed (memberships)" });
  assert.deepEqual(read(directory, "SELECT binding FROM members"), [{ binding: "own" }]);
});

test("a directory from before the server database held access and notes gets just these, if it has none yet", async (t) => {
  const directory = temporaryDirectory(t);
  await openAndClose(directory);
  for (const name of ["thread-access.sqlite", "thread-notes.sqlite"]) {
    copyFileSync(join(stores, name), join(directory, name));
  }
  // Stands for an installation recorded when there were just the first two migrations; with the
  // two receipts deleted below, the database looks as old as that.
  const baseline = sha256Hex(JSON.stringify(SERVER_MIGRATIONS.slice(0, 2)));
  write(
    directory,
    "quillmoor-server",
    `DELETE FROM quillmoor_server_imports WHERE source IN ('thread-access', 'thread-notes');
     UPDATE quillmoor_server_installation SET contract_hash = '${baseline}';
     INSERT INTO thread_notes VALUES ('s', 't', x'', 0)`,
  );
  // The one row in thread_notes is enough for the refusal: once it is deleted, the same directory
  // is imported.
  await assert.rejects(openAndClose(directory), { message: "Incomplete Server import receipts" });
  write(directory, "quillmoor-server", "DELETE FROM thread_notes");
  assert.equal(await openAndClose(directory), "migrated");
  // The import inserts by the older file's rowid, so c, a, b is the order in which the rows came
  // there, not a sorted one.
  assert.deepEqual(read(directory, "SELECT thread_id FROM thread_notes ORDER BY rowid"), [
    { thread_id: "c" },
    { thread_id: "a" },
    { thread_id: "b" },
  ]);
});

test("a journal that names no operation of the import is refused", async (t) => {
  const directory = temporaryDirectory(t);
  // randomUUID gives lower-case letters, so this id departs from that form only in its case.
  const operationId = crypto.randomUUID().toUpperCase();
  mkdirSync(join(directory, ".server-import"));
  openManagedDatabase({
    path: join(directory, "quillmoor-server.sqlite"),
    migrations: SERVER_MIGRATIONS,
  }).database.close();
  writeFileSync(join(directory, ".server-import", "pending.json"), JSON.stringify({ operationId }));
  await assert.rejects(openAndClose(directory), { kind: "history-mismatch", message: "Invalid Server import journal" });
});

/** Returns the status of the open. */
async function openAndClose(directory: string): Promise<string> {
  const owner = await openServerDatabase(directory);
  await owner.close();
  return owner.outcome.status;
}

function write(directory: string, name: string, sql: string): void {
  const connection = openConnection(join(directory, `${name}.sqlite`));
  connection.exec(sql);
  connection.close();
}

/**
 * node:sqlite returns rows without a prototype, which the strict deepEqual tells apart from object
 * literals; spreading them makes plain objects.
 */
function read(directory: string, sql: string): SqlRow[] {
  const rows = withReadOnlyDatabase(join(directory, "quillmoor-server.sqlite"), (connection) =>
    connection.prepare(sql).all(),
  );
  return rows.map((row) => ({ ...row })) as SqlRow[];
}

/**
 * Tests change and delete these files, so each gets its own copy and the shared set stays as it
 * was written.
 */
function directoryWithStores(context: TestContext): string {
  const directory = temporaryDirectory(context);
  cpSync(stores, directory, { recursive: true });
  return directory;
}
