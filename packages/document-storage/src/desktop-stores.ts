/*
 * Holds the SQL text of the desktop's tables and arranges it into migrations by schema id. The
 * first store joins all five tables into one script, while the other four create one table each
 * from the same constants, so an edit to a shared constant changes two stores at once.
 */
import type { SqlMigration } from "@quillmoor/sql/contract";

const UI_PREFERENCES = `CREATE TABLE ui_preferences (
  key TEXT PRIMARY KEY NOT NULL,
  value_json TEXT NOT NULL,
  revision INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
) STRICT`;

/**
 * The primary key and the check together allow at most one row, the one with id 1.
 */
const CONNECTOR_CONFIGURATION =
  "CREATE TABLE connector_configuration (id INTEGER PRIMARY KEY CHECK(id=1), revision INTEGER NOT NULL, value TEXT NOT NULL) STRICT";

const EXTENSION_RECORDS =
  "CREATE TABLE extension_records (scope TEXT PRIMARY KEY NOT NULL, revision INTEGER NOT NULL, data_version INTEGER NOT NULL, value_json TEXT NOT NULL) STRICT";

/**
 * This text ends in its own semicolon, unlike the others, so the joined script adds just a newline
 * after it. The index fits the eviction in `SqliteClientResources`, which picks remote rows by
 * `saved_at`.
 */
const CLIENT_RESOURCES = `CREATE TABLE client_resources (
  identity TEXT PRIMARY KEY NOT NULL, namespace TEXT NOT NULL, authority TEXT NOT NULL,
  revision INTEGER NOT NULL, version INTEGER NOT NULL, saved_at INTEGER NOT NULL, value_json TEXT NOT NULL
) STRICT;
CREATE INDEX client_resources_remote ON client_resources(authority, saved_at);`;

const IMPORTS = `CREATE TABLE desktop_client_imports (
  source TEXT PRIMARY KEY NOT NULL, row_count INTEGER NOT NULL, digest TEXT NOT NULL, imported_at INTEGER NOT NULL
) STRICT`;

/** The desktop's database, and the four older files that it takes in. These texts are published: they stay to the byte. */
export const DESKTOP_STORES: Readonly<Record<string, readonly SqlMigration[]>> = {
  "desktop-client": [
    {
      version: 1,
      name: "desktop-client",
      sql: `${UI_PREFERENCES};\n${CONNECTOR_CONFIGURATION};\n${EXTENSION_RECORDS};\n${CLIENT_RESOURCES}\n${IMPORTS}`,
    },
  ],
  "ui-preferences-store": [{ version: 1, name: "ui-preferences", sql: UI_PREFERENCES }],
  "connector-configuration-store": [{ version: 1, name: "connector-configuration", sql: CONNECTOR_CONFIGURATION }],
  "document-storage": [{ version: 1, name: "extension-records", sql: EXTENSION_RECORDS }],
  "client-resources-sqlite": [{ version: 1, name: "client-resources", sql: CLIENT_RESOURCES }],
};
