import type { SqlDatabase, SqlStatement } from "@quillmoor/sql/contract";
import { TERMINAL } from "./message-states.ts";

/**
 * The temporary table `unsettled_messages`: each message in no terminal state, by its row, with its state and the
 * deadline of its reply. In the journal these stand behind long texts and have no index, and every incoming message
 * asks for them.
 */
export class UnsettledMessages {
  readonly #database: SqlDatabase;
  readonly #foreignWrites: SqlStatement<{ data_version: number }>;
  #seen: number | undefined;

  constructor(database: SqlDatabase) {
    this.#database = database;
    database.exec(`
      CREATE TEMP TABLE unsettled_messages (message INTEGER PRIMARY KEY, state TEXT NOT NULL, deadline INTEGER) STRICT;
      CREATE TEMP TRIGGER im_message_added AFTER INSERT ON main.im_messages BEGIN
        INSERT OR REPLACE INTO unsettled_messages VALUES (NEW.rowid, NEW.state, NEW.reply_expires_at);
      END;
      CREATE TEMP TRIGGER im_message_changed AFTER UPDATE OF state, reply_expires_at ON main.im_messages BEGIN
        DELETE FROM unsettled_messages WHERE message = NEW.rowid;
        INSERT INTO unsettled_messages
          SELECT NEW.rowid, NEW.state, NEW.reply_expires_at WHERE NEW.state NOT IN (${TERMINAL});
      END;`);
    this.#foreignWrites = database.prepare("PRAGMA data_version");
  }

  /** Takes in what other connections wrote, which fires no trigger here: an old daemon may still be closing. */
  refresh(): void {
    const version = this.#foreignWrites.get()!.data_version;
    if (version === this.#seen) return;
    this.#database.exec(`
      DELETE FROM unsettled_messages;
      INSERT INTO unsettled_messages
        SELECT rowid, state, reply_expires_at FROM im_messages WHERE state NOT IN (${TERMINAL});`);
    this.#seen = version;
  }
}
