/*
 * Measures what the adapter and the lease add to a keyed read, by timing the same SELECT through
 * both and on a bare statement.
 */
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { scopedSqlDatabase } from "@quillmoor/sql/scoped";
import { openConnection } from "./connection.ts";
import { nodeSqlDatabase } from "./sql-database.ts";

const ROWS = 1_000;
const READS = 20_000;

const connection = openConnection(":memory:");
connection.exec("CREATE TABLE notes (id INTEGER PRIMARY KEY, title TEXT NOT NULL, body TEXT NOT NULL) STRICT");
const insert = connection.prepare("INSERT INTO notes VALUES (?, ?, ?)");
for (let id = 0; id < ROWS; id += 1) insert.run(id, `Note ${id}`, "A few words. ".repeat(10));

const sql = "SELECT id, title, body FROM notes WHERE id = ?";
const raw = connection.prepare(sql);
/**
 * Shares the connection and the SQL text with `raw`, so that the two loops differ only in the
 * wrapping.
 */
const lent = scopedSqlDatabase(nodeSqlDatabase(connection)).database.prepare(sql);

await reportComparedTimes(
  `${READS} keyed reads through adapter and lease`,
  () => {
    // The remainder keeps ids within 0 to 999, so each read finds a row; 20,000 reads cover the
    // table 20 times.
    for (let count = 0; count < READS; count += 1) lent.get(count % ROWS);
  },
  () => {
    for (let count = 0; count < READS; count += 1) raw.get(count % ROWS);
  },
  "the raw statement",
  1.1,
);
// Must follow the awaited comparison, because both statements need the connection open.
connection.close();
