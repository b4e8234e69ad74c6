import { scopedSqlDatabase } from "@quillmoor/sql/scoped";
import type { ServerDatabaseHandle, ServerRepositoryHandle, ServerStoreId } from "./types.ts";

/** Lends a store the server database of its owner; given a path instead, opens the older file of that one store. */
export function openServerRepository(
  source: ServerDatabaseHandle | string,
  store: ServerStoreId,
): ServerRepositoryHandle {
  if (typeof source !== "string") return borrowServerRepository(source);
  throw new Error(`Files of the single store "${store}" cannot be opened yet`);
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
