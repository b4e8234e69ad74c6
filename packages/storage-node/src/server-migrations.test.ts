/*
 * Checks the migration history: its texts stay as published, both routes lead to one schema, and
 * rows are converted or refused as intended. Tests of a conversion run the first part of the chain
 * on an empty in-memory database, insert rows as that schema takes them, run the rest and look at
 * the result. Tests of the finished schema take their database from openTestServerDatabase
 * instead.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { sha256Hex } from "@quillmoor/encoding/digests";
import type { SqlDatabase, SqlMigration, SqlValue } from "@quillmoor/sql/contract";
import { openConnection } from "@quillmoor/sqlite-node/connection";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { SERVER_ALTERNATE_MIGRATIONS, SERVER_MIGRATIONS } from "./server-migrations.ts";
import { openTestServerDatabase } from "./testing/server-database.ts";

/** In the ledgers of existing databases. Add one for each new migration and never change another. */
const PUBLISHED_CHECKSUMS = [
  "e698cd6c98e7dec6860df0d788fdaded8ffc5f3ac1f912402e0f21bbb61d5344",
  "7e4c91e3b1fb1046129b549e9a4890378112e394f8744d991afd3de96c713c88",
  "5e78e697ee09d5c9b15e4669d01dd5bef250a980d2aeb9b2fa9449a0ecf70f78",
  "f2069902673dbecbda67c07964ac239f1839457a3b0045ccc21b27fc55c35778",
  "133f88f61b701d31aae039636548c7b3ff6d8340b287ae9b02cdf08b54382a29",
  "caa02d18e5f4ae9dbdf42ccc5ba223b33514ff2eb0aef31bdf55a9c293817793",
  "5832e436f3d9b132c0db20bad6f1a2826ff3cb01ca32214ca8627b99a4af698b",
  "43dde26cbf7ba654f349e8b133b8bc9fcad8a400f693ab4041e5bf12e0659093",
  "1f82e1b2482aa45cfefedda1f0854ea402d71d6665d8a88dde5523197ab0039c",
  "bf09e4f728bf02e030ece86cbb57be3064ece7a576960d049d9f6eb746f482f7",
  "703d9bc14aa9af4dc8e3395e25f70a0b87fd8a6428119dc8e77a53ae83b2f732",
  "a4075c013ff904bedc0cdab025ac197da02d833e8e3b4496f1a4e8908aef1fb4",
  "e1e1d94d7a30dbcc2b3a52b651923a5494d0dca7ddcdb460ee2c3ad70dfcca8a",
  "fc9bc79fd5f51e1d774d9f8952bc0ac34331d576e2a87999d3615731a09af15e",
  "faee8f94206eaf8efa6354d14f8c37229650cc08cafc39592b7275648b575bc2",
  "99d19276a1d50518799ea42131749860d5f79188f035bbd7f4fdb2f55e2ee1f8",
  "1a5d570a124e342c0addbbd700d7e8f0ae694e5207ca0ccc9f11fea2b97b79fc",
  "03a0679099a8320c89cd6714ebd096ee20d38d9753752c1410c59913f4dd0ef9",
  "5ca26b523250d19b32e0e3d18f881d83362c8bd5866f67c1c85d2341a7c804ca",
  "fefab2f895b0e12b9d87492d260a3cee3104ddf77fe51e678b30b11f5b727f75",
  "9b6ca934fd0716a7a3f08d693071c6ec903160731592588ee6d24b7f8ffe6280",
  "a53842881997e9d0d64b1bf1f77f0a80f13642936865b38c568214579514cbf6",
  "64694c92f0a5bd09ba159a97c7abe84720e54625665bd135290978da6cf0ca9f",
  "b9e4d7699572fadf4e1bcf46fd00929aeb4a989a93594f1236ad7f401a90c833",
  "d511e03009fb123bfb4041972e220d5a72706495ec0715d29c2ef763564b74d6",
  "4e5eb4d1257cfa7e4ccbfac5bb2f8e221123a677f09bf33e0f5073f5f01592d7",
  "46ea2622ccfe30a8d883997ab77699db24432994ffdf4a8149f6e2d25d1fa67a",
  "28f3447d7a1efc09a513e778538a124cfd4b66a5084bcad445e964119106763a",
];

