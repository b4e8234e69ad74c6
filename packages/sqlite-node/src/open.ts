import type { DatabaseSync } from "node:sqlite";
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { SqlMigration } from "@quillmoor/sql/contract";
import { openConnection } from "./connection.ts";
import { classifyError, SqliteLifecycleError } from "./errors.ts";
import { type Adoption, type AdoptionRules, adopt, planAdoption } from "./legacy-adoption.ts";
import { applyMigrations, hasLedger, prepareMigrations, schemaFingerprint, validateHistory } from "./migrations.ts";
import {
  assertRecoveryState,
  beginRecovery,
  finishRecovery,
  pruneBackups,
  type RecoveryPoint,
  readRecovery,
} from "./recovery.ts";
import { chainValidator, type LegacyMigration, type SchemaValidator } from "./schema.ts";
import { transaction } from "./sql-database.ts";
import { resolveStoreMigrations } from "./store-migrations.ts";

export interface ManagedDatabaseOptions {
  /** The database file, or ":memory:". */
  readonly path: string;
  /** The owner's chain; with `schemaId` only its published beginning, which the registry continues. */
  readonly migrations: readonly SqlMigration[];
  readonly schemaId?: string;
  /** How many leading migrations a file without ledger is expected to hold; all by default. */
  readonly legacyVersion?: number;
  /** How many backups remain; 3 by default. */
  readonly backup?: { readonly keep: number };
  /** By default the schema must be the one that the whole chain creates. */
  readonly validateSchema?: SchemaValidator;
  /** "reject" refuses a file that holds tables but no ledger; otherwise one that matches the chain is adopted. */
  readonly legacyPolicy?: "reject" | "reject-unknown";
  /** Converts a file without ledger that matches no beginning of the chain. */
  readonly legacyMigration?: LegacyMigration;
}

/** Attaches to a store as it is, without migrating or writing it. */
interface ReadOnlyDatabaseOptions extends ManagedDatabaseOptions {
  readonly readOnly: { readonly minimumVersion: number };
}

export interface ManagedDatabaseOutcome {
  readonly status: "fresh" | "up-to-date" | "migrated" | "adopted";
  /** The length of the chain, which the ledger now holds. */
  readonly appliedVersion: number;
  /** The copy from before the change that this open made or finished. */
  readonly backupPath?: string;
  readonly movedAsidePaths: readonly string[];
  readonly maintenanceWarnings?: readonly "backup-cleanup-failed"[];
}

/** The connection belongs to the caller, who closes it. */
export interface ManagedDatabase<Outcome = ManagedDatabaseOutcome> {
  readonly database: DatabaseSync;
  readonly outcome: Outcome;
}

/** Creates, verifies, adopts or migrates a store; raises nothing but `SqliteLifecycleError`. */
export function openManagedDatabase(
  options: ReadOnlyDatabaseOptions,
): ManagedDatabase<Pick<ManagedDatabaseOutcome, "appliedVersion">>;
export function openManagedDatabase(options: ManagedDatabaseOptions): ManagedDatabase;
export function openManagedDatabase(
  options: ManagedDatabaseOptions & Partial<ReadOnlyDatabaseOptions>,
): ManagedDatabase<Pick<ManagedDatabaseOutcome, "appliedVersion">> {
  let database: DatabaseSync | undefined;
  try {
    const plan = planOf(options);
    assertRecoveryState(plan.path);
    database = openConnection(plan.path, options.readOnly !== undefined);
    const outcome = options.readOnly
      ? verifyProjection(database, plan, options.readOnly.minimumVersion)
      : completeStore(database, plan);
    return { database, outcome };
  } catch (error) {
    database?.close();
    throw classifyError(error);
  }
}

/** Raises unless the ledger holds the whole list. */
export function verifyManagedDatabaseHistory(connection: DatabaseSync, migrations: readonly SqlMigration[]): void {
  if (validateHistory(connection, prepareMigrations(migrations)) !== migrations.length) {
    throw new SqliteLifecycleError("history-mismatch", "Database requires migration before maintenance sealing");
  }
}

/** The options once they are known to agree; made before any file is touched. */
interface Plan extends AdoptionRules {
  readonly path: string;
  readonly keep: number;
}

function planOf(options: ManagedDatabaseOptions): Plan {
  const { path, migrations, schemaId, legacyVersion, legacyPolicy, legacyMigration } = options;
  const chain = prepareMigrations(schemaId === undefined ? migrations : resolveStoreMigrations(schemaId, migrations));
  const adoptionBoundary = legacyVersion ?? (schemaId === undefined ? chain.length : migrations.length);
  const published = schemaId === undefined || adoptionBoundary === migrations.length;
  if (!published || !isWholeNumber(adoptionBoundary, 1, chain.length)) {
    throw new SqliteLifecycleError("history-mismatch", "Invalid legacy migration boundary");
  }
  const keep = options.backup?.keep ?? 3;
  if (!isWholeNumber(keep, 1)) throw new SqliteLifecycleError("io", "Backup keep must be a positive integer");
  const validate = options.validateSchema ?? chainValidator(chain);
  return { path, chain, adoptionBoundary, keep, validate, legacyPolicy, legacyMigration };
}

