/*
 * Keeps a single JSON document in one table row and guards it with a revision number. A save is
 * checked for size and shape first, then compared and written inside one transaction, which reads
 * the current record through the same method that callers use to load. A save that names an
 * outdated revision changes nothing and returns the record that is there.
 */
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { SqlDatabase, SqlStatement } from "@quillmoor/sql/contract";
import type { ManagedDatabase } from "@quillmoor/sqlite-node/open";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import {
  type ConnectorConfiguration,
  emptyConnectorConfiguration,
  parseConnectorConfiguration,
} from "@quillmoor/workbench-runtime/connector-configuration";
import { writtenLength } from "../bridge/written-length.ts";

/**
 * Compared with the length of a JavaScript string, so it counts UTF-16 units and not bytes.
 */
const MAX_VALUE_LENGTH = 1_048_576;

export interface ConnectorConfigurationRecord {
  /** 0 as long as nothing was saved. */
  readonly revision: number;
  readonly value: ConnectorConfiguration;
}

interface ConnectorConfigurationWriteResult {
  readonly updated: boolean;
  /** The new record, or the one that stands in the way. */
  readonly record: ConnectorConfigurationRecord;
}

/** The one document about the connectors of all hosts. A write names the revision that it read. */
export class DesktopConnectorConfigurationStore {
  readonly #database: SqlDatabase;
  readonly #find: SqlStatement<{ revision: number; value: string }>;
  readonly #put: SqlStatement<never>;

  constructor({ database }: ManagedDatabase) {
    this.#database = nodeSqlDatabase(database);
    // The id is always 1, here and in the insert below, which keeps the table at one row.
    this.#find = this.#database.prepare("SELECT revision, value FROM connector_configuration WHERE id = 1");
    this.#put = this.#database.prepare(`
      INSERT INTO connector_configuration (id, revision, value) VALUES (1, ?, ?)
      ON CONFLICT (id) DO UPDATE SET revision = excluded.revision, value = excluded.value`);
  }

  load(): ConnectorConfigurationRecord {
    const row = this.#find.get();
    // The stored text is parsed by the same rules as new input, so a row that breaks them makes
    // loading throw.
    return row
      ? { revision: row.revision, value: parseConnectorConfiguration(JSON.parse(row.value)) }
      : { revision: 0, value: emptyConnectorConfiguration };
  }

  compareAndSet(expected: unknown, input: unknown): ConnectorConfigurationWriteResult {
    if (!isWholeNumber(expected) || !isShort(input)) throw new TypeError("Invalid Connector configuration write");
    // Done before the transaction begins, so bad input takes no lock. What is stored and returned
    // is the parsed value, not the input.
    const value = parseConnectorConfiguration(input);
    return this.#database.transaction(() => {
      // Read inside the transaction, so that the comparison and the write belong together. With no
      // row the revision is 0: a first save naming 0 stores 1, and a second one naming 0 is turned
      // down.
      const current = this.load();
      if (current.revision !== expected) return { updated: false, record: current };
      const record = { revision: expected + 1, value };
      this.#put.run(record.revision, JSON.stringify(value));
      return { updated: true, record };
    });
  }
}

function isShort(value: unknown): boolean {
  try {
    // Measured before the text is made, since a small value that repeats its parts can have a text
    // too large to build.
    if (writtenLength(value) > MAX_VALUE_LENGTH) return false;
    // JSON.stringify returns undefined for undefined, a function or a symbol, which the annotation
    // brings back into the type.
    const text: string | undefined = JSON.stringify(value);
    return text !== undefined && text.length <= MAX_VALUE_LENGTH;
  } catch {
    // A big integer has no text, nor have lists in one another by the thousand.
    return false;
  }
}
