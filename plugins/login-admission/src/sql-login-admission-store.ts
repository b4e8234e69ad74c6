/*
 * Keeps each login-admission policy as one current row, beside rows that record every version and
 * every audited change, and the identities seen under it. Both ways of changing rules, publishing
 * and importing, read the current revision inside a transaction and then go through one shared
 * step that writes the policy, its version and its audit entry, so the three carry the same
 * revision. Publishing depends on the revision that the caller read earlier, whereas an import
 * depends on whether its source was taken in before. Identities are written apart from revisions
 * and never raise them.
 */
import type { SqlDatabase, SqlStatement } from "@quillmoor/sql/contract";

interface LoginAdmissionIdentity {
  readonly subject: string;
  readonly attributes: string;
}

/** A policy that was never published nor imported has revision 0, no rules, and perhaps identities. */
export interface LoginAdmissionState {
  /**
   * Starts at 1 with the first commit and rises by one with each publish. A caller hands it back
   * to `publish` as `expected`.
   */
  readonly revision: number;
  readonly rules: string | null;
  readonly updatedAt: number | null;
  readonly identities: readonly LoginAdmissionIdentity[];
}

interface LoginAdmissionHistory {
  readonly versions: readonly { readonly revision: number; readonly rules: string; readonly at: number }[];
  readonly audit: readonly {
    readonly revision: number;
    readonly action: "publish" | "import";
    readonly at: number;
    readonly operator: string;
  }[];
}

/** The policy has moved on since the revision that the caller read. */
export class LoginAdmissionConflict extends Error {
  override readonly name = "LoginAdmissionConflict";

  constructor() {
    super("revision_conflict");
  }
}

type CurrentPolicy = Omit<LoginAdmissionState, "identities">;

interface Change {
  readonly policy: string;
  readonly rules: string;
  readonly operator: string;
  readonly at: number;
  /**
   * Goes into the audit row alone, and `history` doesn't return it.
   */
  readonly detail: string;
}

const MAX_HISTORY = 200;

/** Login-admission policies with all their versions, and the login identities seen under each. Rules are opaque here. */
export class SqlLoginAdmissionStore {
  readonly #database: SqlDatabase;
  readonly #current: SqlStatement<CurrentPolicy>;
  readonly #identities: SqlStatement<LoginAdmissionIdentity>;
  readonly #versions: SqlStatement<LoginAdmissionHistory["versions"][number]>;
  readonly #audit: SqlStatement<LoginAdmissionHistory["audit"][number]>;
  readonly #putPolicy: SqlStatement<never>;
  readonly #addVersion: SqlStatement<never>;
  readonly #addAudit: SqlStatement<never>;
  readonly #recordIdentity: SqlStatement<never>;
  readonly #importIdentity: SqlStatement<never>;
  readonly #findImport: SqlStatement;
  readonly #addImport: SqlStatement<never>;

