/*
 * Runs the later migrations on in-memory databases and checks what becomes of rows that were there
 * before. `migrated` creates a store's tables from `OUTSIDE_STORES`, inserts the given rows,
 * executes the later SQL texts in list order and hands back a reader for the result. The texts are
 * executed directly, so a version number serves here only to cut the list short.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { OUTSIDE_STORES } from "./absent-owners/outside-stores.ts";
import { openConnection } from "./connection.ts";
import { LATER_MIGRATIONS } from "./later-migrations.ts";

/** Takes a store over its later migrations with rows that were there before; returns how to read it afterwards. */
function migrated(store: string, rowsBefore: string, lastVersion = Number.POSITIVE_INFINITY) {
  const connection = openConnection(":memory:");
  // With a limit, a test can stop half-way and add rows that only a later step should see: limit 2
  // for `web-push-node` runs version 2 and leaves out version 3.
  const later = LATER_MIGRATIONS[store]!.filter(({ version }) => version <= lastVersion);
  for (const { sql } of OUTSIDE_STORES[store]!) connection.exec(sql);
  // The rows go in between the two loops: before the first there are no tables for them, and after
  // the second the updates and copies would have found nothing to work on.
  connection.exec(rowsBefore);
  for (const { sql } of later) connection.exec(sql);
  return {
    connection,
    rows: (sql: string) => {
      const statement = connection.prepare(sql);
      // Rows come back as arrays in column order, so they compare directly with the literal lists
      // below.
      statement.setReturnArrays(true);
      return statement.all() as unknown[];
    },
  };
}

test("a route's archive state follows its latest settled or doubtful archive command", () => {
  const { rows } = migrated(
    "agent-bridge-host",
    `INSERT INTO routes VALUES ('archived'), ('restored'), ('doubtful'), ('under way'), ('registered later'), ('untouched');
     INSERT INTO commands VALUES
       ('archived', 'session/archive', 'accepted'),
       ('restored', 'session/archive', 'accepted'), ('restored', 'session/unarchive', 'accepted'),
       ('doubtful', 'session/archive', 'accepted'), ('doubtful', 'session/archive', 'unknown'),
       ('under way', 'session/unarchive', 'dispatching'),
       ('registered later', 'session/archive', 'accepted'), ('registered later', 'session/unarchive', 'registered'),
       ('untouched', 'session/prompt', 'accepted')`,
  );
  // For 'registered later' the unarchive is only registered, a state that the migration leaves
  // out, so the accepted archive before it decides. 'untouched' has no archive command at all and
  // keeps the column's default.
  assert.deepEqual(rows("SELECT route, archive_state FROM routes ORDER BY rowid"), [
    ["archived", "archived"],
    ["restored", "active"],
    ["doubtful", "unconfirmed"],
    ["under way", "unconfirmed"],
    ["registered later", "archived"],
    ["untouched", "active"],
  ]);
});

test("history queries of the bridge meet their indexes", () => {
  const { rows } = migrated("agent-bridge-host", "");
  // The index text quotes the column and this one doesn't; SQLite compares parsed expressions, so
  // they still match.
  const kind = "json_extract(payload, '$.event.kind')";
  for (const [index, query] of [
    [
      "inbox_route_projection",
      `SELECT 1 FROM inbox WHERE route = 'r' AND (${kind} IN ('turn.started', 'item.started', 'item.completed')
       OR json_extract(payload, '$.method') = 'interaction/request') ORDER BY seq`,
    ],
    [
      "outbox_history_public_turn",
      `SELECT 1 FROM outbox WHERE route = 'r' AND json_extract(payload, '$.event.turnId') = 't' AND ${kind} = 'turn.started'`,
    ],
  ] as const) {
    // A partial index is used only if the query's own conditions imply the index's. The space
    // after the name keeps a longer index name from passing.
    assert.match(String(rows(`EXPLAIN QUERY PLAN ${query}`)), new RegExp(`USING INDEX ${index} `));
  }
});

