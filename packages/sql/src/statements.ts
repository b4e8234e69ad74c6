import type { SqlDatabase, SqlRow, SqlStatement } from "./contract.ts";

const prepared = new WeakMap<SqlDatabase, Map<string, SqlStatement<unknown>>>();

/**
 * The statement of a constant text, compiled at its first use and kept for as long as its database: for stores that
 * are built anew for every request, or over databases that lack some of their tables.
 */
export function preparedOnce<Row = SqlRow>(database: SqlDatabase, sql: string): SqlStatement<Row> {
  let statements = prepared.get(database);
  if (!statements) {
    statements = new Map();
    prepared.set(database, statements);
  }
  let statement = statements.get(sql);
  if (!statement) {
    statement = database.prepare<unknown>(sql);
    statements.set(sql, statement);
  }
  return statement as SqlStatement<Row>;
}

/** A database with its statements by their text: what the parts of a store share that has many of both. */
export class SqlAccess {
  readonly database: SqlDatabase;

  constructor(database: SqlDatabase) {
    this.database = database;
  }

  /** `preparedOnce` for this database. */
  sql<Row = SqlRow>(text: string): SqlStatement<Row> {
    return preparedOnce<Row>(this.database, text);
  }
}
