import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { after, test } from "node:test";
import { SqliteDebugReader } from "./sqlite-debug-reader.ts";

const directory = mkdtempSync(join(tmpdir(), "quillmoor-debug-"));
// The daemon, which holds its database open and goes on writing it.
const daemon = new DatabaseSync(join(directory, "quillmoor-threads.sqlite"));
after(() => {
  daemon.close();
  rmSync(directory, { recursive: true });
});
daemon.exec(`
  PRAGMA journal_mode=WAL;
  CREATE TABLE "odd ""name""" (id INTEGER PRIMARY KEY AUTOINCREMENT, "a ""column""" TEXT NOT NULL, anything);
  CREATE TABLE empty (a INTEGER, b TEXT, PRIMARY KEY (b, a)) STRICT;
  INSERT INTO "odd ""name""" VALUES (1, 'short', 9007199254740993), (2, '${"a".repeat(2001)}', zeroblob(16)), (3, '', 1.5)`);
mkdirSync(join(directory, "quillmoor-executions.sqlite"));
const reader = new SqliteDebugReader(directory);

test("the daemon's databases are listed whether they are there or not", () => {
  const list = reader.list();
  assert.deepEqual(
    list.map(({ id, exists }) => [id, exists]),
    [
      ["session-routing", false],
      ["history-index", false],
      ["thread-catalog", true],
      ["execution-authority", false],
    ],
  );
  assert.deepEqual([list[3]!.sizeBytes, list[3]!.modifiedAtMs], [0, null]);
  assert.ok(list[2]!.sizeBytes > 0 && list[2]!.modifiedAtMs! > 0);
});

test("a database's own tables are described while it is written", () => {
  daemon.exec("BEGIN IMMEDIATE");
  const tables = reader.tables("thread-catalog");
  daemon.exec("COMMIT");
  const column = (name: string, type: string, nullable: boolean, primaryKey: boolean) => ({
    name,
    type,
    nullable,
    primaryKey,
  });
  assert.deepEqual(tables, [
    { name: "empty", columns: [column("a", "INTEGER", false, true), column("b", "TEXT", false, true)], rowCount: 0 },
    {
      name: 'odd "name"',
      columns: [
        column("id", "INTEGER", true, true),
        column('a "column"', "TEXT", false, false),
        column("anything", "ANY", true, false),
      ],
      rowCount: 3,
    },
  ]);
});

test("rows come page by page, each cell in a form that can be shown", () => {
  const page = reader.rows("thread-catalog", 'odd "name"', 0, 2);
  assert.deepEqual(page.columns, ["id", 'a "column"', "anything"]);
  assert.deepEqual(page.rows.map(Object.values), [
    [1, "short", "9007199254740993"],
    [2, `${"a".repeat(2000)}…`, "[Blob · 16 bytes]"],
  ]);
  assert.equal(page.total, 3);
  assert.deepEqual(reader.rows("thread-catalog", 'odd "name"', 9, 2).rows, []);
  for (const [offset, limit] of [
    [-1, 0],
    [1.5, 101],
    ["1", 2.5],
  ]) {
    const { offset: usedOffset, limit: usedLimit } = reader.rows("thread-catalog", "empty", offset, limit);
    assert.deepEqual([usedOffset, usedLimit], [0, 50]);
  }
});

for (const [id, table, message] of [
  [7, "empty", "Invalid database id"],
  ["threads", "empty", "Unknown Quillmoor database"],
  ["thread-catalog", "a".repeat(129), "Invalid table name"],
  ["thread-catalog", "sqlite_sequence", "Unknown Quillmoor database table"],
  ["thread-catalog", "missing", "Unknown Quillmoor database table"],
  ["session-routing", "empty", /unable to open/],
] as const) {
  test(`the table "${table.slice(0, 20)}" of ${id} can't be read`, () => {
    assert.throws(() => reader.rows(id, table, 0, 1), { message });
  });
}
