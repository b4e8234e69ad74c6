/*
 * Shows what `writeTransaction` throws when the write fails: the write's own error if the rollback
 * worked, the caller's replacement error if the transaction could not be closed. Inside a
 * transaction that is already open, it must leave rollback to whoever began it.
 */
import assert from "node:assert/strict";
import { constants } from "node:sqlite";
import { test } from "node:test";
import { writeTransaction } from "@quillmoor/sql/write-transaction";
import { openConnection } from "./connection.ts";
import { nodeSqlDatabase } from "./sql-database.ts";

const refused = new Error("refused");
const refuse = () => {
  throw refused;
};
const unrecoverable = (cause: unknown) => new Error("Storage could not roll back", { cause });

test("a failed write passes its failure on, but is unrecoverable when its transaction stays open", () => {
  const connection = openConnection(":memory:");
  const database = nodeSqlDatabase(connection);
  assert.equal(
    writeTransaction(database, () => 1, unrecoverable),
    1,
  );
  assert.throws(() => writeTransaction(database, refuse, unrecoverable), refused);

  // Refuses ROLLBACK alone, so BEGIN still works and the transaction stays open after the failure.
  // It is installed last because the case above needs a working rollback.
  connection.setAuthorizer((action, operation) =>
    action === constants.SQLITE_TRANSACTION && operation === "ROLLBACK" ? constants.SQLITE_DENY : constants.SQLITE_OK,
  );
  assert.throws(() => writeTransaction(database, refuse, unrecoverable), { message: "Storage could not roll back" });
});

test("a failed write inside another transaction leaves that one to its owner", () => {
  const database = nodeSqlDatabase(openConnection(":memory:"));
  database.transaction(() => {
    assert.throws(() => writeTransaction(database, refuse, unrecoverable), refused);
    // The inner failure was caught, so the outer transaction must still be open and free to go on.
    assert.equal(database.inTransaction, true);
  });
});
