/*
 * Runs the document store on in-memory SQLite databases, so the real statements, conflict clause
 * and transaction are what is tested. Writes go through `compareAndSet`, and its answer is checked
 * against what `read` then gives. One test puts a row into the table by hand, since the store
 * itself can't write a row that breaks its rules.
 */
import assert from "node:assert/strict";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { openDocumentDatabase } from "./older-desktop-stores.ts";
import { SqlDocumentStore } from "./sql-document-store.ts";

function openDocuments() {
  const { database } = openDocumentDatabase(":memory:");
  return { database, documents: new SqlDocumentStore(nodeSqlDatabase(database)) };
}

test("of two writes with one revision one wins, and the other gets the current record", () => {
  const { documents } = openDocuments();
  assert.equal(documents.read("notes"), null);
  // With no record the current revision counts as 0, so expecting 3 fails the comparison. The
  // answer carries null and nothing is written.
  assert.deepEqual(documents.compareAndSet("notes", 3, 1, "lost"), { updated: false, record: null });
  const record = { revision: 1, version: 2, value: { text: "first" } };
  assert.deepEqual(documents.compareAndSet("notes", 0, 2, { text: "first" }), { updated: true, record });
  // Revision 0 was right for the write before, but 1 is stored now. The answer holds the stored
  // record, so a caller can go on from it without another read.
  assert.deepEqual(documents.compareAndSet("notes", 0, 2, "lost"), { updated: false, record });
  assert.deepEqual(documents.read("notes"), record);
  assert.equal(documents.read("other"), null);
});

test("a document's format never goes back", () => {
  const { documents } = openDocuments();
  documents.compareAndSet("notes", 0, 2, 1);
  // The revision has to match here: a stale one would be answered with `updated: false` before the
  // versions are compared.
  assert.throws(() => documents.compareAndSet("notes", 1, 1, 2), {
    name: "DocumentVersionConflictError",
    message: "Document format downgrade is not supported",
  });
  assert.equal(documents.read("notes")?.value, 1);
  assert.equal(documents.compareAndSet("notes", 1, 2, 3).updated, true);
});

for (const [scope, revision, version, message] of [
  ["", 0, 1, "Invalid extension storage scope"],
  ["a".repeat(4097), 0, 1, "Invalid extension storage scope"],
  ["notes", Number.MAX_SAFE_INTEGER, 1, "Invalid extension storage revision"],
  ["notes", "0", 1, "Invalid extension storage revision"],
  ["notes", 0, 0, "Invalid extension storage version"],
] as const) {
  test(`a write is refused: ${message} (${String(scope).slice(0, 5)}, ${revision}, ${version})`, () => {
    assert.throws(() => openDocuments().documents.compareAndSet(scope, revision, version, 1), { message });
  });
}

test("a stored record that breaks the rules is neither read nor replaced", () => {
  const { database, documents } = openDocuments();
  // The store writes the expected revision plus one, so 1 is its lowest. A stored 0 would look
  // like no record to a write that expects 0, which is why such a row is refused instead of
  // replaced.
  database.exec("INSERT INTO extension_records VALUES ('notes', 0, 1, '1')");
  const refused = { message: "Invalid stored extension revision" };
  assert.throws(() => documents.read("notes"), refused);
  assert.throws(() => documents.compareAndSet("notes", 0, 1, 2), refused);
});

test("a database without the table is refused at once", () => {
  // SQLite looks up tables when a statement is prepared, and the constructor prepares both, so the
  // failure comes before any read or write.
  assert.throws(() => new SqlDocumentStore(nodeSqlDatabase(new DatabaseSync(":memory:"))), /no such table/);
});
