/*
 * Takes a database that was built by an alternate history and checks what adoptServerLineage makes
 * of its ledgers. Each test builds a database file, closes it, adopts it by path and reads the
 * tables back through a new connection. The first test follows the recorded times into the
 * canonical ledger, the family ledger and the receipt. The others expect a refusal that leaves the
 * rows of the old ledger as they were.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import type { SqlMigration } from "@quillmoor/sql/contract";
import { openConnection } from "@quillmoor/sqlite-node/connection";
import { openManagedDatabase } from "@quillmoor/sqlite-node/open";
import type { ServerLineage } from "../types.ts";
import { createServerMigrationComposition } from "./composition.ts";
import { adoptServerLineage } from "./lineage-adoption.ts";

/**
 * The lineage and the composition share these texts because a step that adopts a single migration
 * must have exactly the same SQL.
 */
const ACTORS = "CREATE TABLE actors (id TEXT PRIMARY KEY) STRICT;";
const ROOMS = "CREATE TABLE rooms (id TEXT PRIMARY KEY) STRICT;";
const DOORS = "CREATE TABLE doors (id TEXT PRIMARY KEY) STRICT;";
const NOTES = "CREATE TABLE notes_pages (id TEXT PRIMARY KEY) STRICT;";

/**
 * The old history created the notes table first and two core tables in one step. Its three steps
 * therefore stand for notes 1, core 1, and core 2 with core 3, which covers both chains from their
 * start without a gap.
 */
const older: Required<ServerLineage> = {
  id: "older",
  migrations: chain(NOTES, ACTORS, `${ROOMS}${DOORS}`),
  adopts: [
    [{ family: "notes", version: 1 }],
    [{ family: "core", version: 1 }],
    [
      { family: "core", version: 2 },
      { family: "core", version: 3 },
    ],
  ],
};
/**
 * The fourth canonical migration is in no adoption map, so an adopted database stands at version 3
 * of 4.
 */
const composition = createServerMigrationComposition({
  productVersion: "1",
  canonical: chain(ACTORS, ROOMS, DOORS, "CREATE INDEX later ON rooms (id);"),
  alternates: [older],
  extensions: [{ id: "notes", objectPrefix: "notes_", migrations: chain(NOTES) }],
});

test("an adopted database records the canonical history with the times of the old one, which a receipt keeps", (t) => {
  const path = databaseWith(t, older.migrations);
  // Read before the adoption, since the canonical history then takes the place of these rows.
  const before = read(path, "SELECT version, name, checksum, applied_at FROM schema_migrations");
  assert.ok(existsSync(adoptServerLineage(path, composition, older)));
  // In the order of the old history the times are 1000, 2000 and 3000. The canonical rows must get
  // 2000, 3000 and 3000, because versions 2 and 3 both come from the one merged step.
  const [notesAt, actorsAt, roomsAt] = before.map((row) => row.applied_at);
  assert.deepEqual(read(path, "SELECT version, name, applied_at FROM schema_migrations"), [
    { version: 1, name: "step 1", applied_at: actorsAt },
    { version: 2, name: "step 2", applied_at: roomsAt },
    { version: 3, name: "step 3", applied_at: roomsAt },
  ]);
  assert.deepEqual(read(path, "SELECT family, version, applied_at FROM schema_extension_migrations"), [
    { family: "notes", version: 1, applied_at: notesAt },
  ]);
  const [receipt] = read(path, "SELECT lineage, ledger FROM schema_migration_adoptions");
  // The receipt is compared as text, so the order of the columns in the first query matters as
  // well as their values.
  assert.deepEqual(receipt, { lineage: "older", ledger: JSON.stringify(before) });
});

// The first case stops after two of the three lineage migrations. The others have the complete
// history and are then changed by hand: a missing table, a family ledger that already has a row,
// and a receipt table with other columns.
for (const [message, migrations, change] of [
  ["Server ledger does not equal the complete lineage older", older.migrations.slice(0, 2), ""],
  ["Database schema does not match its owner migrations", older.migrations, "DROP TABLE rooms"],
  [
    "Server lineage older already has extension family rows",
    older.migrations,
    `CREATE TABLE schema_extension_migrations (family TEXT NOT NULL, version INTEGER NOT NULL, name TEXT NOT NULL,
       checksum TEXT NOT NULL, applied_at INTEGER NOT NULL, PRIMARY KEY (family, version)) STRICT;
     INSERT INTO schema_extension_migrations VALUES ('notes', 1, '', '', 0)`,
  ],
  [
    "Server ledger table schema_migration_adoptions has an unexpected definition",
    older.migrations,
    "CREATE TABLE schema_migration_adoptions (lineage TEXT)",
  ],
] as const) {
  test(`an adoption is refused without a change: ${message}`, (t) => {
    const path = databaseWith(t, migrations);
    const connection = openConnection(path);
    connection.exec(change);
    connection.close();
    // Taken after the change by hand, so a difference later could only come from the adoption.
    const before = read(path, "SELECT * FROM schema_migrations");
    assert.throws(() => adoptServerLineage(path, composition, older), { kind: "history-mismatch", message });
    assert.deepEqual(read(path, "SELECT * FROM schema_migrations"), before);
  });
}

function databaseWith(context: TestContext, migrations: readonly SqlMigration[]): string {
  const directory = temporaryDirectory(context);
  const path = join(directory, "server.sqlite");
  // Opening through the managed path also writes schema_migrations, which the adoption needs to
  // recognise the lineage.
  const { database } = openManagedDatabase({ path, migrations });
  // Times that tell the migrations apart, however fast they ran.
  database.exec("UPDATE schema_migrations SET applied_at = version * 1000");
  database.close();
  return path;
}

function read(path: string, sql: string): Record<string, unknown>[] {
  const connection = openConnection(path, true);
  try {
    // The rows of node:sqlite have no prototype, and the strict deepEqual compares prototypes, so
    // each row is copied into a plain object.
    return connection
      .prepare(sql)
      .all()
      .map((row) => ({ ...row }));
  } finally {
    connection.close();
  }
}

/**
 * The names depend only on the position, so the old "step 2" is expected as "step 1" after the
 * adoption.
 */
function chain(...texts: string[]): SqlMigration[] {
  return texts.map((sql, index) => ({ version: index + 1, name: `step ${index + 1}`, sql }));
}
