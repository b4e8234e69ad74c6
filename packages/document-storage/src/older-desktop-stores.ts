// Each store of the desktop once had a file of its own. One from before the migration ledgers gets its ledger here.
import { resolve } from "node:path";
import { type ManagedDatabase, openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { DESKTOP_STORES } from "./desktop-stores.ts";

export function openUiPreferencesDatabase(path: string): ManagedDatabase {
  return openOlderStore("ui-preferences-store", path === ":memory:" ? path : resolve(path));
}

export function openConnectorConfigurationDatabase(path: string): ManagedDatabase {
  return openOlderStore("connector-configuration-store", path);
}

export function openDocumentDatabase(path: string): ManagedDatabase {
  return openOlderStore("document-storage", path);
}

export function openClientResourcesDatabase(path: string): ManagedDatabase {
  return openOlderStore("client-resources-sqlite", path);
}

function openOlderStore(schemaId: string, path: string): ManagedDatabase {
  return openManagedDatabase({ schemaId, path, migrations: DESKTOP_STORES[schemaId]! });
}
