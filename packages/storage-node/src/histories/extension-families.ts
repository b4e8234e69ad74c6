/*
 * Brings the tables of extension families up to date beside the core and records their migrations
 * in a ledger of their own. A run reads the ledger, makes a backup if anything is pending,
 * migrates each pending family and then checks ledger and schema again. Apart from that,
 * verifyExtensionFamilies replays all chains on an empty database to find conflicts of ownership
 * between the histories themselves. Both paths execute family SQL through execAsFamily, and both
 * remember finished work by the identity of the composition object.
 */
import type { DatabaseSync } from "node:sqlite";
import type { SqlMigration } from "@quillmoor/sql/contract";
import {
  type FamilyRefusal,
  migrationFamilyLedger,
  migrationFamilyLedgerSql,
  readSqlMigrationFamilyLedger,
} from "@quillmoor/sql/families";
import type { PreparedMigration } from "@quillmoor/sql/migrations";
import { SqliteLifecycleError } from "@quillmoor/sqlite-node/errors";
import { prepareMigrations } from "@quillmoor/sqlite-node/migrations";
import { joinMigrations, replay } from "@quillmoor/sqlite-node/schema";
import { nodeSqlDatabase, transaction } from "@quillmoor/sqlite-node/sql-database";
import type { ServerExtensionFamily, ServerMigrationComposition } from "../types.ts";
import { execAsFamily } from "./family-authorizer.ts";
import { historyMismatch } from "./history-mismatch.ts";
import {
  coreSchemaValidator,
  FAMILY_LEDGER,
  familySchemaValidator,
  hasLedgerTable,
  LEDGER_TABLES,
  ownsObject,
} from "./object-owners.ts";

/** A family whose migrations carry their checksums. */
interface LedgerFamily extends ServerExtensionFamily {
  readonly migrations: readonly PreparedMigration[];
}

/**
 * Keyed by the object itself: an equal composition built a second time is prepared again, and an
 * entry disappears together with its composition.
 */
const prepared = new WeakMap<ServerMigrationComposition, readonly LedgerFamily[]>();

export function ledgerFamilies(composition: ServerMigrationComposition): readonly LedgerFamily[] {
  let families = prepared.get(composition);
  if (!families) {
    families = composition.extensions.map((family) => ({
      ...family,
      migrations: prepareMigrations(family.migrations),
    }));
    prepared.set(composition, families);
  }
  return families;
}

/** How many migrations of each declared family the database has. */
export function readFamilyLedger(
  connection: DatabaseSync,
  composition: ServerMigrationComposition,
): ReadonlyMap<string, number> {
  // Refuses a table of another make, whose rows prove nothing.
  hasLedgerTable(connection, FAMILY_LEDGER);
  return readSqlMigrationFamilyLedger(nodeSqlDatabase(connection), ledgerFamilies(composition), {
    table: FAMILY_LEDGER,
    // The reader's own kind and message are dropped; the error is built from the structured
    // refusal, so its wording is decided here.
    fail: (_kind, _message, refusal) => refusalError(refusal),
  });
}

/**
 * A newer history gets a kind of its own, so a caller can tell it from a ledger that contradicts
 * the declared chains.
 */
function refusalError({ reason, family }: FamilyRefusal): SqliteLifecycleError {
  switch (reason) {
    case "unknown-family":
      return historyMismatch(`Unknown Server extension family recorded: ${family}`);
    case "newer":
      return new SqliteLifecycleError("newer-schema", `Unsupported newer Server extension family history: ${family}`);
    case "changed":
      return historyMismatch(`Server extension family ${family} ledger does not match its published migrations`);
  }
}

/**
 * Brings every family to the end of its chain, each in a transaction of its own: a failure keeps the earlier ones.
 * `core` is the chain that the connection was opened with, `backup` is called before the first change.
 * Returns whether there was anything to do.
 */
export function applyExtensionFamilies(
  connection: DatabaseSync,
  composition: ServerMigrationComposition,
  core: readonly SqlMigration[],
  backup: () => void,
): boolean {
  const families = ledgerFamilies(composition);
  const found = readFamilyLedger(connection, composition);
  // A family with one recorded migration out of three is pending, and so is one for which the map
  // has no count.
  const pending = families.filter((family) => found.get(family.id) !== family.migrations.length);
  // One backup serves all pending families. If it throws, no family has been touched yet.
  if (pending.length > 0) backup();
  for (const family of pending) {
    transaction(connection, () => applyFamily(connection, composition, core, family));
  }
  // The ledger is read again from the database, so the result rests on what was stored and not on
  // the loop having finished.
  const applied = readFamilyLedger(connection, composition);
  for (const family of families) {
    if (applied.get(family.id) !== family.migrations.length) {
      throw historyMismatch(`Server extension family ${family.id} is incomplete after migration`);
    }
    // This covers families that had nothing pending too, which is how a table changed by hand is
    // noticed on a run without migrations.
    familySchemaValidator(core, family, family.migrations.length)(connection);
  }
  if (pending.length > 0) coreSchemaValidator(composition, core)(connection);
  return pending.length > 0;
}

