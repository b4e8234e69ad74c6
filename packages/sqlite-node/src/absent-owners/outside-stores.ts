/*
 * Maps schema ids to migration chains, which `openHostDatabase` looks up by its own id. `chain`
 * turns the ordered steps of an entry into migrations numbered from 1 without gaps, the form that
 * `assertContiguousMigrations` demands. A step with SQL creates tables, while a bare name becomes
 * harmless text that still takes up a version. `validateMigrationHistory` compares version, name
 * and checksum with the recorded rows, so renaming, reordering or rewording a step makes a
 * database that already recorded it fail to match.
 */
import type { SqlMigration } from "@quillmoor/sql/contract";

/**
 * First step of the "quillmoor-host-state-database" chain. The order index yields one thread's
 * rows by `position` and settles equal positions by `created_at_ms`, since nothing makes a
 * position unique within its thread. The state index finds rows in one state across threads. There
 * is no IF NOT EXISTS, so a second run would fail; the ledger is what keeps it to one.
 */
const QUEUE = `CREATE TABLE quillmoor_host_queue (
  id TEXT PRIMARY KEY NOT NULL, thread_id TEXT NOT NULL, client_id TEXT NOT NULL, input_json TEXT NOT NULL,
  position INTEGER NOT NULL, created_at_ms INTEGER NOT NULL, updated_at_ms INTEGER NOT NULL,
  state TEXT NOT NULL, target_turn_id TEXT, paused_reason TEXT
) STRICT;
CREATE INDEX quillmoor_host_queue_order ON quillmoor_host_queue (thread_id, position, created_at_ms);
CREATE INDEX quillmoor_host_queue_state ON quillmoor_host_queue (state, thread_id);`;

/** Who takes part in a thread, and who sent its messages. */
const PARTICIPANTS = `CREATE TABLE vez_message_presence (
  thread_id TEXT NOT NULL, message_id TEXT NOT NULL, login_name TEXT NOT NULL, PRIMARY KEY (thread_id, message_id)
) STRICT;
CREATE TABLE vez_participant_state (thread_id TEXT PRIMARY KEY NOT NULL, revision INTEGER NOT NULL) STRICT;
CREATE TABLE vez_thread_creators (thread_id TEXT PRIMARY KEY NOT NULL, login_name TEXT) STRICT;
CREATE TABLE vez_presence_sync (thread_id TEXT PRIMARY KEY NOT NULL) STRICT;
CREATE TABLE message_senders (
  thread_id TEXT NOT NULL, client_message_id TEXT NOT NULL, sender_json TEXT NOT NULL,
  PRIMARY KEY (thread_id, client_message_id)
) STRICT;`;
/**
 * Runs as step 4, right after the step that creates `message_senders` with the same key. A row
 * holds nothing besides that key, so its presence is the whole information. No foreign key ties
 * the two tables together.
 */
const SENDER_ORIGINS = `CREATE TABLE message_sender_origins (
  thread_id TEXT NOT NULL, client_message_id TEXT NOT NULL, PRIMARY KEY (thread_id, client_message_id)
) STRICT;`;

/** Published under one text by the stores "token-usage-cache" and "token-usage-state-database". */
const TOKEN_USAGE =
  "CREATE TABLE token_usage_gaps (server_id TEXT NOT NULL, thread_id TEXT NOT NULL, ends_ms INTEGER) STRICT;";
/**
 * Only an SQL comment, so running it changes no schema, yet it isn't empty and passes the
 * contiguity check. Two chains use it under different names: as step 7 of "token-usage-cache" and
 * step 3 of "token-usage-state-database". Bare names there would give each chain a text, and so a
 * checksum, of its own.
 */
const SOURCE_RECENCY = "-- source-recency-index";

