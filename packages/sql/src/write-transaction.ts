import type { SqlDatabase } from "./contract.ts";

/**
 * `database.transaction` for a connection that must not go on when it can't roll back: every later write would run
 * inside the transaction that stayed open, report success, and be lost with the connection. `unrecoverable` makes the
 * error that is raised then.
 */
export function writeTransaction<Result>(
  database: SqlDatabase,
  action: () => Result,
  unrecoverable: (cause: unknown) => Error,
): Result {
  const outermost = !database.inTransaction;
  try {
    return database.transaction(action);
  } catch (error) {
    throw outermost && database.inTransaction ? unrecoverable(error) : error;
  }
}
