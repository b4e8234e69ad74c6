/*
 * Keeps versioned JSON documents in the table `extension_records`, one row for each scope, with
 * optimistic concurrency. A write checks its arguments first, then compares revisions and stores
 * the row in one transaction. Reads and writes take the current row through the same private
 * method, so a malformed row stops both.
 */
import type { SqlDatabase, SqlStatement } from "@quillmoor/sql/contract";
import {
  type ExtensionDataRecord,
  parseDocumentRecord,
  serializeDocumentValue,
  validateDataRevision,
  validateDataScope,
  validateDataVersion,
  validateDocumentTransition,
} from "./document-value.ts";

/**
 * A refused write carries the record that stands, or null when there is none.
 */
type DocumentWriteResult =
  | { readonly updated: true; readonly record: ExtensionDataRecord }
  | { readonly updated: false; readonly record: ExtensionDataRecord | null };

/** One document for each scope. A write names the revision that it read; 0 stands for none. */
export class SqlDocumentStore {
  readonly #database: SqlDatabase;
  readonly #find: SqlStatement<{ revision: number; version: number; value: string }>;
  readonly #put: SqlStatement<never>;

  constructor(database: SqlDatabase) {
    this.#database = database;
    this.#find = database.prepare(`
      SELECT revision, data_version AS version, value_json AS value FROM extension_records WHERE scope = ?`);
    this.#put = database.prepare(`
      INSERT INTO extension_records (scope, revision, data_version, value_json) VALUES (?, ?, ?, ?)
      ON CONFLICT (scope) DO UPDATE
      SET revision = excluded.revision, data_version = excluded.data_version, value_json = excluded.value_json`);
  }

  read(scope: unknown): ExtensionDataRecord | null {
    return this.#read(validateDataScope(scope));
  }

  compareAndSet(scope: unknown, revision: unknown, version: unknown, value: unknown): DocumentWriteResult {
    const checkedScope = validateDataScope(scope);
    const expected = validateDataRevision(revision);
    const newVersion = validateDataVersion(version);
    const text = serializeDocumentValue(value);
    // Reading, comparing and writing share one transaction; otherwise another write could come in
    // between and be overwritten unseen.
    return this.#database.transaction(() => {
      const current = this.#read(checkedScope);
      // A missing record counts as revision 0. If 4 is stored, a write naming 3 ends here, and one
      // naming 4 stores 5.
      if ((current?.revision ?? 0) !== expected) return { updated: false, record: current };
      validateDocumentTransition(current, newVersion);
      this.#put.run(checkedScope, expected + 1, newVersion, text);
      // The value is parsed from the stored text, so it shares no objects with the caller's and
      // equals what a later read gives: -0, for example, comes back as 0.
      return { updated: true, record: { revision: expected + 1, version: newVersion, value: JSON.parse(text) } };
    });
  }

  #read(scope: string): ExtensionDataRecord | null {
    const row = this.#find.get(scope);
    // Without a row the spread is skipped and the parser turns the missing row into null.
    return parseDocumentRecord(row && { ...row, value: JSON.parse(row.value) });
  }
}
