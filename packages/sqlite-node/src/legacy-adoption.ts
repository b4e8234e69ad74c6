import type { DatabaseSync } from "node:sqlite";
import type { PreparedMigration } from "@quillmoor/sql/migrations";
import { SqliteLifecycleError } from "./errors.ts";
import { applyMigrations, hasLedger, LEDGER_SQL, recordMigration, schemaFingerprint } from "./migrations.ts";
import {
  chainValidator,
  joinMigrations,
  type LegacyMigration,
  replay,
  type SchemaObject,
  type SchemaValidator,
  schemaObjects,
} from "./schema.ts";
import { transaction } from "./sql-database.ts";

/** What a store's owner says of files that hold tables but no ledger. */
export interface AdoptionRules {
  readonly chain: readonly PreparedMigration[];
  /** How many leading migrations such a file is expected to hold. */
  readonly adoptionBoundary: number;
  readonly validate: SchemaValidator;
  readonly legacyPolicy: "reject" | "reject-unknown" | undefined;
  readonly legacyMigration: LegacyMigration | undefined;
}

/** How a file that predates the ledger becomes a ledgered one. */
export interface Adoption {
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

export function planAdoption(connection: DatabaseSync, rules: AdoptionRules, fingerprint: string): Adoption {
  if (rules.legacyPolicy === "reject") {
    throw new SqliteLifecycleError("unsupported-legacy", "This owner requires a database migration ledger");
  }
  const target = adoptionTarget(connection, rules, fingerprint);
  const objects = schemaObjects(connection);
  const matches = fingerprint === target.fingerprint;
  const conversion = !matches && rules.legacyMigration?.accepts(fingerprint, objects) ? rules.legacyMigration : null;
  if (!matches && !conversion) {
    throw new SqliteLifecycleError("unsupported-legacy", "Unknown owner database schema");
  }
  const status = conversion || target.version < rules.chain.length ? "migrated" : "adopted";
  return { status, fingerprint, objects, conversion, target };
}

function adoptionTarget(connection: DatabaseSync, rules: AdoptionRules, fingerprint: string): AdoptionTarget {
  const { chain, adoptionBoundary, validate } = rules;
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
export function adopt(connection: DatabaseSync, { chain, validate }: AdoptionRules, adoption: Adoption): void {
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

function chainFingerprint(chain: readonly PreparedMigration[]): string {
  return replay(joinMigrations(chain), schemaFingerprint);
}
