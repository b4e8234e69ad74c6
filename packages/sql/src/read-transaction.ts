import type { SqlDatabase } from "./contract.ts";

/**
 * Runs an action that writes nothing but temporary tables. It sees one state of the database throughout, and neither
 * waits for writers nor keeps them waiting. Inside an open transaction it is a part of that.
 */
export function readTransaction<Result>(database: SqlDatabase, action: () => Result): Result {
  if (database.inTransaction) return action();
  database.exec("BEGIN");
  try {
    const result = action();
    database.exec("COMMIT");
    return result;
  } catch (error) {
    if (database.inTransaction) database.exec("ROLLBACK");
    throw error;
  }
}
