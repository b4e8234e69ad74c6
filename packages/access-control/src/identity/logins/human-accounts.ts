import { randomToken, sha256Hex } from "@quillmoor/encoding/digests";
import { isText } from "@quillmoor/encoding/value-rules";
import { isBearerSecret } from "@quillmoor/identity-core/patterns";
import { parsePrincipal, principalKey, type VerifiedPrincipal } from "@quillmoor/identity-core/principal";
import type { ActorContext, LoginIdentity } from "@quillmoor/identity-core/types";
import { closeAllSync } from "@quillmoor/worker-owner/close-all";
import type { ActorStore } from "../actors/actor-store.ts";
import { AuthorityChanges } from "../permissions/authority-changes.ts";
import { StoreScope, type StoreSource } from "../permissions/store-scope.ts";
import {
  LOCAL_PROVIDER,
  type LocalAccountProvider,
  type LocalAccountRecord,
  type LocalAccountRepository,
  localAccountRepository,
} from "./local-accounts.ts";

/** A person's signed-in browser. */
export interface HumanLogin {
  /** The digest of its token, by which the login is stored. */
  readonly digest: string;
  readonly principal: VerifiedPrincipal;
  readonly context: ActorContext;
  readonly createdAt: number;
}

export interface IssuedLogin {
  /** Returned once and never stored. */
  readonly token: string;
  readonly login: HumanLogin;
}

interface LoginRow {
  readonly digest: string;
  readonly principal: string;
  readonly actor_id: string;
  readonly generation: number;
  /** Null for a login through another provider. */
  readonly account_version: number | null;
  readonly created_at: number;
  readonly expires_at: number;
}

const LOGIN_LIFETIME_MS = 8 * 60 * 60 * 1000;
const MAX_LOGINS = 32;

/**
 * The browser logins of humans, the accounts that this server keeps itself, and how login identities are shown.
 * A login holds only while the actor, the login identity and the local account behind it are as they were.
 */
export class HumanAccounts {
  /** The storage of the local-account provider. */
  readonly localAccountRepository: LocalAccountRepository;
  readonly #actors: ActorStore;
  readonly #now: () => number;
  readonly #scope: StoreScope;
  readonly #changes: AuthorityChanges;
  #registration: { readonly provider: LocalAccountProvider } | null = null;
  #closed = false;

