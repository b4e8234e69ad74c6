import type { SqlDatabase } from "@quillmoor/sql/contract";
import { SqlAccess } from "@quillmoor/sql/statements";
import { UnsettledMessages } from "./unsettled-messages.ts";

/** What the rooms of the switchboard store share. */
export class SwitchboardCore extends SqlAccess {
  /** In ms since the epoch. */
  readonly now: () => number;
  readonly unsettled: UnsettledMessages;

  constructor(database: SqlDatabase, now: () => number) {
    super(database);
    this.now = now;
    this.unsettled = new UnsettledMessages(database);
  }
}
