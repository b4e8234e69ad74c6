/*
 * Checks what opening a server directory does with the state it finds there: create, accept,
 * migrate or refuse. The cases use real SQLite files in temporary directories. Some of these are
 * written beforehand by writeServerDatabase, which goes around the owner and so can leave any
 * history or damage in the ledger. openServerDatabase then either gives an owner whose outcome
 * tells what happened, or rejects with an error that is matched by its fields.
 */
import assert from "node:assert/strict";
import { cpSync, existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import type { SqlMigration } from "@quillmoor/sql/contract";
import { openConnection } from "@quillmoor/sqlite-node/connection";
import { applyMigrations, prepareMigrations } from "@quillmoor/sqlite-node/migrations";
import { openServerDatabase } from "./server-database.ts";
import { SERVER_ALTERNATE_MIGRATIONS, SERVER_MIGRATIONS } from "./server-migrations.ts";

test("a server directory has one owner at a time, who finds what the last one wrote", async (t) => {
  const directory = join(temporaryDirectory(t), "server");
  const first = await openServerDatabase(directory);
  assert.equal(first.outcome.status, "fresh");
  // Versions count from 1, so the last one applied equals the number of migrations.
  assert.equal(first.outcome.appliedVersion, SERVER_MIGRATIONS.length);
  first.database.exec("INSERT INTO members VALUES ('a', 'admin', 1)");
  // The lock also holds against a second opening in the same process.
  await assert.rejects(openServerDatabase(directory), { code: "ELOCKED", file: join(directory, "server.lock") });
  await first.close();
  // A second close must do no harm, and must still leave the directory free for the next owner.
  await first.close();
  const second = await openServerDatabase(directory);
  assert.equal(second.outcome.status, "up-to-date");
  assert.equal(second.database.prepare("SELECT count(*) AS count FROM members").get()?.count, 1);
  await second.close();
});

// What else the first owner left in the directory shows that a database was there, so a missing
// file must not count as a fresh start. The second refusal has its own error instead of ELOCKED,
// which shows that the failed opening gave up its lock.
test("a directory whose database was lost is refused until it is restored, and stays free", async (t) => {
  const directory = temporaryDirectory(t);
  const path = join(directory, "quillmoor-server.sqlite");
  await (await openServerDatabase(directory)).close();
  rmSync(path);
  await assert.rejects(openServerDatabase(directory), {
    kind: "io",
    message: "Consolidated Server database is missing; preserve recovery files and restore the owner",
  });
  // SQLite takes a file of no bytes for an empty database, so this gets past the check for a
  // missing file and has to be stopped for its missing ledger.
  writeFileSync(path, "");
  await assert.rejects(openServerDatabase(directory), {
    kind: "history-mismatch",
    message: "Consolidated Server ledger is missing; refusing to reinitialize",
  });
});

/**
 * This history shares its first two migrations with the canonical one and parts from it at the
 * third, which is why the cases below cut it at 2 and at 3.
 */
const [genericLegacy] = SERVER_ALTERNATE_MIGRATIONS;

// Each case gives the migrations to write, a statement that then alters the database, and the
// result. A result with a kind is a refusal, one with a status an opening. The ninth migration has
// a different name in each history, so it tells which one was followed: after two shared
// migrations the canonical one is chosen, after three the other.
for (const [why, migrations, change, outcome] of [
  [
    "its whole history is canonical",
    SERVER_MIGRATIONS,
    "",
    { status: "up-to-date", ninth: "0008_personal_assistants" },
  ],
  ["it lacks migrations", SERVER_MIGRATIONS.slice(0, 9), "", { status: "migrated", ninth: "0008_personal_assistants" }],
  [
    "it went through the other published history",
    genericLegacy!.migrations,
    "",
    { status: "up-to-date", ninth: "0008_thread_access_and_notes" },
  ],
  [
    "it is on its way through the other published history",
    genericLegacy!.migrations.slice(0, 3),
    "",
    { status: "migrated", ninth: "0008_thread_access_and_notes" },
  ],
  [
    "both published histories begin like this",
    genericLegacy!.migrations.slice(0, 2),
    "",
    { status: "migrated", ninth: "0008_personal_assistants" },
  ],
  [
    "a newer program wrote it",
    SERVER_MIGRATIONS,
    "INSERT INTO schema_migrations SELECT count(*) + 1, 'later', '', 0 FROM schema_migrations",
    { kind: "newer-schema", message: "Unsupported newer Server history" },
  ],
  [
    "a migration had another text",
    SERVER_MIGRATIONS,
    "UPDATE schema_migrations SET checksum = 'x' WHERE version = 3",
    { kind: "history-mismatch", message: "Server ledger does not match a declared published lineage" },
  ],
  [
    "it has tables but no ledger",
    SERVER_MIGRATIONS,
    "DROP TABLE schema_migrations",
    { kind: "unsupported-legacy", message: "This owner requires a database migration ledger" },
  ],
] as const) {
  test(`a database is ${"kind" in outcome ? "refused" : "opened on its own history"} when ${why}`, async (t) => {
    const directory = temporaryDirectory(t);
    writeServerDatabase(directory, migrations, change);
    if ("kind" in outcome) {
      await assert.rejects(openServerDatabase(directory), outcome);
      return;
    }
    const owner = await openServerDatabase(directory);
    const ninth = owner.database.prepare("SELECT name FROM schema_migrations WHERE version = 9").get()?.name;
    assert.deepEqual({ status: owner.outcome.status, ninth }, outcome);
    // A backup must exist exactly when migrations were applied to the existing database.
    assert.equal(existsSync(owner.outcome.backupPath ?? ""), outcome.status === "migrated");
    await owner.close();
  });
}

test("a database that was left half written at its first open is made anew", async (t) => {
  const [begun, directory] = [temporaryDirectory(t), temporaryDirectory(t)];
  const connection = new DatabaseSync(join(begun, "quillmoor-server.sqlite"));
  // More than the cache holds, so that a part of it is in the file before the commit.
  connection.exec("PRAGMA cache_size=2; BEGIN; CREATE TABLE begun AS SELECT zeroblob(100000)");
  // The copy is taken while the transaction is open, so it holds the partly written file together
  // with its rollback journal. Closing first would roll the transaction back and leave nothing
  // half written to copy.
  cpSync(begun, directory, { recursive: true });
  connection.close();
  const owner = await openServerDatabase(directory);
  assert.equal(owner.outcome.status, "fresh");
  await owner.close();
});

test("a file that is no database is refused and left as it is", async (t) => {
  const directory = temporaryDirectory(t);
  // The journal is filled too, so there is no usable one to recover from. Each file gets 1,500
  // bytes, more than SQLite's 100-byte header, so it can't pass for an empty database.
  for (const name of ["quillmoor-server.sqlite", "quillmoor-server.sqlite-journal"]) {
    writeFileSync(join(directory, name), "not a database ".repeat(100));
  }
  await assert.rejects(openServerDatabase(directory), {
    kind: "history-mismatch",
    message: "Server ledger could not be verified",
  });
});

/**
 * Writes the database without taking the directory's lock. The change runs after the migrations,
 * because it may edit or drop the ledger they fill, and the connection is closed before an owner
 * opens the file.
 */
function writeServerDatabase(directory: string, migrations: readonly SqlMigration[], change: string): void {
  mkdirSync(directory, { recursive: true });
  const connection = openConnection(join(directory, "quillmoor-server.sqlite"));
  applyMigrations(connection, prepareMigrations(migrations));
  connection.exec(change);
  connection.close();
}