// Both lists are compared whole, so a migration appended without its checksum fails here just like
// an edited or moved one. The hash covers the text alone, not the name or version.
test("published migrations keep their text to the byte", () => {
  assert.deepEqual(
    SERVER_MIGRATIONS.map(({ sql }) => sha256Hex(sql)),
    PUBLISHED_CHECKSUMS,
  );
});

test("the chain makes nothing but strict tables", () => {
  const database = emptyDatabase();
  migrate(database, SERVER_MIGRATIONS);
  // SQLite's own tables aren't strict, hence the exception for sqlite_*. Views and virtual tables
  // are listed with strict = 0 too, so adding one also fails here.
  assert.deepEqual(
    rows(
      database,
      `SELECT name FROM pragma_table_list WHERE schema = 'main' AND name NOT GLOB 'sqlite_*' AND strict = 0`,
    ),
    [],
  );
});

test("the alternate history ends in the same schema", () => {
  const schema = (migrations: readonly SqlMigration[]) => {
    const database = emptyDatabase();
    migrate(database, migrations);
    // The two histories create their objects in different orders, so the rows are sorted first. As
    // sql holds the text of a definition, even another order of columns would count as a
    // difference.
    return rows(database, "SELECT type, name, sql FROM sqlite_master ORDER BY type, name");
  };
  for (const { migrations } of SERVER_ALTERNATE_MIGRATIONS) {
    assert.deepEqual(schema(migrations), schema(SERVER_MIGRATIONS));
  }
});

test("direct messages from before channels get one channel for both directions and a change each, in order", () => {
  const database = emptyDatabase();
  // Stops at version 5, because version 6 brings the native channels and has to find these
  // messages already there.
  migrate(database, SERVER_MIGRATIONS.slice(0, 5));
  const insert = database.prepare(
    `INSERT INTO actor_messages (id, seq, channel_id, author_id, target_id, content, created_at, target_kind)
     VALUES (?, ?, ?, ?, ?, '', 0, ?)`,
  );
  // Inserted against the order of seq: revision 1 must go to the message with seq 1, though the
  // other was there before it. They run in opposite directions under one channel_id, which must
  // not make two channels.
  insert.run("second", 2, "dm:1", "a", "b", "actor");
  insert.run("first", 1, "dm:1", "b", "a", "actor");
  insert.run("elsewhere", 3, "conversation", "a", "conversation", "conversation");
  migrate(database, SERVER_MIGRATIONS.slice(5));
  assert.deepEqual(rows(database, "SELECT id, owner_id, peer_id FROM actor_channels"), [
    { id: "dm:1", owner_id: "a", peer_id: "b" },
  ]);
  assert.deepEqual(rows(database, "SELECT revision, message_id FROM actor_channel_changes ORDER BY revision"), [
    { revision: 1, message_id: "first" },
    { revision: 2, message_id: "second" },
  ]);
  const [identity] = rows(database, "SELECT epoch FROM actor_channel_identity");
  assert.match(String(identity?.epoch), /^[0-9a-f]{32}$/);
});

