import { isAbsolute } from "node:path";
import { openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { ModelGatewayError } from "./gateway-error.ts";
import { MODEL_GATEWAY_MIGRATIONS } from "./migrations.ts";
import { ModelGatewayStore } from "./model-gateway-store.ts";
import type { ModelGatewayStorage } from "./records.ts";

/** Opens the store's file, creating or migrating it when needed. Several openers may share it. */
export function openModelGatewayDatabase(path: string): ModelGatewayStorage {
  if (path !== ":memory:" && !isAbsolute(path)) throw new ModelGatewayError("gateway_path_must_be_absolute", 503);
  const { database, outcome } = openManagedDatabase({
    path,
    schemaId: "model-gateway",
    migrations: MODEL_GATEWAY_MIGRATIONS,
    legacyPolicy: "reject",
  });
  return { database: nodeSqlDatabase(database), outcome, close: () => database.close() };
}

/** The ledger over a file, or over a storage that is open already. */
export function openModelGatewayStore(source: string | ModelGatewayStorage, now?: () => number): ModelGatewayStore {
  return new ModelGatewayStore(typeof source === "string" ? openModelGatewayDatabase(source) : source, now);
}
