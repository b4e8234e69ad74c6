import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { scopedSqlDatabase } from "@quillmoor/sql/scoped";
import { SqliteLifecycleError } from "@quillmoor/sqlite-node/errors";
import { openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { serverLegacyOptions } from "./legacy/migrations.ts";
import { IMPORT_DIRECTORY, SERVER_DATABASE } from "./server-directory.ts";
import type { ServerDatabaseHandle, ServerRepositoryHandle, ServerStoreId } from "./types.ts";

/** Lends a store the server database of its owner; given a path instead, opens the older file of that one store. */
export function openServerRepository(
  source: ServerDatabaseHandle | string,
  store: ServerStoreId,
): ServerRepositoryHandle {
  return typeof source === "string" ? openStoreFile(source, store) : borrowServerRepository(source);
}

/** Each borrower gets a lease of its own; closing it leaves the connection and the other leases alone. */
export function borrowServerRepository(owner: ServerDatabaseHandle): ServerRepositoryHandle {
  const lease = scopedSqlDatabase(owner.database, "Server repository");
  return {
    database: lease.database,
    outcome: owner.outcome,
    ...(owner.location ? { location: owner.location } : {}),
    close: () => lease.close(),
  };
}

function openStoreFile(path: string, store: ServerStoreId): ServerRepositoryHandle {
  if (path !== ":memory:") refuseConsolidatedDirectory(dirname(path));
  const { database: connection, outcome } = openManagedDatabase({ path, ...serverLegacyOptions(store) });
  const location = connection.location();
  return {
    database: nodeSqlDatabase(connection),
    outcome,
    ...(location ? { location } : {}),
    close: () => connection.close(),
  };
}

/** What is written to a file that the server database has taken over would be lost. */
function refuseConsolidatedDirectory(directory: string): void {
  if ([SERVER_DATABASE, IMPORT_DIRECTORY].some((name) => existsSync(join(directory, name)))) {
    throw new SqliteLifecycleError("unsupported-legacy", "Server data is consolidated; use the Server storage owner");
  }
}