test("the host's queue keeps its rows, and each gets the delivery that its state implies", () => {
  // Each state also serves as id and client id, which keeps the rows distinct within the one
  // thread 't'.
  const admissions = [
    ["queued", "pending"],
    ["steering", "accepted"],
    ["dispatching", "unknown"],
    ["delivered", "accepted"],
    ["unknown", "unknown"],
    ["discarded", "pending"],
    ["closed", "pending"],
  ];
  const { rows } = migrated(
    "quillmoor-host-state-database",
    admissions
      .map(
        ([state]) =>
          `INSERT INTO quillmoor_host_queue VALUES ('${state}', 't', '${state}', '{}', 1, 2, 3, '${state}', 'turn', 'why');`,
      )
      .join(""),
  );
  // Reading every column also guards the order of the new table's columns, because the migration
  // copies with `SELECT *`, by position.
  assert.deepEqual(
    rows("SELECT * FROM quillmoor_host_queue ORDER BY rowid"),
    admissions.map(([state]) => [state, "t", state, "{}", 1, 2, 3, state, "turn", "why"]),
  );
  assert.deepEqual(
    rows(
      "SELECT client_id, native_admission FROM quillmoor_input_delivery WHERE context_state = 'unobserved' AND revision = 1 ORDER BY rowid",
    ),
    admissions,
  );
});

test("whoever had switched notifications off stays without the new defaults", () => {
  const { connection, rows } = migrated("web-push-node", "INSERT INTO push_devices VALUES ('phone')", 2);
  connection.exec("INSERT INTO push_preferences VALUES ('off', 0), ('on', 1)");
  // The second entry is version 3, left out above so that both preferences exist before it looks
  // for those with `enabled = 0`.
  connection.exec(LATER_MIGRATIONS["web-push-node"]![1]!.sql);
  assert.deepEqual(rows("SELECT * FROM push_devices"), [["phone", null, 1]]);
  assert.deepEqual(rows("SELECT * FROM push_preferences ORDER BY actor_id"), [
    ["off", 0, 1],
    ["on", 1, 0],
  ]);
});

test("only open usage gaps are kept", () => {
  const { rows } = migrated(
    "token-usage-state-database",
    "INSERT INTO token_usage_gaps VALUES ('s', 'open', NULL), ('s', 'closed', 5)",
  );
  assert.deepEqual(rows("SELECT thread_id FROM token_usage_gaps"), [["open"]]);
});

test("a browser retirement is found by each page and tab, and by its lease", () => {
  const { rows } = migrated(
    "remote-browser",
    `INSERT INTO browser_retirements VALUES
       ('o', 'k', '{"pageIds":["p1","p1","p2"],"tabIds":["t1"],"lease":"l1"}'), ('o', 'k2', '{"pageIds":[],"tabIds":[],"lease":"l1"}')`,
  );
  // Page p1 is named twice but stored once. Lease l1 gives two rows, because the key belongs to
  // the primary key, and k2 with its empty lists has nothing but its lease.
  assert.deepEqual(rows("SELECT kind, id, key FROM browser_retirement_identities ORDER BY kind, id, key"), [
    ["lease", "l1", "k"],
    ["lease", "l1", "k2"],
    ["page", "p1", "k"],
    ["page", "p2", "k"],
    ["tab", "t1", "k"],
  ]);
});

test("a browser retirement without a lease stops the migration", () => {
  // An empty object yields no page or tab rows; its missing lease is read as NULL, which the `id`
  // column refuses.
  assert.throws(
    () => migrated("remote-browser", "INSERT INTO browser_retirements VALUES ('o', 'k', '{}')"),
    /NOT NULL/,
  );
});

test("the catalog's synchronisation has one row for each kind of thread", () => {
  const { connection } = migrated("thread-catalog", "");
  // `archived` is the primary key and may be only 0 or 1, so the table can't grow beyond these two
  // rows.
  connection.exec("INSERT INTO quillmoor_catalog_sync (archived, state) VALUES (0, 'ready'), (1, 'syncing')");
  assert.throws(
    () => connection.exec("INSERT INTO quillmoor_catalog_sync (archived, state) VALUES (2, 'ready')"),
    /CHECK/,
  );
});
