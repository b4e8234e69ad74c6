import { type ManagedDatabase, openManagedDatabase } from "../open.ts";
import { OUTSIDE_STORES } from "./outside-stores.ts";

/** Opens the daemon's Host database as its owner would, with what stands in for the owner's schema. */
export function openHostDatabase(path: string): ManagedDatabase {
  const schemaId = "quillmoor-host-state-database";
  return openManagedDatabase({ path, schemaId, migrations: OUTSIDE_STORES[schemaId]! });
}
