/*
 * Keeps preferences as JSON texts in the `ui_preferences` table, one row for a key, with a
 * revision that grows by one at each write. Input arrives as `unknown` and passes the check
 * functions at the end before it reaches a statement. `compareAndSet` then reads the stored
 * revision and writes within one transaction, so a writer with an outdated revision gets the
 * current one back instead of overwriting the row.
 */
import { utf8ByteLength } from "@quillmoor/encoding/digests";
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { SqlDatabase, SqlStatement } from "@quillmoor/sql/contract";
import type { ManagedDatabase } from "@quillmoor/sqlite-node/open";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { UI_PREFERENCE_KEYS, type UiPreferenceKey } from "@quillmoor/ui-preferences/definitions";
import type { UiPreferenceRecord, UiPreferenceWriteResult } from "@quillmoor/ui-preferences/records";

/**
 * Typed as a set of `unknown` so that `has` accepts a value that hasn't been checked yet.
 */
const ALLOWED_KEYS: ReadonlySet<unknown> = new Set(UI_PREFERENCE_KEYS);
const MAX_VALUE_BYTES = 65_536;

/** What the workbench remembers of its looks and choices. A write names the revision that it read; 0 stands for none. */
export class DesktopUiPreferenceStore {
  readonly #database: SqlDatabase;
  readonly #find: SqlStatement<UiPreferenceRecord>;
  readonly #put: SqlStatement<never>;

  /**
   * Takes a database that is already open and doesn't close it; that stays with the caller.
   */
  constructor({ database }: ManagedDatabase) {
    this.#database = nodeSqlDatabase(database);
    this.#find = this.#database.prepare(`
      SELECT key, value_json AS valueJson, revision, updated_at AS updatedAt FROM ui_preferences WHERE key = ?`);
    // The upsert itself compares no revisions. It relies on `compareAndSet` having done so in the
    // same transaction.
    this.#put = this.#database.prepare(`
      INSERT INTO ui_preferences (key, value_json, revision, updated_at) VALUES (?, ?, ?, ?)
      ON CONFLICT (key) DO UPDATE
      SET value_json = excluded.value_json, revision = excluded.revision, updated_at = excluded.updated_at`);
  }

  load(key: unknown): UiPreferenceRecord | null {
    const record = this.#find.get(preferenceKey(key));
    return record ? Object.freeze({ ...record }) : null;
  }

  /**
   * A bad argument throws before the transaction starts; an outdated revision is no error but a
   * `conflict` result.
   */
  compareAndSet(key: unknown, expectedRevision: unknown, valueJson: unknown): UiPreferenceWriteResult {
    const checkedKey = preferenceKey(key);
    const expected = revisionValue(expectedRevision);
    const text = jsonValue(valueJson);
    return this.#database.transaction(() => {
      // A missing row counts as revision 0. The first write stores 1, so 0 can't be mistaken for a
      // row written here.
      const stored = this.#find.get(checkedKey)?.revision ?? 0;
      // If the row is at 1 and the caller expects 0, nothing is written and the answer is revision
      // 1, with which the caller can try again after a new read.
      if (stored !== expected) return { outcome: "conflict", revision: stored };
      const record = { key: checkedKey, valueJson: text, revision: stored + 1, updatedAt: Date.now() };
      this.#put.run(record.key, record.valueJson, record.revision, record.updatedAt);
      return { outcome: "updated", record: Object.freeze(record) };
    });
  }
}

function preferenceKey(value: unknown): UiPreferenceKey {
  if (!ALLOWED_KEYS.has(value)) throw new TypeError("Invalid UI preference key");
  return value as UiPreferenceKey;
}

function revisionValue(value: unknown): number {
  if (!isWholeNumber(value)) throw new TypeError("Invalid UI preference revision");
  return value;
}

/** Any JSON text: what a preference may hold is for those who read it. */
function jsonValue(value: unknown): string {
  // The type is checked first because the byte count needs a string, and the size before the
  // parse, so an overlong text is never parsed.
  if (typeof value !== "string" || utf8ByteLength(value) > MAX_VALUE_BYTES) {
    throw new TypeError("Invalid UI preference value");
  }
  // Parsed only to see whether it throws, which it does with a SyntaxError; the result is dropped
  // and the original text is stored.
  JSON.parse(value);
  return value;
}
