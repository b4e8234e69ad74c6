/*
 * Starts real worker programs that own a server directory and checks that failures release the
 * directory and that databases with different pasts end on the histories of the given composition.
 * openOwner runs the fixture program, which can be told through its data to fail on start or on
 * close. An owner holds its directory until it is closed, so each test closes one before it opens
 * the next.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import { test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import type { SqlMigration } from "@quillmoor/sql/contract";
import { withReadOnlyDatabase } from "@quillmoor/sqlite-node/connection";
import { openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { durableJson, journalPath } from "@quillmoor/sqlite-node/recovery";
import { WorkerOwner } from "@quillmoor/worker-owner/client";
import { createServerMigrationComposition } from "./histories/composition.ts";
import type { ServerOwnerReady, ServerOwnerWorkerData } from "./owner-entry.ts";
import { SERVER_MIGRATIONS } from "./server-migrations.ts";

test("a program whose domains fail to start or to close leaves the directory free", async (t) => {
  const directory = temporaryDirectory(t);
  // The database is already open when the domains fail, so the owner must be closed before the
  // error is passed on; otherwise the next opening would find the directory locked.
  await assert.rejects(openOwner({ directory, data: { failsToStart: true } }), { message: "The domains can't start" });
  const { owner } = await openOwner({ directory, data: { failsToClose: true } });
  await assert.rejects(openOwner({ directory }), { code: "ELOCKED" });
  // The error of the domains reaches the caller, but the database is closed all the same, as the
  // opening after it shows.
  await assert.rejects(owner.close(), { message: "The domains can't close" });
  const { owner: next, ready } = await openOwner({ directory });
  assert.equal(ready.outcome.status, "up-to-date");
  await next.close();
});

const NOTES_PAGES = { name: "pages", sql: "CREATE TABLE notes_pages (id TEXT PRIMARY KEY) STRICT;" };
/** A history that began with what is a family of its own now. */
const mixed = numbered([NOTES_PAGES, ...SERVER_MIGRATIONS]);
/**
 * The entries of adopts run parallel to the migrations of mixed: its version 1 counts as notes 1,
 * its version 2 as core 1, its version 3 as core 2, and so on. A missing entry would shift all
 * that follow.
 */
const composition = createServerMigrationComposition({
  productVersion: "9.9.9",
  canonical: SERVER_MIGRATIONS,
  alternates: [
    {
      id: "mixed",
      migrations: mixed,
      adopts: [
        [{ family: "notes", version: 1 }],
        ...SERVER_MIGRATIONS.map(({ version }) => [{ family: "core", version }]),
      ],
    },
  ],
  extensions: [{ id: "notes", objectPrefix: "notes_", migrations: numbered([NOTES_PAGES]) }],
});

// The second element is the history that the file has before the owner starts, null for no file at
// all. The slice of three holds the notes table and the first two core migrations, so the rest of
// core still has to run.
for (const [why, migrations, status] of [
  ["is new", null, "fresh"],
  ["lacks the family", SERVER_MIGRATIONS, "migrated"],
  ["went through the whole of another history", mixed, "adopted"],
  ["is on its way through another history", mixed.slice(0, 3), "migrated"],
] as const) {
  test(`a database that ${why} ends on the histories that its owner was started with`, async (t) => {
    const directory = temporaryDirectory(t);
    const path = join(directory, "quillmoor-server.sqlite");
    if (migrations) openManagedDatabase({ path, migrations }).database.close();
    const { owner, ready } = await openOwner({ directory, composition });
    assert.deepEqual(ready.contract, composition.contract);
    assert.equal(ready.outcome.status, status);
    // A backup must be on disk in every case but the fresh one, even when a finished history is
    // merely adopted.
    assert.equal(existsSync(ready.outcome.backupPath ?? ""), status !== "fresh");
    // The core ledger must list core migrations only: "pages", which came first in the mixed
    // history, may no longer appear there.
    assert.deepEqual(
      await owner.call.migrationNames(),
      SERVER_MIGRATIONS.map(({ name }) => name),
    );
    await owner.close();
  });
}

test("a new family has a backup of what was written since an earlier upgrade", async (t) => {
  const directory = temporaryDirectory(t);
  const path = join(directory, "quillmoor-server.sqlite");
  openManagedDatabase({ path, migrations: SERVER_MIGRATIONS.slice(0, -1) }).database.close();
  const { database, outcome } = openManagedDatabase({ path, migrations: SERVER_MIGRATIONS });
  // Written after the upgrade made its backup, so that backup lacks the row. Finding it in the
  // backup reported below proves that a new one was made, although the journal still names the old
  // one.
  database.exec("INSERT INTO members VALUES ('later', 'member', 1)");
  database.close();
  // As after an upgrade whose cleaning up failed.
  durableJson(journalPath(path), { backup: basename(outcome.backupPath!), targetVersion: SERVER_MIGRATIONS.length });
  const { owner, ready } = await openOwner({ directory, composition });
  await owner.close();
  const saved = withReadOnlyDatabase(ready.outcome.backupPath!, (backup) =>
    backup.prepare("SELECT binding FROM members").get(),
  );
  assert.equal(saved?.binding, "later");
});

function openOwner(workerData: ServerOwnerWorkerData) {
  const entry = new URL("./owner-entry.fixture.ts", import.meta.url);
  return WorkerOwner.open<{ migrationNames(): string[] }, ServerOwnerReady>(entry, {
    name: "Server owner",
    workerData,
  });
}

/**
 * Versions are given by position from 1, and any version that the input carries is dropped: in
 * mixed, the first server migration becomes version 2.
 */
function numbered(migrations: readonly Omit<SqlMigration, "version">[]): SqlMigration[] {
  return migrations.map(({ name, sql }, index) => ({ version: index + 1, name, sql }));
}
