/*
 * Executes one family migration while a SQLite authorizer refuses what the family does not own.
 * SQLite asks the authorizer as it compiles each statement, so earlier statements of the same text
 * may already have run when a later one is refused. Undoing those is left to a transaction around
 * the call.
 */
import { constants, type DatabaseSync } from "node:sqlite";
import type { SqlMigration } from "@quillmoor/sql/contract";
import { SqliteLifecycleError } from "@quillmoor/sqlite-node/errors";
import type { ServerExtensionFamily } from "../types.ts";
import { ownsObject } from "./object-owners.ts";

type Authorizer = NonNullable<Parameters<DatabaseSync["setAuthorizer"]>[0]>;

/** SQLite writes these itself while it creates, alters and drops tables. */
const SCHEMA_TABLES = new Set(["sqlite_master", "sqlite_schema", "sqlite_sequence"]);

/**
 * These only report. The names are in lower case because the lookup below lowers the name that it
 * is given.
 */
const READING_PRAGMAS = new Set([
  "quick_check",
  "integrity_check",
  "table_info",
  "table_xinfo",
  "index_list",
  "index_info",
  "index_xinfo",
  "foreign_key_list",
]);

/** Lets a family read everything, and create, change and drop only what carries its prefix. */
export function familyAuthorizer(family: ServerExtensionFamily): Authorizer {
  const owns = (name: string | null) => name !== null && ownsObject(family, name);
  // What first and second mean depends on the action: for an index they are the index and its
  // table, for an insert first is the table.
  const allows = (action: number, first: string | null, second: string | null): boolean => {
    switch (action) {
      case constants.SQLITE_READ:
      case constants.SQLITE_SELECT:
      case constants.SQLITE_FUNCTION:
      case constants.SQLITE_RECURSIVE:
        return true;
      case constants.SQLITE_CREATE_TABLE:
      case constants.SQLITE_DROP_TABLE:
      case constants.SQLITE_REINDEX:
        return owns(first);
      case constants.SQLITE_CREATE_INDEX:
      case constants.SQLITE_DROP_INDEX:
        // SQLite itself names the indexes behind PRIMARY KEY and UNIQUE, so for those the owner of
        // the table decides alone.
        return (owns(first) || first?.startsWith("sqlite_autoindex_") === true) && owns(second);
      case constants.SQLITE_ALTER_TABLE:
        // Here the first argument is the database and the last one is missing.
        return first === "main" && owns(second);
      case constants.SQLITE_INSERT:
      case constants.SQLITE_UPDATE:
      case constants.SQLITE_DELETE:
        return owns(first) || SCHEMA_TABLES.has(first ?? "");
      case constants.SQLITE_PRAGMA:
        return READING_PRAGMAS.has(first?.toLowerCase() ?? "");
      // Whatever is not listed is refused, including views, triggers, ATTACH and transaction
      // control. A COMMIT in a migration would otherwise end the transaction that its caller
      // opened.
      default:
        return false;
    }
  };
  // Some actions, such as a plain SELECT, come without a database name. Temporary and attached
  // databases have other names and are refused whatever the object is called.
  return (action, first, second, database) =>
    (database === null || database === "main") && allows(action, first, second)
      ? constants.SQLITE_OK
      : constants.SQLITE_DENY;
}

export function execAsFamily(connection: DatabaseSync, family: ServerExtensionFamily, migration: SqlMigration): void {
  connection.setAuthorizer(familyAuthorizer(family));
  try {
    connection.exec(migration.sql);
  } catch (error) {
    // Other failures, such as a missing column, pass through unchanged.
    if (!(error instanceof Error) || !/not authorized/i.test(error.message)) throw error;
    throw new SqliteLifecycleError(
      "migration-failed",
      `Server extension family ${family.id} migration ${migration.version} touches an object it does not own`,
      error,
    );
  } finally {
    // This must happen after a failure too: an authorizer left behind would refuse the
    // connection's later work on the core and the ledgers.
    connection.setAuthorizer(null);
  }
}
