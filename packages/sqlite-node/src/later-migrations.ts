/*
 * Holds, by store name, the SQL that brings existing databases further: new tables, columns and
 * indexes, and the statements that fill them from rows already there. Some texts are written out
 * whole; the others are put together by the helpers at the end, which return statements as lists
 * of lines for `script` to join. All this happens while the module loads, so an edit to a shared
 * constant or helper changes each text built from it. Order counts within a text too: the host's
 * queue is renamed, recreated and filled before delivery rows are derived from it.
 */
import type { SqlMigration } from "@quillmoor/sql/contract";

/**
 * Shared by the partial indexes of versions 5, 6 and 7 of `agent-bridge-host`. SQLite considers
 * such an index only for a query whose conditions imply this one, so a query has to carry the same
 * test on the event's kind. A payload without `$.event.kind` gives NULL, which is not true, and
 * its row stays out of the index. In version 5 the condition is widened with OR to take in
 * interaction requests. It must stand above `LATER_MIGRATIONS`, which reads it while the module
 * loads.
 */
const TURN_AND_ITEM_EVENTS =
  "json_extract(`payload`, '$.event.kind') IN ('turn.started', 'item.started', 'item.completed')";

/** What a turn or an item is called by the engine that ran it. */
const NATIVE_ID =
  "CASE WHEN json_extract(`payload`, '$.event.kind') = 'turn.started' THEN json_extract(`payload`, '$.event.nativeTurnId') ELSE json_extract(`payload`, '$.event.item.nativeKey') END";

/**
 * Migrations that the registry adds to the owners' own lists, by store. Databases record the digest of each text:
 * a published one is never changed, not even by a space. `npm run registry` takes up new ones.
 */