/** Stand-ins: the published names, and of the schema only the tables that later migrations and our workers build on. */
export const OUTSIDE_STORES: Readonly<Record<string, readonly SqlMigration[]>> = {
  "agent-bridge-host": chain(
    [
      "bridge-command-custody",
      `CREATE TABLE routes (route TEXT PRIMARY KEY NOT NULL) STRICT;
CREATE TABLE commands (route TEXT NOT NULL, method TEXT NOT NULL, state TEXT NOT NULL) STRICT;
CREATE TABLE inbox (route TEXT NOT NULL, seq INTEGER NOT NULL, payload TEXT NOT NULL) STRICT;
CREATE TABLE outbox (route TEXT NOT NULL, seq INTEGER NOT NULL, payload TEXT NOT NULL) STRICT;`,
    ],
    "bridge-outbox-checkpoints",
    "automation-script-custody",
  ),
  tasks: chain(
    "tasks-rows",
    "task-properties-and-members",
    "member-profile-identity",
    "task-kinds-acceptance-and-events",
    "task-archive",
  ),
  "web-push-node": chain([
    "web-push-subscriptions-and-outbox",
    "CREATE TABLE push_devices (id TEXT PRIMARY KEY NOT NULL) STRICT;",
  ]),
  "post-receipts": chain("im-channel-post-receipts"),
  observability: chain(
    "bounded-derived-observations",
    "bounded-query-indexes-and-domain-rollups",
    "execution-progress-and-queue-samples",
    "latest-component-producer-index",
    "availability-event-index",
    "connection-outage-rollup",
  ),
  "ziv-session-routing": chain("session-routing"),
  "ziv-execution-authority": chain("executions"),
  "host-schedules": chain("conversation-schedules"),
  "quillmoor-message-attachments": chain("codex-message-attachments", "quillmoor-message-attachments-owned-names"),
  "thread-catalog": chain("thread-catalog"),
  "thread-identity-database": chain("thread-identity", "immutable-execution-leases", "execution-boot-clock"),
  "quillmoor-host-state-database": chain(
    ["codex-host-state", QUEUE],
    "codex-bot-state",
    ["vez-thread-creators", PARTICIPANTS],
    ["message-sender-origins", SENDER_ORIGINS],
    "durable-thread-catalog",
    "token-usage-metering",
    "token-usage-recovery",
    "token-usage-native-counters",
    "token-usage-query-indexes",
    "token-usage-delivery-attempts",
    "token-usage-actor-projections",
    "token-usage-frozen-coverage",
    "quillmoor-host-state-owned-names",
    "quillmoor-host-bot-owned-names",
    "immutable-execution-leases",
    "execution-boot-clock",
  ),
  "token-usage-cache": chain(
    ["isolated-token-usage", TOKEN_USAGE],
    "token-usage-thread-query-index",
    "rollout-derived-cache-v1",
    "rollout-derived-gap-index",
    "rollout-retained-gap-incidents",
    "rollout-retained-settlement-evidence",
    ["rollout-source-recency-index", SOURCE_RECENCY],
  ),
  "token-usage-retained": chain("retained-native-usage-evidence"),
  "provisional-threads": chain(
    ["thread-creation-lifecycle", "CREATE TABLE thread_creations (id TEXT PRIMARY KEY NOT NULL) STRICT;"],
    "creation-environment-owner",
  ),
  "token-usage-state-database": chain(["isolated-token-usage", TOKEN_USAGE], "token-usage-thread-query-index", [
    "token-usage-source-recency-index",
    SOURCE_RECENCY,
  ]),
  "model-usage-policy": chain("model-usage-policy"),
  "mcp-apps": chain("owned-app-definitions-and-releases"),
  "connector-host": chain("managed-connectors"),
  "provider-retry": chain("provider-turn-retry"),
  "account-pool-host": chain(
    ["account-pool", "CREATE TABLE pool_accounts (id TEXT PRIMARY KEY NOT NULL) STRICT;"],
    "codex-reset-credit-count",
    "codex-account-credit-policy",
  ),
  "host-recovery": chain("interrupted-turn-recovery"),
  "remote-browser": chain([
    "browser-resources-metadata-retirements",
    "CREATE TABLE browser_retirements (owner TEXT NOT NULL, key TEXT NOT NULL, value TEXT NOT NULL, PRIMARY KEY (owner, key)) STRICT;",
  ]),
  "artifact-catalog": chain("artifact-catalog"),
  "ziv-consumer-receipts": chain("ziv-consumer-receipts"),
};

/** A name alone stands for a migration that nothing builds on: its text is a comment. */
function chain(...steps: (string | [name: string, sql: string])[]): SqlMigration[] {
  // The place in the list is the version, so new steps belong at the end. A name put before
  // "task-archive" in `tasks` would move that one from version 5 to 6, and a database that
  // recorded it as 5 would be refused with "history-mismatch". As a function declaration `chain`
  // is hoisted, which lets the table above call it while the module loads.
  return steps.map((step, index) => {
    // "tasks-rows" becomes the name "tasks-rows" with the text "-- tasks-rows"; a pair keeps its
    // SQL as given. Giving real SQL to a bare name later changes its checksum. A name must stay on
    // one line, because a line break would end the SQL comment.
    const [name, sql] = typeof step === "string" ? [step, `-- ${step}`] : step;
    return { version: index + 1, name, sql };
  });
}
