/*
 * Checks how a database's schema is compared with the one that a script creates, on databases in
 * memory. `expected` is that script; the tests open variants of it with `openWith` and hand them
 * to a validator or to the takeover of legacy databases.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openConnection } from "./connection.ts";
import { createMissingLegacyObjects, createSchemaValidator, schemaObjects } from "./schema.ts";

const expected = `CREATE TABLE notes (id INTEGER PRIMARY KEY, state TEXT NOT NULL DEFAULT 'a  b') STRICT;
CREATE INDEX notes_by_state ON notes(state);`;

function openWith(sql: string) {
  const connection = openConnection(":memory:");
  connection.exec(sql);
  return connection;
}

test("white space outside quotes and IF NOT EXISTS make no difference to a schema", () => {
  const database = openWith(`create table if not exists notes(id INTEGER  PRIMARY KEY,
      state TEXT NOT NULL DEFAULT 'a  b')STRICT;
    CREATE INDEX IF NOT EXISTS notes_by_state ON notes ( state );`);
  createSchemaValidator(expected)(database);
});

// The first two cases keep the number of objects and differ in a definition's text; the missing
// index and the added view change the number, to 1 and 3 against 2.
for (const [why, sql] of [
  ["a quoted text differs", expected.replace("a  b", "a b")],
  [
    "columns stand in another order",
    expected.replace("(id INTEGER PRIMARY KEY, ", "(").replace(") STRICT", ", id INTEGER PRIMARY KEY) STRICT"),
  ],
  ["an index is missing", expected.slice(0, expected.indexOf("CREATE INDEX"))],
  ["a view was added", `${expected} CREATE VIEW all_notes AS SELECT * FROM notes;`],
] as const) {
  test(`a schema is refused when ${why}`, () => {
    assert.throws(() => createSchemaValidator(expected)(openWith(sql)), {
      kind: "history-mismatch",
      message: "Database schema does not match its owner migrations",
    });
  });
}

test("a validator can leave objects out by name", () => {
  // Applied to both sides, so `extra_things` drops out of the found objects and 2 stand against 2.
  const select = (name: string) => !name.startsWith("extra_");
  createSchemaValidator(expected, { select })(openWith(`${expected} CREATE TABLE extra_things (n INTEGER);`));
});

test("a database with some of the expected objects gets the others and keeps its rows", () => {
  const legacy = createMissingLegacyObjects(expected);
  const database = openWith(
    `${expected.slice(0, expected.indexOf("CREATE INDEX"))} INSERT INTO notes VALUES (1, 'kept');`,
  );
  assert.equal(legacy.accepts("", schemaObjects(database)), true);
  // Runs the whole script with IF NOT EXISTS, so the table and its row are left alone and only the
  // index is created.
  legacy.migrate(database);
  createSchemaValidator(expected)(database);
  assert.equal(database.prepare("SELECT state FROM notes").get()?.state, "kept");
});

test("a database with no objects or foreign ones is not taken for a part of the schema", () => {
  const legacy = createMissingLegacyObjects(expected);
  // An empty list needs a check of its own, since `every` is true of one.
  assert.equal(legacy.accepts("", []), false);
  assert.equal(legacy.accepts("", schemaObjects(openWith(`${expected} CREATE TABLE other (n INTEGER);`))), false);
});
