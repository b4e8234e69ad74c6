/*
 * Pins down how `transaction` nests, fails and cleans up, and that a connection keeps a single
 * adapter. Each test gets its own in-memory table, whose primary key makes a repeated number fail,
 * which is how an inner failure is provoked.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openConnection } from "./connection.ts";
import { nodeSqlDatabase } from "./sql-database.ts";

function openNumbers() {
  const connection = openConnection(":memory:");
  const database = nodeSqlDatabase(connection);
  database.exec("CREATE TABLE numbers (n INTEGER PRIMARY KEY) STRICT");
  const insert = database.prepare("INSERT INTO numbers VALUES (?)");
  return {
    connection,
    database,
    add: (n: number) => insert.run(n),
    numbers: () =>
      database
        .prepare<{ n: number }>("SELECT n FROM numbers ORDER BY n")
        .all()
        .map((row) => row.n),
  };
}

test("a caught inner failure undoes the inner work alone", () => {
  const { database, add, numbers } = openNumbers();
  database.transaction(() => {
    add(1);
    assert.throws(() =>
      database.transaction(() => {
        add(2);
        // 1 is already there from the outer work, so the primary key refuses it. Rolling back to
        // the savepoint drops 2 but keeps the outer 1, and the final list is 1 and 3.
        add(1);
      }),
    );
    assert.equal(database.inTransaction, true);
    database.transaction(() => add(3));
  });
  assert.deepEqual(numbers(), [1, 3]);
  assert.equal(database.inTransaction, false);
});

test("asynchronous work fails its transaction, and its own late failure harms nobody", async () => {
  const { database, add, numbers } = openNumbers();
  assert.throws(
    () =>
      database.transaction(async () => {
        // Runs before the first `await`, thus inside the open transaction, so there is a row to
        // roll back when the returned promise is refused.
        add(1);
        await null;
        throw new Error("too late");
      }),
    { name: "SqlAsyncTransactionError", message: "SQL transactions must be synchronous" },
  );
  // Lets the rejection after `await null` happen while the test still runs; left unhandled, it
  // would surface here.
  await new Promise((resolve) => setImmediate(resolve));
  assert.deepEqual(numbers(), []);
});

test("an action that ended the transaction itself gets its own error back", () => {
  const { database } = openNumbers();
  const failure = new Error("given up");
  assert.throws(
    () =>
      database.transaction(() => {
        // Leaves no transaction open, so the `catch` in `transaction` must skip its own ROLLBACK:
        // SQLite would refuse that one, and its error would replace `failure`.
        database.exec("ROLLBACK");
        throw failure;
      }),
    failure,
  );
});

test("a connection has one adapter", () => {
  const { connection, database } = openNumbers();
  assert.equal(nodeSqlDatabase(connection), database);
});
