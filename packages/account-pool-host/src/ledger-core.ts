import type { SqlDatabase } from "@quillmoor/sql/contract";
import { SqlAccess } from "@quillmoor/sql/statements";
import { identifier } from "./rules.ts";

/**
 * What the rooms of the ledger share. An operation reads the clock once and hands the time on, so that nothing it
 * writes or tests lies on two sides of a deadline or of a month's end.
 */
export class LedgerCore extends SqlAccess {
  /** In ms since the epoch. */
  readonly now: () => number;

  constructor(database: SqlDatabase, now: () => number) {
    super(database);
    this.now = now;
  }

  transaction<Result>(action: () => Result): Result {
    return this.database.transaction(action);
  }

  audit(actor: string, action: string, subject: string, detail: object, at: number): void {
    this.sql("INSERT INTO gateway_audit (actor, action, subject, detail, at) VALUES (?, ?, ?, ?, ?)").run(
      identifier(actor),
      action,
      subject,
      JSON.stringify(detail),
      at,
    );
  }
}
