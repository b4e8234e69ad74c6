/*
 * Runs family migrations on in-memory databases to show which SQL a family may execute, how its
 * ledger grows, and which databases are refused. Most tests start from openCore, which executes
 * the core's SQL directly, so the family ledger appears only once applyExtensionFamilies has run.
 * The declared histories pass through createServerMigrationComposition wherever a composition is
 * needed, and so must satisfy its checks too.
 */
import assert from "node:assert/strict";
import type { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import type { SqlMigration } from "@quillmoor/sql/contract";
import { openConnection } from "@quillmoor/sqlite-node/connection";
import type { ServerExtensionFamily } from "../types.ts";
import { createServerMigrationComposition } from "./composition.ts";
import { applyExtensionFamilies, verifyExtensionFamilies } from "./extension-families.ts";
import { execAsFamily } from "./family-authorizer.ts";

// Like the real core it counts with AUTOINCREMENT: no family may make SQLite create the table behind that.
const canonical = chain(
  "CREATE TABLE actors (number INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT) STRICT;",
  "INSERT INTO actors (id) VALUES ('a'), ('b');",
);
const notes = family("notes", "CREATE TABLE notes_pages (id INTEGER PRIMARY KEY AUTOINCREMENT, actor TEXT) STRICT;");
const tasks = family("tasks", "CREATE TABLE tasks_open (id TEXT PRIMARY KEY) STRICT;");

// The index cases come in a pair: notes_actors has the right name on a foreign table,
// pages_by_actor a foreign name on the family's own table. The view and the trigger carry the
// prefix and are refused all the same, because the authorizer allows neither kind of object.
for (const sql of [
  "CREATE TABLE pages (id TEXT) STRICT",
  "CREATE TEMP TABLE notes_temporary (id TEXT)",
  "CREATE INDEX notes_actors ON actors (id)",
  "CREATE INDEX pages_by_actor ON notes_pages (actor)",
  "CREATE VIEW notes_view AS SELECT id FROM actors",
  "CREATE TRIGGER notes_trigger AFTER INSERT ON notes_pages BEGIN SELECT 1; END",
  "INSERT INTO actors (id) VALUES ('c')",
  "UPDATE actors SET id = 'c'",
  "DELETE FROM actors",
  "ALTER TABLE actors ADD extra TEXT",
  "DROP TABLE actors",
  "PRAGMA foreign_keys = ON",
  "ATTACH ':memory:' AS notes_other",
  "COMMIT",
]) {
  test(`a family may not: ${sql}`, () => {
    // The family's first migration is already in place, so statements that mention notes_pages
    // fail for lack of permission and not for lack of the table.
    const connection = openCore(notes);
    assert.throws(() => execAsFamily(connection, notes, { version: 2, name: "more", sql }), {
      kind: "migration-failed",
      message: "Server extension family notes migration 2 touches an object it does not own",
    });
    // The guard is gone with the migration.
    connection.exec("DROP TABLE actors");
  });
}

test("a family does with its own tables what it wants, and reads the core's", () => {
  const connection = openCore(notes);
  // The drafts table is created in capitals and dropped in lower case, so ownership has to hold
  // whatever the case of the name.
  const sql = `
    INSERT INTO notes_pages (actor) SELECT id FROM actors;
    ALTER TABLE notes_pages ADD title TEXT DEFAULT '' NOT NULL;
    CREATE UNIQUE INDEX notes_by_actor ON notes_pages (actor);
    CREATE TABLE NOTES_DRAFTS (id TEXT PRIMARY KEY, page INTEGER REFERENCES notes_pages (id)) STRICT;
    UPDATE notes_pages SET title = upper(actor);
    DROP INDEX notes_by_actor;
    DROP TABLE notes_drafts`;
  execAsFamily(connection, notes, { version: 2, name: "more", sql });
  // The core's actors a and b were copied into the family's table, and their titles were then set
  // to the upper-case names.
  assert.equal(connection.prepare("SELECT group_concat(title) AS titles FROM notes_pages").get()?.titles, "A,B");
});

// The first name differs from the prefix "notes_" in case only. The second lies outside the prefix
// and is refused because it belongs to a ledger table, though the message is the same.
for (const [why, sql, name] of [
  ["uses a family's prefix", "CREATE TABLE Notes_core (id TEXT)", "Notes_core"],
  ["is named like a ledger", "CREATE TABLE schema_extension_migrations (id TEXT)", "schema_extension_migrations"],
] as const) {
  test(`a core table that ${why} is refused before any database is opened`, () => {
    assert.throws(() => verifyExtensionFamilies(compose([notes], chain(sql))), {
      message: `Server core object ${name} is inside an extension family prefix`,
    });
  });
}

test("a family that fails leaves the ones before it applied, and only it is tried again", () => {
  const connection = openCore();
  // The table is created before the second statement fails. The repaired chain creates tasks_open
  // again, which works only if the failed attempt was rolled back.
  const broken = compose([notes, family("tasks", "CREATE TABLE tasks_open (id TEXT) STRICT; SELECT missing;")]);
  let backups = 0;
  const apply = (composition: typeof broken) =>
    applyExtensionFamilies(connection, composition, canonical, () => {
      backups += 1;
    });
  assert.throws(() => apply(broken), /no such column/);
  assert.deepEqual(ledger(connection), ["notes 1"]);
  const repaired = compose([notes, tasks]);
  assert.equal(apply(repaired), true);
  assert.deepEqual(ledger(connection), ["notes 1", "tasks 1"]);
  assert.equal(apply(repaired), false);
  // The failed run and the repaired run each had something pending and made one backup. The third
  // run had nothing to do and made none.
  assert.equal(backups, 2);
});

// Each case meets a database that has recorded two migrations of notes. The first program does not
// declare notes, the second declares two migrations with other SQL, and the third knows only the
// first of the two.
for (const [kind, message, declared] of [
  ["history-mismatch", "Unknown Server extension family recorded: notes", [tasks]],
  [
    "history-mismatch",
    "Server extension family notes ledger does not match its published migrations",
    [family("notes", "CREATE TABLE notes_others (id TEXT) STRICT", "SELECT 1")],
  ],
  [
    "newer-schema",
    "Unsupported newer Server extension family history: notes",
    [family("notes", ...notes.migrations.map(({ sql }) => sql))],
  ],
] as const) {
  test(`a database of another program is refused: ${message}`, () => {
    const connection = openCore();
    // The extra migration deletes rows and leaves the schema alone, so the longer history shows in
    // the ledger only.
    const later = family("notes", ...notes.migrations.map(({ sql }) => sql), "DELETE FROM notes_pages");
    applyExtensionFamilies(connection, compose([later]), canonical, () => {});
    assert.throws(() => applyExtensionFamilies(connection, compose(declared), canonical, () => {}), { kind, message });
  });
}

test("a family's table that was changed by hand is noticed", () => {
  const connection = openCore();
  const composition = compose([notes]);
  applyExtensionFamilies(connection, composition, canonical, () => {});
  // This goes past the ledger, which still says that notes is complete. The second call has
  // nothing pending and must find the difference by comparing the schema.
  connection.exec("ALTER TABLE notes_pages ADD extra TEXT");
  assert.throws(() => applyExtensionFamilies(connection, composition, canonical, () => {}), {
    message: "Database schema does not match its owner migrations",
  });
});

/**
 * The families' SQL runs after the core's and without the authorizer, as plain preparation.
 */
function openCore(...families: ServerExtensionFamily[]): DatabaseSync {
  const connection = openConnection(":memory:");
  for (const { sql } of [...canonical, ...families.flatMap(({ migrations }) => migrations)]) connection.exec(sql);
  return connection;
}

function ledger(connection: DatabaseSync): unknown[] {
  return connection
    .prepare("SELECT family || ' ' || version AS entry FROM schema_extension_migrations ORDER BY family, version")
    .all()
    .map(({ entry }) => entry);
}

function compose(extensions: readonly ServerExtensionFamily[], core = canonical) {
  return createServerMigrationComposition({ productVersion: "1", canonical: core, alternates: [], extensions });
}

/**
 * The prefix follows from the id, so "notes" owns what starts with "notes_".
 */
function family(id: string, ...texts: string[]): ServerExtensionFamily {
  return { id, objectPrefix: `${id}_`, migrations: chain(...texts) };
}

/**
 * Numbers the texts from 1 without gaps, as the composition demands of every chain.
 */
function chain(...texts: string[]): SqlMigration[] {
  return texts.map((sql, index) => ({ version: index + 1, name: `step ${index + 1}`, sql }));
}
