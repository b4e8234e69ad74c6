/// <reference lib="es2026.json" />
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import type { DatabaseSync, SQLOutputValue } from "node:sqlite";
import { DESKTOP_STORES } from "@quillmoor/document-storage/desktop-stores";
import {
  openClientResourcesDatabase,
  openConnectorConfigurationDatabase,
  openDocumentDatabase,
  openUiPreferencesDatabase,
} from "@quillmoor/document-storage/older-desktop-stores";
import { WRITING_REFUSALS } from "@quillmoor/private-files/writing-failure";
import { isDamage, SqliteLifecycleError } from "@quillmoor/sqlite-node/errors";
import { type ManagedDatabase, openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { retireManagedDatabase } from "@quillmoor/sqlite-node/retirement";
import { transaction } from "@quillmoor/sqlite-node/sql-database";

/** What the desktop keeps in tables, in the profile directory. */
const DESKTOP_CLIENT_DATABASE = "quillmoor-desktop.sqlite";

interface LegacySource {
  readonly file: string;
  readonly table: string;
  /** The first one orders the rows. */
  readonly columns: readonly string[];
  readonly open: (path: string) => ManagedDatabase;
}

/** The files that the desktop's stores had before they shared one, in the order of their import. */
export const LEGACY_DESKTOP_CLIENT_SOURCES: readonly LegacySource[] = [
  {
    file: "quillmoor-ui.sqlite",
    table: "ui_preferences",
    columns: ["key", "value_json", "revision", "updated_at"],
    open: openUiPreferencesDatabase,
  },
  {
    file: "quillmoor-connectors.sqlite",
    table: "connector_configuration",
    columns: ["id", "revision", "value"],
    open: openConnectorConfigurationDatabase,
  },
  {
    file: "quillmoor-extensions.sqlite",
    table: "extension_records",
    columns: ["scope", "revision", "data_version", "value_json"],
    open: openDocumentDatabase,
  },
  {
    file: "quillmoor-client-resources.sqlite",
    table: "client_resources",
    columns: ["identity", "namespace", "authority", "revision", "version", "saved_at", "value_json"],
    open: openClientResourcesDatabase,
  },
];

/** Opens the database with all that the older files held. The connection is lent to the stores; its opener closes it. */
export function openDesktopClientStorage(directory: string): ManagedDatabase {
  const client = namingFile(join(directory, DESKTOP_CLIENT_DATABASE), () => openDesktopClientDatabase(directory));
  try {
    importLegacyDesktopClientStorage(directory, client.database);
    return client;
  } catch (error) {
    client.database.close();
    throw error;
  }
}

export function openDesktopClientDatabase(directory: string): ManagedDatabase {
  return openManagedDatabase({
    schemaId: "desktop-client",
    path: join(directory, DESKTOP_CLIENT_DATABASE),
    migrations: DESKTOP_STORES["desktop-client"]!,
    legacyPolicy: "reject",
  });
}

/** Takes in each older file once. The files stay for manual recovery, but their own stores can't open them any more. */
function importLegacyDesktopClientStorage(directory: string, target: DatabaseSync): void {
  for (const source of LEGACY_DESKTOP_CLIENT_SOURCES) {
    const path = join(directory, source.file);
    // Looked at first, because opening it would create it.
    if (existsSync(path)) namingFile(path, () => importSource(path, source, target));
  }
}

function importSource(path: string, source: LegacySource, target: DatabaseSync): void {
  const older = openUnlessRetired(path, source, target);
  if (!older) return;
  try {
    transaction(target, () => copyRows(older, source, target));
    // A stop right before this line leaves a file whose receipt the next start finds.
    retireManagedDatabase(older, DESKTOP_CLIENT_DATABASE);
  } finally {
    older.close();
  }
}

function openUnlessRetired(path: string, { file, open }: LegacySource, target: DatabaseSync): DatabaseSync | null {
  try {
    return open(path).database;
  } catch (error) {
    const retired = error instanceof SqliteLifecycleError && error.kind === "newer-schema";
    if (retired && importedDigest(target, file) !== null) return null;
    throw error;
  }
}

/** Never holds more than a row: people have kept more drafts than a text, or the memory, can take. */
function copyRows(older: DatabaseSync, source: LegacySource, target: DatabaseSync): void {
  const { file, table, columns } = source;
  const select = older.prepare(`SELECT ${columns.join(", ")} FROM ${table} ORDER BY ${columns[0]}`);
  select.setReadBigInts(true);
  const imported = importedDigest(target, file);
  if (imported !== null) {
    if (digestOf(select.iterate()) === imported) return;
    const message = `${file} changed after it was imported; both files are kept for manual recovery`;
    throw new SqliteLifecycleError("history-mismatch", message);
  }
  if (target.prepare(`SELECT 1 FROM ${table} LIMIT 1`).get()) {
    const message = `Desktop client storage already holds ${table}; ${file} was not merged`;
    throw new SqliteLifecycleError("history-mismatch", message);
  }
  const insert = target.prepare(
    `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")})`,
  );
  let count = 0;
  const digest = digestOf(select.iterate(), (row) => {
    insert.run(...columns.map((column) => row[column]!));
    count += 1;
  });
  target
    .prepare("INSERT INTO desktop_client_imports (source, row_count, digest, imported_at) VALUES (?, ?, ?, ?)")
    .run(file, count, digest, Date.now());
}

/** Null for a file that was never imported. */
function importedDigest(target: DatabaseSync, file: string): string | null {
  const receipt = target.prepare("SELECT digest FROM desktop_client_imports WHERE source = ?").get(file);
  return receipt ? (receipt.digest as string) : null;
}

type Row = Record<string, SQLOutputValue>;

/** The digest of the rows as one JSON list. Each is handed on as it comes by. */
function digestOf(rows: Iterable<Row>, take: (row: Row) => void = () => {}): string {
  const exact = (_name: string, value: unknown) => (typeof value === "bigint" ? JSON.rawJSON(String(value)) : value);
  const hash = createHash("sha256").update("[");
  let separator = "";
  for (const row of rows) {
    hash.update(separator + JSON.stringify(row, exact));
    separator = ",";
    take(row);
  }
  return hash.update("]").digest("hex");
}

/** A failure of the store kernel names no file. */
function namingFile<Result>(path: string, action: () => Result): Result {
  try {
    return action();
  } catch (error) {
    throw Object.assign(error as Error, { path });
  }
}

/** Why a file has kept the database from being opened, and what a person can do about it. */
export function explainStorageFailure(path: string, { kind, message, cause }: SqliteLifecycleError): string {
  const { code = "", message: reason = message } = (cause ?? {}) as Partial<NodeJS.ErrnoException>;
  const failure = `Quillmoor can't open ${path}`;
  if (code in WRITING_REFUSALS) return `${failure}: ${WRITING_REFUSALS[code]}.`;
  if (kind === "busy") return `${failure}: another program uses it.`;
  // The marks in the older files look like that, too.
  const isNewer = kind === "newer-schema" && basename(path) === DESKTOP_CLIENT_DATABASE;
  if (isNewer) return `${failure}: a newer Quillmoor has written it. Start that one.`;
  // A new one doesn't begin while the journal or a backup of the old one is there.
  const remedy = `Put back a copy of it, or move ${basename(path)}* away to start without the drafts and settings in it.`;
  return `${failure}: ${isDamage(cause) ? "it is damaged" : reason}. ${remedy}`;
}
