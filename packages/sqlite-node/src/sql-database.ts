import type { DatabaseSync } from "node:sqlite";
import { SqlAsyncTransactionError, type SqlDatabase, type SqlStatement } from "@quillmoor/sql/contract";
import { requireSynchronous } from "@quillmoor/sql/synchronous";

const adapters = new WeakMap<DatabaseSync, SqlDatabase>();

/** The connection as a `SqlDatabase`: always the same object for the same connection. */
export function nodeSqlDatabase(connection: DatabaseSync): SqlDatabase {
  let adapter = adapters.get(connection);
  if (!adapter) {
    adapter = new NodeSqlDatabase(connection);
    adapters.set(connection, adapter);
  }
  return adapter;
}

class NodeSqlDatabase implements SqlDatabase {
  readonly #connection: DatabaseSync;

  constructor(connection: DatabaseSync) {
    this.#connection = connection;
  }

  prepare<Row>(sql: string): SqlStatement<Row> {
    return this.#connection.prepare(sql) as unknown as SqlStatement<Row>;
  }

  exec(sql: string): void {
    this.#connection.exec(sql);
  }

  transaction<Result>(action: () => Result): Result {
    return transaction(this.#connection, action);
  }

  get inTransaction(): boolean {
    return this.#connection.isTransaction;
  }
}

/** Counts the savepoints of this thread, over all its connections, so that no name is used twice. */
let savepointSequence = 0;

export function transaction<Result>(connection: DatabaseSync, action: () => Result): Result {
  const savepoint = connection.isTransaction ? `quillmoor_${++savepointSequence}` : null;
  connection.exec(savepoint ? `SAVEPOINT ${savepoint}` : "BEGIN IMMEDIATE");
  try {
    const result = requireSynchronous(action(), () => new SqlAsyncTransactionError());
    connection.exec(savepoint ? `RELEASE ${savepoint}` : "COMMIT");
    return result;
  } catch (error) {
    // SQLite ends the transaction itself on a severe error; then there is nothing left to undo.
    if (connection.isTransaction) {
      connection.exec(savepoint ? `ROLLBACK TO ${savepoint}; RELEASE ${savepoint}` : "ROLLBACK");
    }
    throw error;
  }
}