export const LATER_MIGRATIONS: Readonly<Record<string, readonly SqlMigration[]>> = {
  "agent-bridge-host": [
    {
      version: 4,
      name: "0001_thread_queue",
      sql: script(
        [
          "CREATE TABLE `quillmoor_host_queue` (",
          "  `id` text PRIMARY KEY NOT NULL,",
          "  `thread_id` text NOT NULL,",
          "  `client_id` text NOT NULL,",
          "  `input_json` text NOT NULL,",
          "  `position` integer NOT NULL,",
          "  `created_at_ms` integer NOT NULL,",
          "  `updated_at_ms` integer NOT NULL,",
          "  `state` text NOT NULL,",
          "  `target_turn_id` text,",
          "  `paused_reason` text,",
          "  CONSTRAINT `quillmoor_host_queue_check_0` CHECK (`state` IN ('queued', 'dispatching', 'steering', 'unknown', 'delivered', 'discarded', 'closed'))",
          ") STRICT",
        ],
        ["CREATE INDEX `quillmoor_host_queue_state` ON `quillmoor_host_queue` (`state`, `thread_id`)"],
        ["CREATE INDEX `quillmoor_host_queue_turn` ON `quillmoor_host_queue` (`thread_id`, `target_turn_id`, `state`)"],
        [
          "CREATE INDEX `quillmoor_host_queue_order` ON `quillmoor_host_queue` (`thread_id`, `position`, `created_at_ms`)",
        ],
        ["CREATE UNIQUE INDEX `quillmoor_host_queue_client` ON `quillmoor_host_queue` (`thread_id`, `client_id`)"],
        [
          "CREATE TABLE `quillmoor_input_delivery` (",
          "  `thread_id` text NOT NULL,",
          "  `client_id` text NOT NULL,",
          "  `native_admission` text NOT NULL,",
          "  `context_state` text NOT NULL,",
          "  `revision` integer NOT NULL,",
          "  PRIMARY KEY (`thread_id`, `client_id`),",
          "  FOREIGN KEY (`thread_id`, `client_id`) REFERENCES `quillmoor_host_queue` (`thread_id`, `client_id`) ON UPDATE NO ACTION ON DELETE NO ACTION,",
          "  CONSTRAINT `quillmoor_input_delivery_check_0` CHECK (`native_admission` IN ('pending', 'accepted', 'unknown', 'rejected')),",
          "  CONSTRAINT `quillmoor_input_delivery_check_1` CHECK (`context_state` IN ('unobserved', 'recorded'))",
          ") STRICT",
        ],
        [
          "CREATE TABLE `quillmoor_turn_delivery` (",
          "  `thread_id` text NOT NULL,",
          "  `turn_id` text NOT NULL,",
          "  `outcome` text NOT NULL,",
          "  `observed_at_ms` integer NOT NULL,",
          "  PRIMARY KEY (`thread_id`, `turn_id`),",
          "  CONSTRAINT `quillmoor_turn_delivery_check_0` CHECK (`outcome` IN ('completed', 'interrupted', 'failed'))",
          ") STRICT",
        ],
      ),
    },
    {
      version: 5,
      name: "0002_inbox_route_projection",
      sql: script([
        "CREATE INDEX `inbox_route_projection` ON `inbox` (`route`, `seq`)",
        `  WHERE ${TURN_AND_ITEM_EVENTS} OR json_extract(\`payload\`, '$.method') = 'interaction/request'`,
      ]),
    },
    {
      version: 6,
      name: "0003_outbox_history_identities",
      sql: script([
        "CREATE INDEX `outbox_route_history_identities` ON `outbox` (`route`, `seq`)",
        `  WHERE ${TURN_AND_ITEM_EVENTS}`,
      ]),
    },
    {
      version: 7,
      name: "0004_history_selection_indexes",
      sql: script(...historySelectionIndexes("inbox"), ...historySelectionIndexes("outbox")),
    },
    {
      version: 8,
      name: "0005_route_archive_state",
      sql: script(
        ["ALTER TABLE `routes` ADD `archive_state` text DEFAULT 'active' NOT NULL"],
        [
          "CREATE INDEX `commands_pending_archive` ON `commands` (`route`)",
          "  WHERE `method` IN ('session/archive', 'session/unarchive') AND `state` IN ('registered', 'dispatching')",
        ],
        [
          // Beside max(), the other columns are those of the row that holds the maximum.
          "UPDATE `routes` SET `archive_state` = CASE",
          "  WHEN `latest`.`state` <> 'accepted' THEN 'unconfirmed'",
          "  WHEN `latest`.`method` = 'session/archive' THEN 'archived'",
          "  ELSE 'active' END",
          "FROM (",
          "  SELECT `route`, `method`, `state`, max(`rowid`) FROM `commands`",
          "  WHERE `method` IN ('session/archive', 'session/unarchive') AND `state` IN ('accepted', 'unknown', 'dispatching')",
          "  GROUP BY `route`",
          ") AS `latest` WHERE `latest`.`route` = `routes`.`route`",
        ],
      ),
    },
  ],
  "web-push-node": [
    {
      version: 2,
      name: "notification-destinations",
      sql: `ALTER TABLE push_devices ADD COLUMN target TEXT;
ALTER TABLE push_devices ADD COLUMN enabled INTEGER NOT NULL DEFAULT 1;
CREATE TABLE push_preferences (actor_id TEXT PRIMARY KEY, enabled INTEGER NOT NULL) STRICT;`,
    },
    {
      version: 3,
      name: "notification-default-decisions",
      sql: `ALTER TABLE push_preferences ADD COLUMN defaults_blocked INTEGER NOT NULL DEFAULT 0;
UPDATE push_preferences SET defaults_blocked = 1 WHERE enabled = 0;
CREATE TABLE push_default_decisions (
  actor_id TEXT NOT NULL, policy_id TEXT NOT NULL, PRIMARY KEY (actor_id, policy_id)
) STRICT;
CREATE TABLE push_target_opt_outs (
  actor_id TEXT NOT NULL, target_key TEXT NOT NULL, PRIMARY KEY (actor_id, target_key)
) STRICT;`,
    },
  ],
  im: [
    {
      version: 4,
      name: "0001_reply_attempts",
      sql: script(["ALTER TABLE `im_messages` ADD `reply_attempt` text"]),
    },
  ],
  "thread-catalog": [
    {
      version: 2,
      name: "0001_messy_bromley",
      sql: script(
        [
          "CREATE TABLE `quillmoor_catalog_sync` (",
          "  `archived` integer PRIMARY KEY,",
          "  `last_success_ms` integer,",
          "  `watermark` real,",
          "  `last_full_ms` integer,",
          "  `state` text NOT NULL,",
          "  CONSTRAINT `quillmoor_catalog_sync_check_0` CHECK (`archived` IN (0, 1)),",
          "  CONSTRAINT `quillmoor_catalog_sync_check_1` CHECK (`state` IN ('syncing', 'ready', 'error'))",
          ") STRICT",
        ],
        [
          "CREATE TABLE `quillmoor_thread_catalog` (",
          "  `thread_id` text PRIMARY KEY NOT NULL,",
          "  `metadata_json` text NOT NULL,",
          "  `updated_at` real NOT NULL,",
          "  `archived` integer NOT NULL,",
          "  `observed_at_ms` integer NOT NULL,",
          "  `revision` integer NOT NULL,",
          "  `deleted` integer DEFAULT 0 NOT NULL,",
          "  CONSTRAINT `quillmoor_thread_catalog_check_0` CHECK (`archived` IN (0, 1)),",
          "  CONSTRAINT `quillmoor_thread_catalog_check_1` CHECK (`deleted` IN (0, 1))",
          ") STRICT",
        ],
        [
          "CREATE INDEX `quillmoor_thread_catalog_recency`",
          "  ON `quillmoor_thread_catalog` (`archived`, `deleted`, `updated_at` DESC, `thread_id`)",
        ],
      ),
    },
  ],
  "quillmoor-host-state-database": [
    {
      version: 17,
      name: "input-delivery-lifecycle",
      sql: `ALTER TABLE quillmoor_host_queue RENAME TO quillmoor_host_queue_v16;
DROP INDEX quillmoor_host_queue_order;
DROP INDEX quillmoor_host_queue_state;
CREATE TABLE quillmoor_host_queue (
  id TEXT PRIMARY KEY NOT NULL,
  thread_id TEXT NOT NULL,
  client_id TEXT NOT NULL,
  input_json TEXT NOT NULL,
  position INTEGER NOT NULL,
  created_at_ms INTEGER NOT NULL,
  updated_at_ms INTEGER NOT NULL,
  state TEXT NOT NULL CHECK (state IN ('queued', 'dispatching', 'steering', 'unknown', 'delivered', 'discarded', 'closed')),
  target_turn_id TEXT,
  paused_reason TEXT,
  UNIQUE (thread_id, client_id)
) STRICT;
INSERT INTO quillmoor_host_queue SELECT * FROM quillmoor_host_queue_v16;
DROP TABLE quillmoor_host_queue_v16;
CREATE INDEX quillmoor_host_queue_order ON quillmoor_host_queue (thread_id, position, created_at_ms);
CREATE INDEX quillmoor_host_queue_state ON quillmoor_host_queue (state, thread_id);
CREATE INDEX quillmoor_host_queue_turn ON quillmoor_host_queue (thread_id, target_turn_id, state);
CREATE TABLE quillmoor_input_delivery (
  thread_id TEXT NOT NULL,
  client_id TEXT NOT NULL,
  native_admission TEXT NOT NULL CHECK (native_admission IN ('pending', 'accepted', 'unknown', 'rejected')),
  context_state TEXT NOT NULL CHECK (context_state IN ('unobserved', 'recorded')),
  revision INTEGER NOT NULL,
  PRIMARY KEY (thread_id, client_id),
  FOREIGN KEY (thread_id, client_id) REFERENCES quillmoor_host_queue (thread_id, client_id)
) STRICT;
CREATE TABLE quillmoor_turn_delivery (
  thread_id TEXT NOT NULL,
  turn_id TEXT NOT NULL,
  outcome TEXT NOT NULL CHECK (outcome IN ('completed', 'interrupted', 'failed')),
  observed_at_ms INTEGER NOT NULL,
  PRIMARY KEY (thread_id, turn_id)
) STRICT;
INSERT INTO quillmoor_input_delivery (thread_id, client_id, native_admission, context_state, revision)
SELECT thread_id, client_id,
  CASE WHEN state IN ('steering', 'delivered') THEN 'accepted'
       WHEN state IN ('dispatching', 'unknown') THEN 'unknown'
       ELSE 'pending' END,
  'unobserved', 1
FROM quillmoor_host_queue;`,
    },
  ],
  "provisional-threads": [
    {
      version: 3,
      name: "creation-catalog-evidence",
      sql: `ALTER TABLE thread_creations ADD COLUMN catalog_state TEXT CHECK (catalog_state IN ('pending', 'retired'));
ALTER TABLE thread_creations ADD COLUMN catalog_only INTEGER NOT NULL DEFAULT 0 CHECK (catalog_only IN (0, 1));`,
    },
  ],
  "token-usage-state-database": [
    {
      version: 4,
      name: "token-usage-open-gap-thread-index",
      sql: `CREATE INDEX token_usage_gaps_open_thread ON token_usage_gaps (server_id, thread_id) WHERE ends_ms IS NULL;
DELETE FROM token_usage_gaps WHERE ends_ms IS NOT NULL;`,
    },
  ],
  "account-pool-host": [
    {
      version: 4,
      name: "codex-account-human-owner",
      sql: `ALTER TABLE pool_accounts ADD COLUMN owner_actor TEXT;
CREATE INDEX pool_account_owner ON pool_accounts (owner_actor);`,
    },
  ],
  "remote-browser": [
    {
      version: 2,
      name: "0001_tearful_wild_child",
      sql: script(
        [
          "CREATE TABLE `browser_retirement_identities` (",
          "  `owner` text NOT NULL,",
          "  `kind` text NOT NULL,",
          "  `id` text NOT NULL,",
          "  `key` text NOT NULL,",
          "  PRIMARY KEY (`owner`, `kind`, `id`, `key`)",
          ") STRICT",
        ],
        retiredIdentities("page", "$.pageIds"),
        retiredIdentities("tab", "$.tabIds"),
        [
          "INSERT INTO `browser_retirement_identities` (`owner`, `kind`, `id`, `key`)",
          "SELECT `owner`, 'lease', json_extract(`value`, '$.lease'), `key` FROM `browser_retirements`",
        ],
      ),
    },
    { version: 3, name: "0002_busy_nightmare", sql: script(browserRecords("browser_presentations")) },
    { version: 4, name: "0003_jazzy_baron_zemo", sql: script(browserRecords("browser_operations")) },
  ],
};

