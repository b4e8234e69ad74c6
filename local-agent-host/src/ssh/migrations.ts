import type { SqlMigration } from "@quillmoor/sql/contract";

/** SQLite keeps the text of a table as it was created. It is compared with this one, so no character may change. */
export const SSH_CONNECTIONS_TABLE = `CREATE TABLE ssh_connections (
  server_id TEXT PRIMARY KEY,
  revision INTEGER NOT NULL,
  config_json TEXT NOT NULL,
  host_key TEXT NOT NULL,
  credential BLOB NOT NULL
) STRICT`;

export const SSH_CONNECTION_MIGRATIONS: readonly SqlMigration[] = [
  { version: 1, name: "ssh-connections", sql: SSH_CONNECTIONS_TABLE },
  { version: 2, name: "ssh-user-version", sql: "PRAGMA user_version = 1" },
];
