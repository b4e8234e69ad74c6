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