/** Joins statements, each given as its lines, with the marker that these published scripts carry between them. */
function script(...statements: string[][]): string {
  // Each statement gets its semicolon here, so the lists passed in must not end with one. Two
  // statements, the first of lines A and B and the second of line C, become A, B with a semicolon,
  // the marker on a line of its own, and C with a semicolon. A single statement gets no marker,
  // and nothing follows the last semicolon. The marker begins with two hyphens, which makes it an
  // SQL comment, so the whole text can be executed in one go.
  return statements.map((lines) => `${lines.join("\n")};`).join("\n--> statement-breakpoint\n");
}

/**
 * Gives two statements for one table, as a list of lists that the caller spreads into `script`.
 * Version 7 calls it for `inbox` and then for `outbox`, four indexes in all, and that order is
 * part of the text. The table's name also begins the index names, because index names must be
 * unique in the whole database, not just within their table. Being a function declaration, it can
 * be called from `LATER_MIGRATIONS` further up; a `const` in this place would not be set yet.
 */
function historySelectionIndexes(table: "inbox" | "outbox"): string[][] {
  // Both indexes lead with the columns that a query compares for equality and end with `seq`, so
  // the matches for one route and one id come out in sequence order without sorting. A
  // 'turn.started' event enters both: the first under its `nativeTurnId`, the second under its
  // `turnId`. An 'item.completed' event enters only the first, under the item's `nativeKey`.
  // Neither index is unique, so the start and the completion of an item may share one key.
  return [
    [
      `CREATE INDEX \`${table}_history_native_id\` ON \`${table}\` (\`route\`, ${NATIVE_ID}, \`seq\`)`,
      `  WHERE ${TURN_AND_ITEM_EVENTS}`,
    ],
    [
      `CREATE INDEX \`${table}_history_public_turn\` ON \`${table}\` (\`route\`, json_extract(\`payload\`, '$.event.turnId'), \`seq\`)`,
      "  WHERE json_extract(`payload`, '$.event.kind') = 'turn.started'",
    ],
  ];
}

