import type { SqlDatabase } from "@quillmoor/sql/contract";
import { SqlAccess } from "@quillmoor/sql/statements";
import { openServerRepository } from "@quillmoor/storage-node/repository";
import type { ServerDatabaseHandle, ServerRepositoryHandle, ServerStoreId } from "@quillmoor/storage-node/types";
import type { AuthorityChanges } from "./authority-changes.ts";
import { type PermissionReadCache, withPermissionWrite } from "./permission-read-cache.ts";

/** The path of a store's own file, or a handle of whoever owns the server database in this thread. */
export type StoreSource = string | ServerDatabaseHandle;

/** An identity store's own way to its database. */
export class StoreScope extends SqlAccess {
  readonly outcome: ServerDatabaseHandle["outcome"];
  /** The same object for every store over one owner, unlike `database`: listeners and projections are grouped by it. */
  readonly groupKey: SqlDatabase;
  /** Whether the connection belongs to an owner, who keeps it open when the store closes. */
  readonly borrowed: boolean;
  readonly #repository: ServerRepositoryHandle;

  constructor(source: StoreSource, store: ServerStoreId) {
    const repository = openServerRepository(source, store);
    super(repository.database);
    this.#repository = repository;
    this.outcome = repository.outcome;
    this.borrowed = typeof source !== "string";
    this.groupKey = typeof source === "string" ? repository.database : source.database;
  }

  close(): void {
    this.#repository.close();
  }
}

/** One write of an identity store: a transaction, then the reload of the group's projections, then the notice. */
export function permissionWrite<Result>(
  scope: StoreScope,
  permissions: PermissionReadCache,
  changes: AuthorityChanges,
  action: () => Result,
): Result {
  const result = withPermissionWrite(() => scope.database.transaction(action), permissions);
  changes.emit();
  return result;
}
