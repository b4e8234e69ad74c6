import type { SqlDatabase, SqlRow, SqlStatement } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";

/** What the rooms of the thread ledger share: all else is in the database, so ledgers may be built per request. */
export class LedgerCore {
  readonly database: SqlDatabase;
  /** In ms since the epoch. */
  readonly now: () => number;

  constructor(database: SqlDatabase, now: () => number) {
    this.database = database;
    this.now = now;
  }

  sql<Row = SqlRow>(text: string): SqlStatement<Row> {
    return preparedOnce(this.database, text);
  }
}