/**
 * Builds one statement that turns a JSON list inside each retirement into rows, one for each
 * different element. The list ["p1","p1","p2"] under key k gives p1 and p2, both with key k.
 * Without DISTINCT the second p1 would break the primary key over owner, kind, id and key, and the
 * migration with it. An empty or absent list gives no rows and no error. Unlike
 * `historySelectionIndexes` it returns the lines of a single statement, so callers pass it to
 * `script` without spreading.
 */
function retiredIdentities(kind: "page" | "tab", path: string): string[] {
  // `json_each` takes its argument from the retirement to its left, so the comma join pairs each
  // retirement only with its own elements. A null inside the list would arrive as NULL and fail on
  // the NOT NULL `id`. Kind and path are written straight into SQL literals without escaping, so
  // they have to be constants free of single quotes, as '$.pageIds' and '$.tabIds' are.
  return [
    "INSERT INTO `browser_retirement_identities` (`owner`, `kind`, `id`, `key`)",
    `SELECT DISTINCT \`retired\`.\`owner\`, '${kind}', \`element\`.\`value\`, \`retired\`.\`key\``,
    `FROM \`browser_retirements\` AS \`retired\`, json_each(\`retired\`.\`value\`, '${path}') AS \`element\``,
  ];
}

/**
 * Versions 3 and 4 of `remote-browser` each create one table of this shape and differ only in its
 * name. An edit here changes both texts at once, so a new column for one of the tables needs a
 * further migration with its own statement. The name goes between backticks as it stands and must
 * not contain one.
 */
function browserRecords(table: string): string[] {
  // The key alone is the primary key: two owners can't store the same key in one table, whereas
  // `browser_retirement_identities` counts the owner as part of its key. STRICT holds the columns
  // to text, but nothing checks that `value` is JSON. The spaces that indent the columns belong to
  // the recorded text as much as the names do.
  return [
    `CREATE TABLE \`${table}\` (`,
    "  `key` text PRIMARY KEY NOT NULL,",
    "  `owner` text NOT NULL,",
    "  `value` text NOT NULL",
    ") STRICT",
  ];
}
