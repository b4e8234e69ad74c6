import type { DatabaseSync } from "node:sqlite";
import type { SqlMigration } from "@quillmoor/sql/contract";
import { openConnection } from "./connection.ts";
import { SqliteLifecycleError } from "./errors.ts";

export interface SchemaObject {
  readonly type: string;
  readonly name: string;
  readonly sql: string;
}

/** Raises to refuse the schema of a connection. */
export type SchemaValidator = (connection: DatabaseSync) => void;

/** An owner's own way from a database that predates the ledger to the schema it expects. */
export interface LegacyMigration {
  accepts(fingerprint: string, objects: readonly SchemaObject[]): boolean;
  migrate(connection: DatabaseSync): void;
}

/** Every table, index, view and trigger except SQLite's own and the ledger, by type and name. */
export function schemaObjects(connection: DatabaseSync): SchemaObject[] {
  return connection
    .prepare(
      `SELECT type, name, sql FROM sqlite_master
       WHERE name NOT LIKE 'sqlite\\_%' ESCAPE '\\' AND name!='schema_migrations' ORDER BY type, name`,
    )
    .all() as unknown as SchemaObject[];
}

/** Drops what says nothing about the object: "IF NOT EXISTS" and the white space outside quotes. */
export function normalizeDefinition(sql: string): string {
  return sql
    .replace(/^CREATE (TABLE|INDEX) IF NOT EXISTS /i, "CREATE $1 ")
    .replace(/('[^']*'|"[^"]*")|\s+/g, (_, quoted?: string) => quoted ?? "");
}

function sameDefinition(left: SchemaObject, right: SchemaObject): boolean {
  return (
    left.type === right.type &&
    left.name === right.name &&
    (left.sql === right.sql || normalizeDefinition(left.sql) === normalizeDefinition(right.sql))
  );
}

/** The SQL of a whole chain as one script. */
export function joinMigrations(migrations: readonly SqlMigration[]): string {
  return migrations.map((migration) => migration.sql).join(";\n");
}

/** Runs a script on an empty database in memory and returns what `read` finds there. */
export function replay<Result>(sql: string, read: (connection: DatabaseSync) => Result): Result {
  const connection = openConnection(":memory:");
  try {
    connection.exec(sql);
    return read(connection);
  } finally {
    connection.close();
  }
}

const expectedObjects = new Map<string, readonly SchemaObject[]>();

/** What a script creates depends on its text alone, so each text is replayed once. */
function objectsOf(sql: string): readonly SchemaObject[] {
  let objects = expectedObjects.get(sql);
  if (!objects) {
    objects = replay(sql, schemaObjects);
    expectedObjects.set(sql, objects);
  }
  return objects;
}

/** Refuses a schema that differs from the one that the script creates. `select` narrows both sides by name. */
export function createSchemaValidator(
  sql: string,
  { select = () => true }: { readonly select?: (name: string) => boolean } = {},
): SchemaValidator {
  return (connection) => {
    const expected = objectsOf(sql).filter((object) => select(object.name));
    const found = schemaObjects(connection).filter((object) => select(object.name));
    if (found.length !== expected.length || !found.every((object, index) => sameDefinition(object, expected[index]!))) {
      throw new SqliteLifecycleError("history-mismatch", "Database schema does not match its owner migrations");
    }
  };
}

/** `createSchemaValidator` for what the whole chain creates. */
export function chainValidator(chain: readonly SqlMigration[]): SchemaValidator {
  return createSchemaValidator(joinMigrations(chain));
}

/**
 * Takes over a database that holds some of the script's objects, each just as the script defines it, and adds the rest.
 * The script writes "CREATE TABLE " and "CREATE INDEX " in capitals and without "IF NOT EXISTS".
 */
export function createMissingLegacyObjects(sql: string): LegacyMigration {
  return {
    accepts(_fingerprint, objects) {
      const targets = new Map(objectsOf(sql).map((target) => [`${target.type} ${target.name}`, target]));
      return (
        objects.length > 0 &&
        objects.every((object) => {
          const target = targets.get(`${object.type} ${object.name}`);
          return target !== undefined && sameDefinition(object, target);
        })
      );
    },
    migrate(connection) {
      connection.exec(sql.replace(/CREATE (TABLE|INDEX) /g, "CREATE $1 IF NOT EXISTS "));
    },
  };
}
