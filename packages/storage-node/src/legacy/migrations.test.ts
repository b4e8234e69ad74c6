/*
 * Checks the older one-file-per-store histories: that their text stays fixed, how one
 * data-carrying step treats existing rows, what opening does with a file that has no ledger, and
 * how SQL is found by owner name. The database tests build a file in a temporary directory, close
 * it and open it again with the options of serverLegacyOptions, so what the second opening sees
 * comes from the file alone.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import type { SqlDatabase, SqlRow } from "@quillmoor/sql/contract";
import { openConnection } from "@quillmoor/sqlite-node/connection";
import { openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { publishedOwnerSql, SERVER_LEGACY_MIGRATIONS, serverLegacyOptions } from "./migrations.ts";

test("the stores' older histories keep their text to the byte", () => {
  // The hash covers store order, versions, names and SQL, so even a changed space in one statement
  // or two swapped stores gives another value.
  const published = "c76369f134af01f9043619d359a7943b3479e953c9b8ef6347eac2325cb7d7d0";
  assert.equal(sha256Hex(JSON.stringify(SERVER_LEGACY_MIGRATIONS)), published);
});

test("direct messages of both directions get one channel when the store gains channels", (t) => {
  const path = join(temporaryDirectory(t), "actor-collaboration.sqlite");
  const { migrations } = serverLegacyOptions("actor-collaboration");
  // Stops after version 5, so that the rows below are already stored when the second opening runs
  // versions 6 to 8.
  const before = openManagedDatabase({ path, migrations: migrations.slice(0, 5) }).database;
  // The message with seq 2 is inserted before the one with seq 1, yet the revisions expected below
  // follow seq. The two 'actor' rows run in opposite directions and must share one channel; the
  // 'conversation' row must produce neither a channel nor a change.
  before.exec(`
    INSERT INTO actor_messages (id, seq, channel_id, author_id, target_id, content, created_at, target_kind) VALUES
      ('second', 2, 'dm', 'a', 'b', '', 0, 'actor'),
      ('first', 1, 'dm', 'b', 'a', '', 0, 'actor'),
      ('elsewhere', 3, 'c', 'a', 'c', '', 0, 'conversation')`);
  before.close();
  const { database: connection, outcome } = openManagedDatabase({
    path,
    ...serverLegacyOptions("actor-collaboration"),
  });
  t.after(() => connection.close());
  assert.equal(outcome.status, "migrated");
  const database = nodeSqlDatabase(connection);
  assert.deepEqual(rows(database, "SELECT id, owner_id, peer_id FROM actor_channels"), [
    { id: "dm", owner_id: "a", peer_id: "b" },
  ]);
  assert.deepEqual(rows(database, "SELECT revision, message_id FROM actor_channel_changes ORDER BY revision"), [
    { revision: 1, message_id: "first" },
    { revision: 2, message_id: "second" },
  ]);
});

const [firstMemberships] = SERVER_LEGACY_MIGRATIONS.memberships;

// Each case gives the SQL that a bare file starts with and what opening it must lead to: a string
// is the expected status, an object the expected error.
for (const [why, store, sql, outcome] of [
  ["memberships of the first version are completed", "memberships", firstMemberships!.sql, "migrated"],
  [
    "whole memberships are taken over",
    "memberships",
    SERVER_LEGACY_MIGRATIONS.memberships.map((migration) => migration.sql).join(""),
    "adopted",
  ],
  [
    "memberships beside a table of somebody else are refused",
    "memberships",
    `${firstMemberships!.sql} CREATE TABLE others (id TEXT) STRICT`,
    { kind: "unsupported-legacy", message: "Unknown owner database schema" },
  ],
  [
    "any other store is refused",
    "thread-notes",
    SERVER_LEGACY_MIGRATIONS["thread-notes"][0]!.sql,
    { kind: "unsupported-legacy", message: "This owner requires a database migration ledger" },
  ],
] as const) {
  test(`in a file without a ledger ${why}`, (t) => {
    const path = join(temporaryDirectory(t), `${store}.sqlite`);
    const connection = openConnection(path);
    // Running the SQL directly records no versions, which is what makes this a file without a
    // ledger.
    connection.exec(sql);
    connection.close();
    const open = () => openManagedDatabase({ path, ...serverLegacyOptions(store) });
    if (typeof outcome !== "string") {
      assert.throws(open, outcome);
      return;
    }
    const opened = open();
    assert.equal(opened.outcome.status, outcome);
    // The query also proves that the table exists, whether it was just added or had been there
    // before.
    assert.deepEqual(rows(nodeSqlDatabase(opened.database), "SELECT * FROM actor_members"), []);
    opened.database.close();
  });
}

test("only a name with one canonical migration stands for its text", () => {
  for (const owner of ["inbox_actor", "core_missing", "threads_"]) {
    assert.throws(() => publishedOwnerSql(owner), {
      message: `Missing or ambiguous published owner SQL: ${owner}`,
    });
  }
});

/**
 * Strict deepEqual compares prototypes too, so each row is spread into an ordinary object like the
 * literals it is compared with.
 */
function rows(database: SqlDatabase, sql: string): SqlRow[] {
  return database
    .prepare(sql)
    .all()
    .map((row) => ({ ...row }));
}