  constructor(source: StoreSource, actors: ActorStore, now: () => number = Date.now) {
    this.#actors = actors;
    this.#now = now;
    this.#scope = new StoreScope(source, "human-logins");
    this.#changes = new AuthorityChanges(this.#scope.groupKey);
    this.localAccountRepository = localAccountRepository(this.#scope.database, () => this.#changes.emit());
  }

  get outcome(): StoreScope["outcome"] {
    return this.#scope.outcome;
  }

  // Logins

  /**
   * Signs in a human whom the provider has verified and the caller has admitted. The version of a local account may
   * have been verified in another thread; it is null for other providers, and asked of the provider here if omitted.
   */
  issue(verified: VerifiedPrincipal, accountVersion: number | null = this.loginAccountVersion(verified)): IssuedLogin {
    if (verified.provider === LOCAL_PROVIDER && accountVersion === null) throw localVerificationMissing();
    const human = this.#actors.resolveHuman(verified);
    if (!human) throw new Error("Human unavailable");

    const createdAt = this.#now();
    const expiresAt = Math.min(verified.expiresAt, createdAt + LOGIN_LIFETIME_MS);
    const principal = parsePrincipal({ ...verified, expiresAt });
    const context = Object.freeze({ ...human, expiresAt });
    const token = randomToken();
    const digest = sha256Hex(token);
    this.#scope.sql("DELETE FROM human_logins WHERE expires_at <= ?").run(createdAt);
    this.#scope
      .sql(`
        INSERT INTO human_logins (digest, principal, actor_id, generation, account_version, created_at, expires_at)
        VALUES (?, ?, ?, ?, ?, ?, ?)`)
      .run(
        digest,
        JSON.stringify(principal),
        context.actorId,
        context.generation,
        accountVersion,
        createdAt,
        expiresAt,
      );
    // By the order in which they came, not by their times: the clock may have been put back.
    this.#scope
      .sql(`
        DELETE FROM human_logins WHERE rowid IN (
          SELECT rowid FROM human_logins WHERE actor_id = ? ORDER BY rowid DESC LIMIT -1 OFFSET ?
        )`)
      .run(context.actorId, MAX_LOGINS);
    this.#changes.emit();
    return { token, login: Object.freeze({ digest, principal, context, createdAt }) };
  }

  authenticate(token: unknown): HumanLogin | null {
    return isBearerSecret(token) ? this.byDigest(sha256Hex(token)) : null;
  }

  byDigest(digest: string): HumanLogin | null {
    if (this.#closed) return null;
    const row = this.#scope.sql<LoginRow>("SELECT * FROM human_logins WHERE digest = ?").get(digest);
    if (!row) return null;
    const principal = parsePrincipal(JSON.parse(row.principal));
    const context: ActorContext = Object.freeze({
      actorId: row.actor_id,
      generation: row.generation,
      credentialId: null,
      expiresAt: row.expires_at,
    });
    const holds =
      this.#actors.isCurrent(context) &&
      this.#actors.findHuman(principal)?.id === row.actor_id &&
      (principal.provider !== LOCAL_PROVIDER || this.#isAccountUnchanged(principal.subject, row.account_version));
    return holds ? Object.freeze({ digest, principal, context, createdAt: row.created_at }) : null;
  }

  revoke(token: string): void {
    this.#scope.sql("DELETE FROM human_logins WHERE digest = ?").run(sha256Hex(token));
    this.#changes.emit();
  }

  /** The version of the local account that has just been verified; null for other providers. */
  loginAccountVersion(verified: VerifiedPrincipal): number | null {
    if (verified.provider !== LOCAL_PROVIDER) return null;
    const version = this.localAccounts?.verifiedVersion(verified) ?? null;
    if (version === null) throw localVerificationMissing();
    return version;
  }

  // Local accounts

  /** Returns the function that ends this registration, and with it every local login. */
  registerLocalAccounts(provider: LocalAccountProvider): () => void {
    if (this.#registration || !provider.available) {
      throw new Error("Local account provider unavailable or already registered");
    }
    const registration = { provider };
    this.#registration = registration;
    return () => {
      if (this.#registration === registration) this.disableLocalAccounts();
    };
  }

  get localAccounts(): LocalAccountProvider | null {
    const provider = this.#registration?.provider;
    return provider?.available ? provider : null;
  }

  disableLocalAccounts(): void {
    closeAllSync([
      () => this.#closeProvider(),
      () => this.#scope.sql("DELETE FROM human_logins WHERE account_version IS NOT NULL").run(),
      () => this.#changes.emit(),
    ]);
  }

  listLocalAccounts(): Pick<LocalAccountRecord, "id" | "username" | "displayName" | "enabled">[] {
    return this.#scope
      .sql<{ id: string; username: string; displayName: string; enabled: number }>(
        "SELECT id, username, display_name AS displayName, enabled FROM local_accounts ORDER BY username",
      )
      .all()
      .map((row) => ({ ...row, enabled: row.enabled === 1 }));
  }

  // Labels of login identities

  rememberLabel(identity: LoginIdentity, label: string): void {
    if (!isText(label, { max: 512, blank: false, controls: "no C0" })) throw new Error("Invalid identity label");
    this.#scope
      .sql(`
        INSERT INTO human_identity_labels (binding, label) VALUES (?, ?)
        ON CONFLICT (binding) DO UPDATE SET label = excluded.label`)
      .run(principalKey(identity), label);
  }

  bindingLabel(identity: LoginIdentity): string {
    return (
      (identity.provider === LOCAL_PROVIDER && this.#accountLabel(identity.subject)) ||
      this.#scope
        .sql<{ label: string }>("SELECT label FROM human_identity_labels WHERE binding = ?")
        .get(principalKey(identity))?.label ||
      `企业账号 · ${identity.subject}`
    );
  }

  // Observers and the end

  onAuthorityChanged(listener: () => void): () => void {
    return this.#changes.subscribe(listener);
  }

  /** Tells this thread's listeners that another thread has committed logins or accounts. */
  ownerCommitted(): void {
    this.#changes.emit();
  }

  /** Logins outlive it. */
  close(): void {
    this.#closed = true;
    closeAllSync([() => this.#changes.close(), () => this.#closeProvider(), () => this.#scope.close()]);
  }

  #closeProvider(): void {
    const provider = this.#registration?.provider;
    this.#registration = null;
    provider?.close();
  }

  #isAccountUnchanged(subject: string, version: number | null): boolean {
    return version !== null && this.localAccounts?.currentVersion(subject) === version;
  }

  #accountLabel(subject: string): string | null {
    const label = this.localAccounts?.labelFor(subject);
    if (label) return label;
    const account = this.localAccountRepository.byId(subject);
    return account && `本地账号 · ${account.username}`;
  }
}

function localVerificationMissing(): Error {
  return new Error("Local account verification unavailable or changed");
}
