import type { SqlMigration } from "@quillmoor/sql/contract";
import { COLLABORATION_SPACES, HUMAN_RESERVATIONS, THREAD_ACCESS_AND_NOTES } from "./schema/access.ts";
import {
  ASSISTANT_MODEL_SELECTION,
  ASSISTANT_THREAD_PAGES,
  ASSISTANT_THREADS,
  MULTI_BOT_ASSIGNMENTS,
  PERSONAL_ASSISTANT_CREDENTIALS,
  PERSONAL_ASSISTANTS,
} from "./schema/assistants.ts";
import {
  ACTOR_INBOX,
  CHANNEL_ATTACHMENTS,
  CHANNEL_CONNECTION_OWNERSHIP,
  NATIVE_CHANNEL_MENTIONS,
  NATIVE_CHANNEL_SYNC,
  NATIVE_CHANNELS,
  NATIVE_GROUP_LIFECYCLE,
  VISIBLE_MENTION_READS,
} from "./schema/channels.ts";
import { CREW, PROJECT_AUTOMATIONS } from "./schema/crews-and-automations.ts";
import { SERVER_CORE } from "./schema/server-core.ts";
import {
  ACCOUNT_MODEL_DEFAULTS,
  ACTOR_SSH_KEYS,
  CONVERSATION_CREATION_RECEIPTS,
  CONVERSATION_RESOURCES,
  ENVIRONMENT_CREATION_RESERVATIONS,
  EXECUTION_CAPABILITY_BINDINGS,
  ORCHESTRATION_SPAWN_TARGET_INDEX,
  THREAD_READ_RECEIPTS,
} from "./schema/server-storage.ts";
import type { ServerLineage } from "./types.ts";

/**
 * The history of every new server database. Names and texts are in the ledgers of existing databases: a change
 * of one character makes them refuse to open, so a new wish for the schema is always a new migration.
 *
 * To add one, write its text in `schema/` and its row at the end of this list. The next start then reports the new hash
 * for `SERVER_MIGRATION_CONTRACT_HASH`, and the test beside this file the text's checksum and what the schema holds.
 */
export const SERVER_MIGRATIONS: readonly SqlMigration[] = [
  { version: 1, name: "0000_server_core", sql: SERVER_CORE },
  { version: 2, name: "0001_execution_capability_bindings", sql: EXECUTION_CAPABILITY_BINDINGS },
  { version: 3, name: "0002_thread_access_and_notes", sql: THREAD_ACCESS_AND_NOTES },
  { version: 4, name: "0003_project_automations", sql: PROJECT_AUTOMATIONS },
  { version: 5, name: "0004_magenta_aqueduct", sql: COLLABORATION_SPACES },
  { version: 6, name: "0005_native_channels", sql: NATIVE_CHANNELS },
  { version: 7, name: "0006_actor_inbox", sql: ACTOR_INBOX },
  { version: 8, name: "0007_native_channel_sync", sql: NATIVE_CHANNEL_SYNC },
  { version: 9, name: "0008_personal_assistants", sql: PERSONAL_ASSISTANTS },
  { version: 10, name: "0009_personal_assistant_credentials", sql: PERSONAL_ASSISTANT_CREDENTIALS },
  { version: 11, name: "0010_assistant_model_selection", sql: ASSISTANT_MODEL_SELECTION },
  { version: 12, name: "0011_eminent_mathemanic", sql: ASSISTANT_THREADS },
  { version: 13, name: "0012_dear_wild_pack", sql: ASSISTANT_THREAD_PAGES },
  { version: 14, name: "0013_channel_attachments", sql: CHANNEL_ATTACHMENTS },
  { version: 15, name: "0014_native_channel_mentions", sql: NATIVE_CHANNEL_MENTIONS },
  { version: 16, name: "0015_visible_mention_reads", sql: VISIBLE_MENTION_READS },
  { version: 17, name: "0016_human_reservations", sql: HUMAN_RESERVATIONS },
  { version: 18, name: "0017_multi_bot_assignments", sql: MULTI_BOT_ASSIGNMENTS },
  { version: 19, name: "0018_native_group_lifecycle", sql: NATIVE_GROUP_LIFECYCLE },
  { version: 20, name: "0019_channel_connection_ownership", sql: CHANNEL_CONNECTION_OWNERSHIP },
  { version: 21, name: "0020_crew", sql: CREW },
  { version: 22, name: "0021_known_tam_orbat", sql: CONVERSATION_CREATION_RECEIPTS },
  { version: 23, name: "0022_account_model_defaults", sql: ACCOUNT_MODEL_DEFAULTS },
  { version: 24, name: "0023_environment_creation_reservations", sql: ENVIRONMENT_CREATION_RESERVATIONS },
  { version: 25, name: "0024_conversation_resources", sql: CONVERSATION_RESOURCES },
  { version: 26, name: "0025_actor_ssh_keys", sql: ACTOR_SSH_KEYS },
  { version: 27, name: "0026_thread_read_receipts", sql: THREAD_READ_RECEIPTS },
  { version: 28, name: "0027_orchestration_spawn_target_index", sql: ORCHESTRATION_SPAWN_TARGET_INDEX },
];

/** A history that some servers went through instead: the same texts in another order, under other names. */
const GENERIC_LEGACY_V13: ServerLineage = {
  id: "generic-legacy-v13",
  migrations: [
    { version: 1, name: "0000_server_core", sql: SERVER_CORE },
    { version: 2, name: "0001_execution_capability_bindings", sql: EXECUTION_CAPABILITY_BINDINGS },
    { version: 3, name: "0002_native_channels", sql: NATIVE_CHANNELS },
    { version: 4, name: "0003_actor_inbox", sql: ACTOR_INBOX },
    { version: 5, name: "0004_native_channel_sync", sql: NATIVE_CHANNEL_SYNC },
    { version: 6, name: "0005_personal_assistants", sql: PERSONAL_ASSISTANTS },
    { version: 7, name: "0006_personal_assistant_credentials", sql: PERSONAL_ASSISTANT_CREDENTIALS },
    { version: 8, name: "0007_assistant_model_selection", sql: ASSISTANT_MODEL_SELECTION },
    { version: 9, name: "0008_thread_access_and_notes", sql: THREAD_ACCESS_AND_NOTES },
    { version: 10, name: "0009_project_automations", sql: PROJECT_AUTOMATIONS },
    { version: 11, name: "0010_eminent_mathemanic", sql: ASSISTANT_THREADS },
    { version: 12, name: "0011_dear_wild_pack", sql: ASSISTANT_THREAD_PAGES },
    { version: 13, name: "0012_channel_attachments", sql: CHANNEL_ATTACHMENTS },
    // What it lacked by then, and all that has come since.
    ...SERVER_MIGRATIONS.filter(({ version }) => version === 5 || version > 14).map(({ name, sql }, index) => ({
      version: 14 + index,
      name: `converge_${name}`,
      sql,
    })),
  ],
};

export const SERVER_ALTERNATE_MIGRATIONS: readonly ServerLineage[] = [GENERIC_LEGACY_V13];