test("only mentions read in the membership that still holds count as acknowledged", () => {
  const database = emptyDatabase();
  migrate(database, SERVER_MIGRATIONS.slice(0, 15));
  // Two messages times three actors make six mentions. Everybody read up to seq 1, which rules out
  // the three in the message with seq 2. Of the others, stayed has epoch e1 as member and as
  // reader, rejoined is a member under e2 but read under e1, and left is no member at all. One
  // mention remains.
  database.exec(`
    INSERT INTO actor_messages (id, seq, channel_id, author_id, target_id, content, created_at, target_kind)
    VALUES ('read', 1, 'g', 'x', 'g', '', 0, 'channel'), ('unread', 2, 'g', 'x', 'g', '', 0, 'channel');
    INSERT INTO actor_channel_mentions (message_id, start, "end", actor_id, display_name, actor_kind)
    SELECT message.id, actor.position, actor.position + 1, actor.id, '', 'human' FROM actor_messages AS message,
      (SELECT 'stayed' AS id, 0 AS position UNION ALL SELECT 'rejoined', 1 UNION ALL SELECT 'left', 2) AS actor;
    INSERT INTO actor_channel_members (channel_id, actor_id, epoch) VALUES ('g', 'stayed', 'e1'), ('g', 'rejoined', 'e2');
    INSERT INTO actor_channel_reads (channel_id, actor_id, epoch, joined_seq, read_seq)
    VALUES ('g', 'stayed', 'e1', 0, 1), ('g', 'rejoined', 'e1', 0, 1), ('g', 'left', 'e1', 0, 1)`);
  migrate(database, SERVER_MIGRATIONS.slice(15));
  assert.deepEqual(rows(database, "SELECT message_id, actor_id FROM actor_channel_mention_reads"), [
    { message_id: "read", actor_id: "stayed" },
  ]);
});

test("an owner's one assistant becomes the default, beside which only others can be added", () => {
  const database = emptyDatabase();
  migrate(database, SERVER_MIGRATIONS.slice(0, 17));
  // The extra columns and values start with a comma because they are appended to complete lists.
  // So one helper writes rows with and without is_default.
  const insert = (bot: string, columns = "", values = "") =>
    database.exec(`
      INSERT INTO personal_assistants
        (bot_id, actor_id, owner_human_id, owner_generation, assignment_id, epoch, state, created_at${columns})
      VALUES ('${bot}', '${bot}', 'owner', 1, '', '', 'claimed', 0${values})`);
  insert("first");
  migrate(database, SERVER_MIGRATIONS.slice(17));
  insert("second", ", is_default", ", 0");
  insert("third", ", is_default", ", 0");
  // Leaves is_default out, so the column's own default decides, and the row collides with the
  // owner's first assistant.
  assert.throws(() => insert("fourth"), /UNIQUE constraint failed: personal_assistants.owner_human_id/);
  assert.deepEqual(
    rows(database, "SELECT is_default, duties, environment_json FROM personal_assistants WHERE bot_id = 'first'"),
    [{ is_default: 1, duties: "", environment_json: '{"kind":"local"}' }],
  );
});

test("a channel message is announced once, and again with a new revision when a request takes it up", () => {
  const { database } = openTestServerDatabase();
  const changes = () => rows(database, "SELECT revision, message_id FROM actor_channel_changes ORDER BY revision");
  database.exec(`
    INSERT INTO actor_messages (id, seq, channel_id, author_id, target_id, content, created_at, target_kind) VALUES
      ('direct', 1, 'dm', 'a', 'b', '', 0, 'actor'),
      ('group', 2, 'g', 'a', 'g', '', 0, 'channel'),
      ('conversation', 3, 'c', 'a', 'c', '', 0, 'conversation')`);
  assert.deepEqual(changes(), [
    { revision: 1, message_id: "direct" },
    { revision: 2, message_id: "group" },
  ]);
  // Removes the highest revision, 2, to show that it isn't given out again: the next change must
  // get 3, or a reader who had already seen 2 could miss it.
  database.exec("DELETE FROM actor_channel_changes WHERE message_id = 'group'");
  // Taking up a conversation message announces nothing, so this row must leave no trace in the
  // changes.
  database.exec("INSERT INTO actor_execution_inputs VALUES ('request', 'conversation', 0)");
  // The conflict clause reaches into the trigger, which must announce all the same.
  database.exec("INSERT OR IGNORE INTO actor_execution_inputs VALUES ('request', 'direct', 1)");
  assert.deepEqual(changes(), [{ revision: 3, message_id: "direct" }]);
});