function applyFamily(
  connection: DatabaseSync,
  composition: ServerMigrationComposition,
  core: readonly SqlMigration[],
  family: LedgerFamily,
): void {
  // This runs for each pending family, so the statement has to tolerate a ledger that exists. It
  // stands inside the family's transaction, like the migrations that follow.
  connection.exec(migrationFamilyLedgerSql(FAMILY_LEDGER));
  const ledger = migrationFamilyLedger(FAMILY_LEDGER, family.id);
  const applied = readFamilyLedger(connection, composition).get(family.id);
  // With one migration recorded out of three, the slice leaves the second and third. Without a
  // count it leaves the whole chain.
  for (const migration of family.migrations.slice(applied)) {
    execAsFamily(connection, family, migration);
    // The row is written after execAsFamily has taken its authorizer away, because a family itself
    // may not write to the ledger table.
    ledger.record(nodeSqlDatabase(connection), migration);
  }
  // Checking before the transaction ends means that a family with an unexpected schema fails as a
  // whole and is not kept.
  familySchemaValidator(core, family, family.migrations.length)(connection);
}

/**
 * Holds only compositions that passed. One that failed is replayed, and refused, at each further
 * call.
 */
const verified = new WeakSet<ServerMigrationComposition>();

/** Proves on an empty database that the core leaves the families' names alone and each family keeps to its own. */
export function verifyExtensionFamilies(composition: ServerMigrationComposition): void {
  if (composition.extensions.length === 0 || verified.has(composition)) return;
  replay(joinMigrations(composition.canonical), (connection) => verifyFamilies(connection, composition.extensions));
  verified.add(composition);
}

function verifyFamilies(connection: DatabaseSync, families: readonly ServerExtensionFamily[]): void {
  const owned = ({ name }: OwnedObject) => families.some((family) => ownsObject(family, name));
  // Taken before any family runs, this list is the state that every family must leave untouched.
  const core = listObjects(connection);
  const intruder = core.find((object) => owned(object) || LEDGER_TABLES.has(object.name));
  if (intruder) throw historyMismatch(`Server core object ${intruder.name} is inside an extension family prefix`);
  // The families run one after another on the same connection, so each sees the objects of those
  // before it.
  families.forEach((family, index) => {
    for (const migration of family.migrations) execAsFamily(connection, family, migration);
    const objects = listObjects(connection);
    // What no family owns must still equal the core's list, including the SQL text. Comparing as
    // JSON works because both lists come from the same sorted query.
    const others = objects.filter((object) => !owned(object));
    if (JSON.stringify(others) !== JSON.stringify(core)) {
      throw historyMismatch(`Server extension family ${family.id} changes a core-owned object`);
    }
    const later = families.slice(index + 1);
    // Two things count as stray: an object with the name of a family whose turn is still to come,
    // as when notes creates tasks_open before tasks runs, and an object with the family's own name
    // that is attached to a foreign table, such as an index notes_x on actors.
    const stray = objects.find(
      ({ name, table }) =>
        later.some((other) => ownsObject(other, name)) || (ownsObject(family, name) && !ownsObject(family, table)),
    );
    if (stray) {
      throw historyMismatch(`Server extension family ${family.id} creates ${stray.name} outside its ownership`);
    }
  });
}

/**
 * For an index or a trigger, table names what it is attached to; for a table it repeats the name.
 */
interface OwnedObject {
  readonly type: string;
  readonly name: string;
  readonly table: string;
  readonly sql: string;
}

/**
 * Names starting with sqlite_ are left out, so automatic indexes and the sequence table do not
 * count as changes. GLOB takes the underscore literally, where LIKE would let it match any
 * character.
 */
function listObjects(connection: DatabaseSync): OwnedObject[] {
  return connection
    .prepare(
      `SELECT type, name, tbl_name AS "table", sql FROM sqlite_master
       WHERE name NOT GLOB 'sqlite_*' ORDER BY type, name`,
    )
    .all() as unknown as OwnedObject[];
}
