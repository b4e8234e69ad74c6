/*
 * Lists the migrations that each store's own older file went through and derives from them the
 * options for opening such a file. The table is built while the module loads, and two of its
 * entries take their SQL from SERVER_MIGRATIONS through publishedOwnerSql, so a name that can't be
 * resolved stops the module from loading. That early call works because publishedOwnerSql is a
 * hoisted function declaration; as a const arrow function it would not be initialized yet.
 */
import type { SqlMigration } from "@quillmoor/sql/contract";
import type { ManagedDatabaseOptions } from "@quillmoor/sqlite-node/open";
import { createMissingLegacyObjects, joinMigrations } from "@quillmoor/sqlite-node/schema";
import {
  LEGACY_COLLABORATION,
  LEGACY_CONVERSATION_RESOURCES,
  LEGACY_NATIVE_CHANNELS,
  LEGACY_ORCHESTRATION_AUTHORITY,
  LEGACY_ORCHESTRATION_VIEWS,
  LEGACY_THREAD_ORCHESTRATION,
} from "../schema/legacy-collaboration.ts";
import {
  LEGACY_ACCOUNT_ONBOARDING,
  LEGACY_ACTOR_MEMBERSHIPS,
  LEGACY_ACTORS,
  LEGACY_EXECUTION_CAPABILITIES,
  LEGACY_HUMAN_LOGINS,
  LEGACY_INSTANCE_MEMBERSHIPS,
  LEGACY_SESSION_CAPABILITIES,
  LEGACY_THREAD_ACCESS,
  LEGACY_THREAD_NOTES,
} from "../schema/legacy-identity.ts";
import { SERVER_MIGRATIONS } from "../server-migrations.ts";
import type { ServerStoreId } from "../types.ts";

/** The history of each store's own file, "<store>.sqlite", in the order in which the server database takes them over. */
export const SERVER_LEGACY_MIGRATIONS: Readonly<Record<ServerStoreId, readonly SqlMigration[]>> = {
  "thread-access": [{ version: 1, name: "thread-access", sql: LEGACY_THREAD_ACCESS }],
  "thread-notes": [{ version: 1, name: "thread-notes", sql: LEGACY_THREAD_NOTES }],
  actors: [{ version: 1, name: "actor-identities", sql: LEGACY_ACTORS }],
  memberships: [
    { version: 1, name: "instance-memberships", sql: LEGACY_INSTANCE_MEMBERSHIPS },
    { version: 2, name: "actor-memberships", sql: LEGACY_ACTOR_MEMBERSHIPS },
  ],
  "human-logins": [{ version: 1, name: "human-browser-logins", sql: LEGACY_HUMAN_LOGINS }],
  "account-onboarding": [{ version: 1, name: "account-onboarding", sql: LEGACY_ACCOUNT_ONBOARDING }],
  "actor-collaboration": [
    { version: 1, name: "actor-collaboration", sql: LEGACY_COLLABORATION },
    { version: 2, name: "conversation-resources", sql: LEGACY_CONVERSATION_RESOURCES },
    { version: 3, name: "thread-orchestration", sql: LEGACY_THREAD_ORCHESTRATION },
    { version: 4, name: "thread-orchestration-authority", sql: LEGACY_ORCHESTRATION_AUTHORITY },
    { version: 5, name: "thread-orchestration-views", sql: LEGACY_ORCHESTRATION_VIEWS },
    { version: 6, name: "native-channels", sql: LEGACY_NATIVE_CHANNELS },
    { version: 7, name: "actor-inbox", sql: publishedOwnerSql("actor_inbox") },
    { version: 8, name: "native-channel-sync", sql: publishedOwnerSql("native_channel_sync") },
  ],
  "session-capabilities": [
    { version: 1, name: "session-capability-bindings", sql: LEGACY_SESSION_CAPABILITIES },
    { version: 2, name: "execution-capability-bindings", sql: LEGACY_EXECUTION_CAPABILITIES },
  ],
};

/**
 * Object.keys keeps the order in which these keys are written above, so reordering the table
 * reorders this list and whatever walks it. The cast is needed because Object.keys returns plain
 * strings.
 */
export const LEGACY_STORES = Object.keys(SERVER_LEGACY_MIGRATIONS) as readonly ServerStoreId[];

/** The text of the one canonical migration that ends with this name: both histories went through it. */
export function publishedOwnerSql(owner: string): string {
  // The underscore belongs to the match: for "actor_inbox" a name must end with "_actor_inbox", so
  // a migration called just "actor_inbox" would not count. The rest element collects further
  // matches, which the next check needs.
  const [migration, ...others] = SERVER_MIGRATIONS.filter(({ name }) => name.endsWith(`_${owner}`));
  // Taking the first of several matches could put other SQL into a history that existing files
  // have already gone through, so both none and more than one raise.
  if (!migration || others.length > 0) throw new Error(`Missing or ambiguous published owner SQL: ${owner}`);
  return migration.sql;
}

/** How a file of that store is opened, but for its path. */
export function serverLegacyOptions(store: ServerStoreId): Omit<ManagedDatabaseOptions, "path"> {
  const migrations = SERVER_LEGACY_MIGRATIONS[store];
  // With this policy a file that has tables but no ledger is refused, whatever its schema looks
  // like.
  if (store !== "memberships") return { migrations, legacyPolicy: "reject" };
  // Only this store was in use before stores kept a ledger.
  const legacyMigration = createMissingLegacyObjects(joinMigrations(migrations));
  // Both versions are joined into one migration, so a file without a ledger may hold only the
  // first version's objects, which are then completed, or those of both, which are adopted as they
  // are. A table that belongs to neither still gets the file refused.
  return { migrations, legacyPolicy: "reject-unknown", legacyMigration };
}