// Each entry gives a table, a row it accepts and the faults that are laid over that row one at a
// time. With { end: 0 }, for example, a mention runs from 0 to 0 and is empty. The faults of the
// creation receipts show which columns go with a state: a claimed one may not name a thread, a
// created one must, and a status of 400 alone isn't enough for a rejected one.
for (const [table, valid, refused] of [
  ["actor_authority", { singleton: 1, id: "a" }, [{ singleton: 2 }]],
  [
    "actors",
    { id: "a", kind: "human", display_name: "", enabled: 1, generation: 1, created_at: 0 },
    [{ kind: "robot" }, { enabled: 2 }],
  ],
  [
    "thread_access",
    { server_id: "s", thread_id: "t", access_mode: "shared", revision: 1, updated_at: 0 },
    [{ access_mode: "private" }, { revision: 0 }],
  ],
  [
    "actor_channel_mentions",
    { message_id: "m", actor_id: "a", start: 0, end: 1, display_name: "", actor_kind: "human" },
    [{ start: -1 }, { end: 0 }],
  ],
  [
    "conversation_creation_receipts",
    { actor_id: "a", operation_key: "k", server_id: "s", fingerprint: "", state: "claimed" },
    [
      { thread_id: "t" },
      { state: "created" },
      { state: "rejected" },
      { state: "rejected", rejection_status: 400 },
      { state: "submitted", thread_id: "t", rejection_code: "denied" },
    ],
  ],
  [
    "conversation_resources",
    { host_id: "h", thread_id: "t", state: "active", generation: 1, pending: "[]" },
    [
      { host_id: "" },
      { thread_id: "t".repeat(1025) },
      { state: "lost" },
      { generation: 0 },
      { pending: "{}" },
      { pending: "[" },
    ],
  ],
  [
    "actor_ssh_keys",
    {
      id: "k",
      actor_id: "a",
      actor_generation: 1,
      name: "n",
      algorithm: "ssh-rsa",
      public_key: "p",
      fingerprint: "SHA256:",
      created_at: 0,
      created_by: "a",
    },
    [{ fingerprint: "MD5:" }, { revoked_at: 1 }, { revoked_by: "a" }, { name: "" }],
  ],
] as const) {
  test(`${table} refuses rows that contradict themselves`, () => {
    const { database } = openTestServerDatabase();
    for (const fault of refused) {
      // The pattern matters: a missing value or a wrong type is refused with another message and
      // would prove nothing about the CHECK.
      assert.throws(
        () => insert(database, table, { ...valid, ...fault }),
        /CHECK constraint failed/,
        JSON.stringify(fault),
      );
    }
    // Shows that the rest of the row was in order, so the refusals above come from the faults.
    insert(database, table, valid);
  });
}

function insert(database: SqlDatabase, table: string, row: Readonly<Record<string, SqlValue>>): void {
  const columns = Object.keys(row).map((name) => `"${name}"`);
  // An array in a template joins itself with commas: singleton and id give ("singleton","id") and
  // (?,?). Keys and values of an object come in the same order, which keeps each value with its
  // column.
  database.prepare(`INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => "?")})`).run(...Object.values(row));
}

function emptyDatabase(): SqlDatabase {
  return nodeSqlDatabase(openConnection(":memory:"));
}

/**
 * Runs the bare texts in list order and neither looks at versions nor writes a ledger itself. A
 * second call goes on where the first stopped, so the two slices of a test must meet at the same
 * index.
 */
function migrate(database: SqlDatabase, migrations: readonly SqlMigration[]): void {
  for (const { sql } of migrations) database.exec(sql);
}

/**
 * Strict deepEqual compares prototypes too, so each row is copied into a plain object that can
 * equal a literal.
 */
function rows(database: SqlDatabase, sql: string): Record<string, SqlValue>[] {
  return database
    .prepare(sql)
    .all()
    .map((row) => ({ ...row }));
}
