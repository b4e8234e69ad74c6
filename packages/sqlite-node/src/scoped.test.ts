/*
 * Checks that closing a lease cuts off its own borrower and leaves the database beneath it usable.
 * Each test opens a fresh in-memory database, lends it out through `scopedSqlDatabase`, and counts
 * the rows through the owner, whose access does not end with a lease.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { scopedSqlDatabase } from "@quillmoor/sql/scoped";
import { openConnection } from "./connection.ts";
import { nodeSqlDatabase } from "./sql-database.ts";

function openNotes() {
  const owner = nodeSqlDatabase(openConnection(":memory:"));
  owner.exec("CREATE TABLE notes (text TEXT NOT NULL) STRICT");
  return { owner, count: () => owner.prepare("SELECT count(*) AS count FROM notes").get()!.count };
}

test("a closed lease refuses everything, also statements prepared before, and harms no other borrower", () => {
  const { owner, count } = openNotes();
  const lease = scopedSqlDatabase(owner);
  const other = scopedSqlDatabase(owner, "Other store");
  const insert = lease.database.prepare("INSERT INTO notes VALUES (?)");
  insert.run("kept");
  lease.close();
  // Closing twice must be harmless: a second call that threw would fail the test here.
  lease.close();
  for (const use of [
    () => insert.run("late"),
    () => insert.get(),
    () => insert.all(),
    () => insert.iterate(),
    () => lease.database.prepare("SELECT 1"),
    () => lease.database.exec("SELECT 1"),
    () => lease.database.transaction(() => {}),
  ]) {
    // This lease was given no name, so the message carries the default one; a lease named "Notes"
    // reports "Notes is closed".
    assert.throws(use, { message: "SQL repository is closed" });
  }
  assert.equal(lease.database.inTransaction, false);
  other.database.prepare("INSERT INTO notes VALUES (?)").run("other");
  // "kept" went in before the close and "other" through the second lease; "late" never arrived.
  assert.equal(count(), 2);
});

test("a lease that is closed within its own transaction takes that transaction's work with it", () => {
  const { owner, count } = openNotes();
  const lease = scopedSqlDatabase(owner, "Notes");
  const insert = lease.database.prepare("INSERT INTO notes VALUES (?)");
  const action = () => {
    insert.run("first");
    lease.close();
    // This insert is refused, and the error leaves the action, so the rollback removes "first" as
    // well.
    insert.run("second");
  };
  assert.throws(() => lease.database.transaction(action), { message: "Notes is closed" });
  assert.equal(count(), 0);
  assert.equal(owner.inTransaction, false);
});
