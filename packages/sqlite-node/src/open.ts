import type { DatabaseSync } from "node:sqlite";
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { SqlMigration } from "@quillmoor/sql/contract";
import type { PreparedMigration } from "@quillmoor/sql/migrations";
import { openConnection } from "./connection.ts";
import { classifyError, SqliteLifecycleError } from "./errors.ts";
import {
  applyMigrations,
  hasLedger,
  LEDGER_SQL,
  prepareMigrations,
  recordMigration,
  schemaFingerprint,
  validateHistory,
} from "./migrations.ts";
import {
  assertRecoveryState,
  beginRecovery,
  finishRecovery,
  pruneBackups,
  type RecoveryPoint,
  readRecovery,
} from "./recovery.ts";
import {
  createSchemaValidator,
  joinMigrations,
  type LegacyMigration,
  replay,
  type SchemaObject,
  type SchemaValidator,
  schemaObjects,
} from "./schema.ts";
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
export interface ReadOnlyDatabaseOptions extends ManagedDatabaseOptions {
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
interface Plan {
  readonly path: string;
  readonly chain: readonly PreparedMigration[];
  readonly adoptionBoundary: number;
  readonly keep: number;
  readonly validate: SchemaValidator;
  readonly legacyPolicy: ManagedDatabaseOptions["legacyPolicy"];
  readonly legacyMigration: LegacyMigration | undefined;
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

/** How a file that predates the ledger becomes a ledgered one. */
interface Adoption {
  readonly status: "adopted" | "migrated";
  /** The file as it was judged; a change before the adoption's transaction undoes the judgement. */
  readonly fingerprint: string;
  readonly objects: readonly SchemaObject[];
  /** The owner's converter, when the file needs it. */
  readonly conversion: LegacyMigration | null;
  readonly target: AdoptionTarget;
}

/** The beginning of the chain whose schema the file must have before the ledger records it. */
interface AdoptionTarget {
  readonly version: number;
  readonly fingerprint: string;
  readonly validate: SchemaValidator;
}

function planAdoption(connection: DatabaseSync, plan: Plan, fingerprint: string): Adoption {
  if (plan.legacyPolicy === "reject") {
    throw new SqliteLifecycleError("unsupported-legacy", "This owner requires a database migration ledger");
  }
  const target = adoptionTarget(connection, plan, fingerprint);
  const objects = schemaObjects(connection);
  const matches = fingerprint === target.fingerprint;
  const conversion = !matches && plan.legacyMigration?.accepts(fingerprint, objects) ? plan.legacyMigration : null;
  if (!matches && !conversion) {
    throw new SqliteLifecycleError("unsupported-legacy", "Unknown owner database schema");
  }
  const status = conversion || target.version < plan.chain.length ? "migrated" : "adopted";
  return { status, fingerprint, objects, conversion, target };
}

function adoptionTarget(connection: DatabaseSync, plan: Plan, fingerprint: string): AdoptionTarget {
  const { chain, adoptionBoundary, validate } = plan;
  const whole = { version: chain.length, fingerprint: chainFingerprint(chain), validate };
  if (adoptionBoundary === chain.length) return whole;
  // The file may already have the schema of the later migrations too.
  if (fingerprint === whole.fingerprint && passes(connection, validate)) return whole;
  const beginning = chain.slice(0, adoptionBoundary);
  return {
    version: adoptionBoundary,
    fingerprint: chainFingerprint(beginning),
    validate: chainValidator(beginning),
  };
}

function passes(connection: DatabaseSync, validate: SchemaValidator): boolean {
  try {
    validate(connection);
    return true;
  } catch (error) {
    if (error instanceof SqliteLifecycleError && error.kind === "history-mismatch") return false;
    throw error;
  }
}

/** One transaction with all that follows: a failure leaves the file as it was, without ledger. */
function adopt(connection: DatabaseSync, { chain, validate }: Plan, adoption: Adoption): void {
  const { conversion, target } = adoption;
  transaction(connection, () => {
    if (hasLedger(connection) || schemaFingerprint(connection) !== adoption.fingerprint) {
      throw new SqliteLifecycleError("history-mismatch", "Legacy schema changed during adoption");
    }
    if (conversion) {
      if (JSON.stringify(schemaObjects(connection)) !== JSON.stringify(adoption.objects)) {
        throw new SqliteLifecycleError("history-mismatch", "Legacy objects changed during migration");
      }
      conversion.migrate(connection);
    }
    if (schemaFingerprint(connection) !== target.fingerprint) {
      throw new SqliteLifecycleError("unsupported-legacy", "Owner legacy migration did not produce the target schema");
    }
    target.validate(connection);
    connection.exec(LEDGER_SQL);
    for (const migration of chain.slice(0, target.version)) recordMigration(connection, migration);
    applyMigrations(connection, chain, validate);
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

function chainValidator(chain: readonly SqlMigration[]): SchemaValidator {
  return createSchemaValidator(joinMigrations(chain));
}

function chainFingerprint(chain: readonly SqlMigration[]): string {
  return replay(joinMigrations(chain), schemaFingerprint);
}

function readAtOnce<Result>(connection: DatabaseSync, read: () => Result): Result {
  connection.exec("BEGIN");
  try {
    return read();
  } finally {
    if (connection.isTransaction) connection.exec("COMMIT");
  }
}
