import type { DatabaseSync } from "node:sqlite";
import { sha256Hex } from "@quillmoor/encoding/digests";
import type { MigrationRecord } from "@quillmoor/sql/migrations";
import { SqliteLifecycleError } from "./errors.ts";
import { hasLedger, recordMigration } from "./migrations.ts";
import { transaction } from "./sql-database.ts";

const RETIRED_PREFIX = "retired-into:";

const TARGET = /^[A-Za-z0-9._-]{1,128}$/;

/**
 * Marks a store whose data another store has taken over. The file stays for manual recovery, but the ledger row
 * beyond the owner's chain keeps its old owner from opening it ever again.
 */
export function retireManagedDatabase(connection: DatabaseSync, into: string): void {
  if (!TARGET.test(into)) throw new SqliteLifecycleError("history-mismatch", "Invalid retirement target");
  transaction(connection, () => {
    if (!hasLedger(connection)) {
      throw new SqliteLifecycleError("history-mismatch", "Only a ledgered database can be retired");
    }
    const last = lastRecord(connection);
    const current = targetOf(last);
    if (current === into) return;
    if (current !== null) {
      throw new SqliteLifecycleError("history-mismatch", "Database was already retired into another database");
    }
    const name = RETIRED_PREFIX + into;
    recordMigration(connection, { version: (last?.version ?? 0) + 1, name, checksum: sha256Hex(name) });
  });
}

/** The store that took the data over; null for a store in use. */
export function retiredInto(connection: DatabaseSync): string | null {
  return hasLedger(connection) ? targetOf(lastRecord(connection)) : null;
}

type LastRecord = Pick<MigrationRecord, "version" | "name">;

function lastRecord(connection: DatabaseSync): LastRecord | undefined {
  return connection.prepare("SELECT version, name FROM schema_migrations ORDER BY version DESC LIMIT 1").get() as
    | LastRecord
    | undefined;
}

function targetOf(last: LastRecord | undefined): string | null {
  return last?.name.startsWith(RETIRED_PREFIX) ? last.name.slice(RETIRED_PREFIX.length) : null;
}
