/** A value that a statement binds or a row holds. Booleans and dates have no column type of their own. */
export type SqlValue = string | number | bigint | null | Uint8Array;

export type SqlRow = Record<string, SqlValue>;

/** Parameters are positional ("?") and bound in the order given. */
export interface SqlStatement<Row = SqlRow> {
  get(...parameters: SqlValue[]): Row | undefined;
  all(...parameters: SqlValue[]): Row[];
  /** Rows as the caller advances. Using the statement again ends the running sequence. */
  iterate(...parameters: SqlValue[]): IterableIterator<Row>;
  run(...parameters: SqlValue[]): SqlChange;
}

export interface SqlChange {
  readonly changes: number;
}

/** The one synchronous interface that every store is written against. */
export interface SqlDatabase {
  /** Compiles the statement anew at each call: a store prepares its statements once and keeps them. */
  prepare<Row = SqlRow>(sql: string): SqlStatement<Row>;
  exec(sql: string): void;
  /** Runs `action` in an immediate transaction, or in a savepoint inside the one that is open. */
  transaction<Result>(action: () => Result): Result;
  readonly inTransaction: boolean;
}

export interface SqlMigration {
  /** Contiguous from 1. */
  readonly version: number;
  readonly name: string;
  readonly sql: string;
}

export class SqlAsyncTransactionError extends Error {
  override readonly name = "SqlAsyncTransactionError";

  constructor() {
    super("SQL transactions must be synchronous");
  }
}

/** Whether the statement touched exactly one row. */
export function changed(result: SqlChange): boolean {
  return result.changes === 1;
}