function verifyProjection(connection: DatabaseSync, { chain }: Plan, minimumVersion: number) {
  return readAtOnce(connection, () => {
    const appliedVersion = validateHistory(connection, chain);
    if (!isWholeNumber(minimumVersion, 1) || appliedVersion < minimumVersion) {
      throw new SqliteLifecycleError("history-mismatch", "Database is too old for this read-only projection");
    }
    chainValidator(chain.slice(0, appliedVersion))(connection);
    return { appliedVersion };
  });
}

function completeStore(connection: DatabaseSync, plan: Plan): ManagedDatabaseOutcome {
  const { chain, validate } = plan;
  const found = lookAtStore(connection, plan);
  const recovery = found.applied < chain.length ? bringUpToDate(connection, plan, found) : found.recovery;
  validate(connection);
  const cleaned = recovery === null || cleanUp(plan, recovery);
  return {
    status: found.status,
    appliedVersion: chain.length,
    ...(recovery && { backupPath: recovery.backupPath }),
    movedAsidePaths: [],
    ...(!cleaned && { maintenanceWarnings: ["backup-cleanup-failed"] }),
  };
}

/** Returns the backup from before, if there was anything to save. */
function bringUpToDate(connection: DatabaseSync, plan: Plan, { holdsData, adoption }: Found): RecoveryPoint | null {
  const recovery = holdsData ? secureBackup(connection, plan) : null;
  if (adoption) adopt(connection, plan, adoption);
  else applyMigrations(connection, plan.chain, plan.validate);
  validateHistory(connection, plan.chain);
  return recovery;
}

/** What the store held when it was opened. */
interface Found {
  readonly status: ManagedDatabaseOutcome["status"];
  /** How many migrations the ledger holds. */
  readonly applied: number;
  /** Tables or a ledger: something that a backup must save. */
  readonly holdsData: boolean;
  readonly recovery: RecoveryPoint | null;
  readonly adoption: Adoption | null;
}

function lookAtStore(connection: DatabaseSync, plan: Plan): Found {
  // Another opener may be at work on the same file: everything is read as of one moment.
  const look = () => readAtOnce(connection, () => readStore(connection, plan));
  const found = look();
  if (found.holdsData) return found;
  try {
    assertRecoveryState(plan.path, true);
    return found;
  } catch (error) {
    // The recovery files may belong to an opener that has filled the store since.
    const later = look();
    if (later.holdsData) return later;
    throw error;
  }
}

function readStore(connection: DatabaseSync, plan: Plan): Found {
  const { path, chain } = plan;
  const applied = validateHistory(connection, chain);
  const recovery = readRecovery(path, chain, applied);
  if (applied === chain.length) {
    return { status: "up-to-date", applied, holdsData: true, recovery, adoption: null };
  }
  const fingerprint = schemaFingerprint(connection);
  const holdsTables = fingerprint !== "[]";
  const ledgered = hasLedger(connection);
  const adoption = holdsTables && !ledgered ? planAdoption(connection, plan, fingerprint) : null;
  const status = adoption?.status ?? (holdsTables || applied > 0 ? "migrated" : "fresh");
  return { status, applied, holdsData: holdsTables || ledgered, recovery, adoption };
}

/** Under the write lock: of several openers at work on a store one takes the backup, the others find it in the journal. */
function secureBackup(connection: DatabaseSync, { path, chain }: Plan): RecoveryPoint | null {
  return transaction(connection, () => {
    const applied = validateHistory(connection, chain);
    const recovery = readRecovery(path, chain, applied);
    if (applied === chain.length) return recovery;
    // The backup of a run that has finished says nothing of what was written since: this change needs a new one.
    const unfinished = recovery !== null && applied < recovery.targetVersion;
    return beginRecovery(path, chain, unfinished ? recovery : null);
  });
}

/** A failure leaves the journal, so that the next open tries again; the store itself is ready. */
function cleanUp({ path, keep }: Plan, { backupPath }: RecoveryPoint): boolean {
  try {
    pruneBackups(path, keep, backupPath);
    finishRecovery(path);
    return true;
  } catch {
    return false;
  }
}

function readAtOnce<Result>(connection: DatabaseSync, read: () => Result): Result {
  connection.exec("BEGIN");
  try {
    return read();
  } finally {
    if (connection.isTransaction) connection.exec("COMMIT");
  }
}
