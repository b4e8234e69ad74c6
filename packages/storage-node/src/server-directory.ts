import { join } from "node:path";
import type { ServerStoreId } from "./types.ts";

/** The one database of a server directory. */
export const SERVER_DATABASE = "quillmoor-server.sqlite";

/** Held by whoever owns the directory. */
export const SERVER_LOCK = "server.lock";

/** Says that the directory has its database, and keeps what the import of the older files leaves behind. */
export const IMPORT_DIRECTORY = ".server-import";

/** Where a store kept its rows before the directory had its database. */
export function legacyFile(directory: string, store: ServerStoreId): string {
  return join(directory, `${store}.sqlite`);
}
