import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { changed, type SqlDatabase } from "@quillmoor/sql/contract";

export type ModelSelection = Readonly<Record<string, unknown>>;

/** The model selection that an actor chose as default on a host. Revision 0 stands for "none stored". */
export interface AccountModelDefaults {
  readonly revision: number;
  readonly selection: ModelSelection | null;
}

const FORMAT = 1;
const MAX_SELECTION_LENGTH = 4096;

export function accountModelDefaultsMethods(database: SqlDatabase, now: () => number = Date.now) {
  const find = database.prepare<{ revision: number; format: number; selection: string }>(
    "SELECT revision, format, selection FROM account_model_defaults WHERE actor_id = ? AND host_id = ?",
  );
  const insert = database.prepare(`
    INSERT INTO account_model_defaults (actor_id, host_id, revision, format, selection, updated_at)
    VALUES (?, ?, 1, ${FORMAT}, ?, ?)
    ON CONFLICT (actor_id, host_id) DO NOTHING`);
  const replace = database.prepare(`
    UPDATE account_model_defaults SET revision = revision + 1, selection = ?, updated_at = ?
    WHERE actor_id = ? AND host_id = ? AND revision = ? AND format = ${FORMAT}`);

  function read(actorId: string, hostId: string): AccountModelDefaults {
    const row = find.get(actorId, hostId);
    if (!row) return { revision: 0, selection: null };
    if (row.format !== FORMAT) throw new Error("Unsupported model defaults format");
    return { revision: row.revision, selection: JSON.parse(row.selection) };
  }

  return {
    readAccountModelDefaults(actorId: string, hostId: string): AccountModelDefaults {
      requireKey(actorId, hostId);
      return read(actorId, hostId);
    },

    /** Writes over nothing but the revision that the caller read. The record says which one to retry with. */
    compareAndSetAccountModelDefaults(
      actorId: string,
      hostId: string,
      readRevision: number,
      selection: ModelSelection,
    ): { readonly updated: boolean; readonly record: AccountModelDefaults } {
      requireKey(actorId, hostId);
      if (!isWholeNumber(readRevision)) throw new Error("Invalid model defaults revision");
      const text = selectionText(selection);
      // Defaults of a later format are refused before anything is written.
      read(actorId, hostId);
      const written =
        readRevision === 0
          ? insert.run(actorId, hostId, text, now())
          : replace.run(text, now(), actorId, hostId, readRevision);
      return { updated: changed(written), record: read(actorId, hostId) };
    },
  };
}

function requireKey(actorId: unknown, hostId: unknown): void {
  if (!isText(actorId, { max: 512 })) throw new Error("Invalid model defaults Actor");
  if (!isText(hostId, { max: 512, blank: false })) throw new Error("Invalid model defaults Host");
}

function selectionText(selection: unknown): string {
  // The text tells for sure: a date is an object too, until it is written down.
  const text = JSON.stringify(selection) ?? "";
  if (!text.startsWith("{") || text.length > MAX_SELECTION_LENGTH) throw new Error("Invalid model selection");
  return text;
}
