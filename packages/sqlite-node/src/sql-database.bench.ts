import { scopedSqlDatabase } from "@quillmoor/sql/scoped";
import { openConnection } from "./connection.ts";
import { nodeSqlDatabase } from "./sql-database.ts";

const ROWS = 1_000;
const READS = 20_000;
const ROUNDS = 25;

const connection = openConnection(":memory:");
connection.exec("CREATE TABLE notes (id INTEGER PRIMARY KEY, title TEXT NOT NULL, body TEXT NOT NULL) STRICT");
const insert = connection.prepare("INSERT INTO notes VALUES (?, ?, ?)");
for (let id = 0; id < ROWS; id += 1) insert.run(id, `Note ${id}`, "A few words. ".repeat(10));

const sql = "SELECT id, title, body FROM notes WHERE id = ?";
const raw = connection.prepare(sql);
const lent = scopedSqlDatabase(nodeSqlDatabase(connection)).database.prepare(sql);

function time(read: (id: number) => unknown): number {
  const start = performance.now();
  for (let count = 0; count < READS; count += 1) read(count % ROWS);
  return performance.now() - start;
}

const times = { raw: Number.POSITIVE_INFINITY, lent: Number.POSITIVE_INFINITY };
for (let round = 0; round < ROUNDS; round += 1) {
  times.raw = Math.min(
    times.raw,
    time((id) => raw.get(id)),
  );
  times.lent = Math.min(
    times.lent,
    time((id) => lent.get(id)),
  );
}
console.log(`keyed read through adapter and lease: ${(times.lent / times.raw).toFixed(2)}x the raw statement`);
connection.close();
