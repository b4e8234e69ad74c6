import type { VerifiedPrincipal } from "@quillmoor/identity-core/principal";
import type { ActorContext, ActorRecord, IssuedCredential, LoginIdentity } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import type { ServerDatabaseHandle } from "@quillmoor/storage-node/types";
import { closeAllSync } from "@quillmoor/worker-owner/close-all";
import { ActorStore } from "../actors/actor-store.ts";
import { HumanAccounts, type IssuedLogin } from "../logins/human-accounts.ts";
import type { LocalAccountPasswordUpgrade, VerifiedLocalAccount } from "../logins/local-account-password-upgrade.ts";
import { type MembershipRole, MembershipStore } from "../permissions/membership-store.ts";
import type { CommitFence } from "./commit-fence.ts";

export const IDENTITY_WRITE_METHODS = [
  "issueLogin",
  "revokeLogin",
  "rememberLabel",
  "upgradeLocalPassword",
  "bindHuman",
  "unbindHuman",
  "createSession",
  "issueCredential",
  "revokeCredential",
  "setCheckedGrant",
  "setEnabled",
  "setMembership",
  "setActorMembership",
] as const;

export type IdentityWriteMethods = Pick<IdentityWriteOwner, (typeof IDENTITY_WRITE_METHODS)[number]>;

interface IdentityWriteOptions {
  readonly upgradeLocalPassword?: LocalAccountPasswordUpgrade;
}

/** The methods as a worker serves them, each bound to its owner. */
export function identityWriteMethods(owner: IdentityWriteOwner): IdentityWriteMethods {
  return Object.fromEntries(
    IDENTITY_WRITE_METHODS.map((name) => [name, owner[name].bind(owner)]),
  ) as unknown as IdentityWriteMethods;
}

/**
 * Carries out the identity and access writes on which another thread decides. Whoever administers actors may lose
 * that right between the decision and the commit. So these methods take a `fence` token first, and each writes only
 * after the other thread has approved the token again, with the write lock already held.
 */
export class IdentityWriteOwner {
  readonly #database: SqlDatabase;
  readonly #fence: Pick<CommitFence, "pass"> | undefined;
  readonly #upgradeLocalPassword: LocalAccountPasswordUpgrade | undefined;
  readonly #actors: ActorStore;
  readonly #accounts: HumanAccounts;
  readonly #members: MembershipStore;

  constructor(owner: ServerDatabaseHandle, fence?: Pick<CommitFence, "pass">, options: IdentityWriteOptions = {}) {
    this.#database = owner.database;
    this.#fence = fence;
    this.#upgradeLocalPassword = options.upgradeLocalPassword;
    // They read inside open transactions, where a projection would publish what isn't committed yet.
    this.#actors = new ActorStore(owner, Date.now, { permissionProjection: false });
    this.#accounts = new HumanAccounts(owner, this.#actors);
    this.#members = new MembershipStore(owner, { permissionProjection: false });
  }

  // What people do to their own logins

  issueLogin(principal: VerifiedPrincipal, accountVersion?: number | null): IssuedLogin {
    return this.#accounts.issue(principal, accountVersion);
  }

  revokeLogin(token: string): void {
    this.#accounts.revoke(token);
  }

  rememberLabel(identity: LoginIdentity, label: string): void {
    this.#accounts.rememberLabel(identity, label);
  }

  upgradeLocalPassword(id: string, expected: VerifiedLocalAccount, salt: string, passwordDigest: string): boolean {
    if (!this.#upgradeLocalPassword) throw new Error("Local password upgrade unavailable in this owner");
    return this.#upgradeLocalPassword(id, expected, salt, passwordDigest);
  }

  bindHuman(owner: ActorContext, principal: VerifiedPrincipal): boolean {
    return this.#actors.bindHuman(owner, principal);
  }

  unbindHuman(owner: ActorContext, binding: LoginIdentity): void {
    this.#actors.unbindHuman(owner, binding);
  }

  // Administration, behind the fence

  createSession(fence: number, displayName: string, operator: string): ActorRecord {
    return this.#fenced(fence, () => this.#actors.createSession(displayName, operator));
  }

  issueCredential(fence: number, actorId: string, expiresAt: number, operator: string): IssuedCredential {
    return this.#fenced(fence, () => this.#actors.issueCredential(actorId, expiresAt, operator));
  }

  revokeCredential(fence: number, credentialId: string, operator: string): void {
    this.#fenced(fence, () => this.#actors.revokeCredential(credentialId, operator));
  }

  /** The other thread has also checked that the resource can carry this grant; here nobody knows its owner. */
  setCheckedGrant(
    fence: number,
    actorId: string,
    resource: string,
    action: string,
    enabled: boolean,
    operator: string,
  ): void {
    this.#fenced(fence, () =>
      this.#actors.setGrant(actorId, resource, action, enabled, operator, { authorityChecked: true }),
    );
  }

  setEnabled(fence: number, actorId: string, enabled: boolean, operator: string): void {
    this.#fenced(fence, () => this.#actors.setEnabled(actorId, enabled, operator));
  }

  /** With an actor, the membership of the login identity and that of the actor change together or not at all. */
  setMembership(
    fence: number,
    binding: LoginIdentity,
    role: MembershipRole,
    enabled: boolean,
    operator: string,
    actorId?: string | null,
  ): void {
    this.#fenced(fence, () => {
      this.#members.set(binding, role, enabled, operator);
      if (actorId !== undefined && actorId !== null) this.#members.setActor(actorId, role, enabled, operator);
    });
  }

  setActorMembership(fence: number, actorId: string, role: MembershipRole, enabled: boolean, operator: string): void {
    this.#fenced(fence, () => this.#members.setActor(actorId, role, enabled, operator));
  }

  close(): void {
    closeAllSync([() => this.#members.close(), () => this.#accounts.close(), () => this.#actors.close()]);
  }

  #fenced<Result>(token: number, write: () => Result): Result {
    const fence = this.#fence;
    if (!fence) throw new Error("Actor administration requires a commit fence");
    return this.#database.transaction(() => {
      // Asked before the lock is held, the answer could be out of date at the commit.
      fence.pass(token);
      return write();
    });
  }
}
