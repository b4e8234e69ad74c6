import type { SqlDatabase, SqlValue } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";

/**
 * For what clients ask again and again and no index of the database tells: temporary tables with the answer so far. The
 * step goes on from the last row that they know, since no row of what they follow ever goes. No other connection sees
 * them, and a rollback takes back what they say of rows that it undoes. `inbox/group-unread.ts` is an example: it counts what
 * each member of a group hasn't read.
 */
export function extendRunningTable(
  database: SqlDatabase,
  tables: string,
  step: string,
  ...parameters: SqlValue[]
): void {
  database.exec(tables);
  preparedOnce(database, step).run(...parameters);
}
