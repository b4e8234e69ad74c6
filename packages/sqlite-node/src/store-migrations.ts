/*
 * Extends a store's own migration list with the steps published after it, but only when that list
 * matches the published baseline exactly. The store is looked up by id, its entries are compared
 * by position, name and checksum, and any difference ends in one error that names the id.
 */
import { sha256Hex } from "@quillmoor/encoding/digests";
import type { SqlMigration } from "@quillmoor/sql/contract";
import type { MigrationRecord } from "@quillmoor/sql/migrations";
import { SqliteLifecycleError } from "./errors.ts";
import type { StoreMigrationContract } from "./store-migration-contract.ts";
import { STORE_MIGRATIONS } from "./store-migrations.generated.ts";

const HOW_TO_PUBLISH =
  "A published list never changes. A store's next migration goes into packages/sqlite-node/src/later-migrations.ts, " +
  "a new store into scripts/store-migrations.ts, and then `npm run registry` publishes it.";

/** Returns the whole chain of a store: its owner's own migrations, then the published later ones. */
export function resolveStoreMigrations(id: string, legacy: readonly SqlMigration[]): SqlMigration[] {
  // An id such as "constructor" would otherwise yield a member inherited from Object instead of
  // undefined.
  const store = Object.hasOwn(STORE_MIGRATIONS, id) ? STORE_MIGRATIONS[id] : undefined;
  return resolveMigrationContract(id, legacy, store);
}

export function resolveMigrationContract(
  id: string,
  legacy: readonly SqlMigration[],
  store: StoreMigrationContract | undefined,
): SqlMigration[] {
  // For an unknown store the left side is undefined, which equals no length, so the chain is
  // refused before `baseline` is read. Equal lengths also make `legacy[index]` present for each
  // entry.
  const published =
    store?.baseline.length === legacy.length &&
    store.baseline.every((entry, index) => isPublishedAs(entry, legacy[index]!, index + 1));
  if (!published) {
    throw new SqliteLifecycleError("history-mismatch", `Published migration prefix differs for ${id}`, HOW_TO_PUBLISH);
  }
  return [...legacy, ...store.migrations];
}

/**
 * The version comes from the position: the entry at index 4 must be version 5, which rules out
 * gaps, repeats and reordering.
 */
function isPublishedAs(entry: MigrationRecord, migration: SqlMigration, version: number): boolean {
  return migration.version === version && migration.name === entry.name && sha256Hex(migration.sql) === entry.checksum;
}
