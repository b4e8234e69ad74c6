import type { SqlDatabase } from "@quillmoor/sql/contract";
import { SqlAccess } from "@quillmoor/sql/statements";

/** What the rooms of the thread ledger share: all else is in the database, so ledgers may be built per request. */
export class LedgerCore extends SqlAccess {
  /** In ms since the epoch. */
  readonly now: () => number;

  constructor(database: SqlDatabase, now: () => number) {
    super(database);
    this.now = now;
  }
}