  constructor(database: SqlDatabase) {
    this.#database = database;
    this.#current = database.prepare(
      "SELECT revision, rules, updated_at AS updatedAt FROM login_admission_policies WHERE policy = ?",
    );
    this.#identities = database.prepare(
      "SELECT subject, attributes FROM login_admission_identities WHERE policy = ? ORDER BY subject",
    );
    this.#versions = database.prepare(
      "SELECT revision, rules, at FROM login_admission_versions WHERE policy = ? ORDER BY revision DESC LIMIT ?",
    );
    // Ordered by id, which the insert leaves to the database, so entries with an equal `at` still
    // have a fixed order.
    this.#audit = database.prepare(
      "SELECT revision, action, at, operator FROM login_admission_audit WHERE policy = ? ORDER BY id DESC LIMIT ?",
    );
    this.#putPolicy = database.prepare(`
      INSERT INTO login_admission_policies (policy, revision, rules, updated_at, operator) VALUES (?, ?, ?, ?, ?)
      ON CONFLICT (policy) DO UPDATE SET
        revision = excluded.revision, rules = excluded.rules, updated_at = excluded.updated_at, operator = excluded.operator`);
    this.#addVersion = database.prepare(
      "INSERT INTO login_admission_versions (policy, revision, rules, at, operator) VALUES (?, ?, ?, ?, ?)",
    );
    this.#addAudit = database.prepare(
      "INSERT INTO login_admission_audit (policy, revision, action, at, operator, detail) VALUES (?, ?, ?, ?, ?, ?)",
    );
    // The condition skips the update when nothing differs. Attributes "x" seen at 10 and again at
    // 20 keep the time 10; "y" at 30 then replaces both the attributes and the time.
    this.#recordIdentity = database.prepare(`
      INSERT INTO login_admission_identities (policy, subject, attributes, seen_at) VALUES (?, ?, ?, ?)
      ON CONFLICT (policy, subject) DO UPDATE SET attributes = excluded.attributes, seen_at = excluded.seen_at
      WHERE attributes <> excluded.attributes`);
    // Unlike the statement above, this one leaves a known subject wholly alone. If an import lists
    // a subject twice, the first entry wins.
    this.#importIdentity = database.prepare(`
      INSERT INTO login_admission_identities (policy, subject, attributes, seen_at) VALUES (?, ?, ?, ?)
      ON CONFLICT (policy, subject) DO NOTHING`);
    this.#findImport = database.prepare("SELECT 1 FROM login_admission_imports WHERE policy = ? AND source = ?");
    this.#addImport = database.prepare("INSERT INTO login_admission_imports (policy, source, at) VALUES (?, ?, ?)");
  }

  load(policy: string): LoginAdmissionState {
    const current = this.#current.get(policy) ?? { revision: 0, rules: null, updatedAt: null };
    return { ...current, identities: this.#identities.all(policy) };
  }

  /** The newest first; at most `limit` of each list, between 1 and 200. */
  history(policy: string, limit: number): LoginAdmissionHistory {
    // Fractions are cut before the range applies: 2.9 becomes 2, 0 and -5 become 1, and 1000
    // becomes 200.
    const bound = Math.min(Math.max(Math.trunc(limit), 1), MAX_HISTORY);
    return { versions: this.#versions.all(policy, bound), audit: this.#audit.all(policy, bound) };
  }

  /** Replaces the rules that the caller read at revision `expected`, 0 for a new policy; returns the new revision. */
  publish(policy: string, expected: number, rules: string, operator: string, at: number, detail: string): number {
    return this.#database.transaction(() => {
      // Checked inside the transaction and before any write. If two callers both read revision 3,
      // the first publishes 4, and the second still expects 3, finds 4 and gets the conflict.
      if (this.#revision(policy) !== expected) throw new LoginAdmissionConflict();
      this.#commit("publish", expected + 1, { policy, rules, operator, at, detail });
      return expected + 1;
    });
  }

  /** An identity seen again with the same attributes keeps the time at which they were first seen. */
  recordIdentity(policy: string, subject: string, attributes: string, at: number): void {
    this.#recordIdentity.run(policy, subject, attributes, at);
  }

  /** Happens once per source. The rules apply to a new policy only; identities that are already known stay. */
  importPolicy(
    policy: string,
    source: string,
    rules: string,
    identities: readonly LoginAdmissionIdentity[],
    operator: string,
    at: number,
    detail: string,
  ): { imported: boolean; applied: boolean } {
    return this.#database.transaction(() => {
      // A known source ends here, so even identities that are new in its list aren't added.
      if (this.#findImport.get(policy, source)) return { imported: false, applied: false };
      // Must be read before the commit, which sets the revision to 1.
      const applied = this.#revision(policy) === 0;
      // For a policy that already has a revision, the import leaves no version and no audit entry.
      if (applied) this.#commit("import", 1, { policy, rules, operator, at, detail });
      for (const { subject, attributes } of identities) this.#importIdentity.run(policy, subject, attributes, at);
      // Belongs to the same transaction as the writes above: if one of them fails, the source
      // isn't marked and can be imported again.
      this.#addImport.run(policy, source, at);
      return { imported: true, applied };
    });
  }

  #revision(policy: string): number {
    return this.#current.get(policy)?.revision ?? 0;
  }

  /**
   * Opens no transaction of its own, so it must be called within one; otherwise a failure between
   * the statements could leave a policy without its version or audit entry.
   */
  #commit(action: "publish" | "import", revision: number, { policy, rules, operator, at, detail }: Change): void {
    this.#putPolicy.run(policy, revision, rules, at, operator);
    this.#addVersion.run(policy, revision, rules, at, operator);
    this.#addAudit.run(policy, revision, action, at, operator, detail);
  }
}
