import { isText } from "@quillmoor/encoding/value-rules";
import { isHumanId } from "@quillmoor/identity-core/patterns";
import { parsePrincipal, principalKey, type VerifiedPrincipal } from "@quillmoor/identity-core/principal";
import type { LoginIdentity } from "@quillmoor/identity-core/types";
import { changed } from "@quillmoor/sql/contract";
import { AuthorityChanges } from "./authority-changes.ts";
import { membershipRevocationRevision } from "./membership-revision.ts";
import {
  PermissionReadCache,
  type PermissionRows,
  permissionKey,
  withPermissionWrite,
} from "./permission-read-cache.ts";
import { permissionWrite, StoreScope, type StoreSource } from "./store-scope.ts";

export type MembershipRole = "admin" | "member";

export interface Membership {
  readonly role: MembershipRole;
  readonly enabled: boolean;
}

export interface MemberRow {
  readonly binding: string;
  readonly role: MembershipRole;
  readonly enabled: number;
}

export interface ActorMemberRow {
  readonly actor_id: string;
  readonly role: MembershipRole;
  readonly enabled: number;
}

export interface AccessAuditEntry {
  readonly id: number;
  readonly at: number;
  readonly operator: string;
  readonly binding: string;
  readonly action: string;
}

/**
 * Who is a member of this server, as administrator or ordinary member: by login identity, and by the human actor
 * behind it. Over an owner's database it answers from memory.
 */
export class MembershipStore {
  readonly permissionProjectionEnabled: boolean;
  readonly #scope: StoreScope;
  readonly #permissions: PermissionReadCache;
  readonly #changes: AuthorityChanges;

  constructor(source: StoreSource, options: { readonly permissionProjection?: boolean } = {}) {
    this.#scope = new StoreScope(source, "memberships");
    this.permissionProjectionEnabled = this.#scope.borrowed && options.permissionProjection !== false;
    try {
      this.#permissions = new PermissionReadCache(() => this.#permissionRows(), {
        enabled: this.permissionProjectionEnabled,
        owner: this.#scope.groupKey,
        dispensable: true,
      });
    } catch (error) {
      this.#scope.close();
      throw error;
    }
    this.#changes = new AuthorityChanges(this.#scope.groupKey);
  }

  get outcome(): StoreScope["outcome"] {
    return this.#scope.outcome;
  }

  membership(identity: LoginIdentity): Membership | null {
    const bindingKey = principalKey(identity);
    const row = this.#permissions.get(permissionKey("member", bindingKey), () =>
      this.#scope.sql<MemberRow>("SELECT binding, role, enabled FROM members WHERE binding = ?").get(bindingKey),
    );
    return membershipOf(row);
  }

  /** The role of an enabled membership. */
  role(identity: LoginIdentity): MembershipRole | null {
    const membership = this.membership(identity);
    return membership?.enabled ? membership.role : null;
  }

  actorMembership(actorId: string): Membership | null {
    const row = this.#permissions.get(permissionKey("actor-member", actorId), () =>
      this.#scope
        .sql<ActorMemberRow>("SELECT actor_id, role, enabled FROM actor_members WHERE actor_id = ?")
        .get(actorId),
    );
    return membershipOf(row);
  }

  list(): MemberRow[] {
    return this.#scope.sql<MemberRow>("SELECT binding, role, enabled FROM members ORDER BY binding").all();
  }

  listActors(): ActorMemberRow[] {
    return this.#scope.sql<ActorMemberRow>("SELECT actor_id, role, enabled FROM actor_members ORDER BY actor_id").all();
  }

  /** The newest thousand entries, newest first. */
  audit(): AccessAuditEntry[] {
    return this.#scope
      .sql<AccessAuditEntry>("SELECT id, at, operator, binding, action FROM access_audit ORDER BY id DESC LIMIT 1000")
      .all();
  }

  revocationRevision(actorId: string, bindings: readonly LoginIdentity[]): number {
    return membershipRevocationRevision(this.#scope.database, actorId, bindings.map(principalKey));
  }

  set(identity: LoginIdentity, role: MembershipRole, enabled: boolean, operator: string): void {
    const bindingKey = validBindingKey(identity);
    if (!isChange(role, enabled, operator)) throw new Error("Invalid membership change");
    this.#write(() => {
      this.#scope
        .sql(`
          INSERT INTO members (binding, role, enabled) VALUES (?, ?, ?)
          ON CONFLICT (binding) DO UPDATE SET role = excluded.role, enabled = excluded.enabled`)
        .run(bindingKey, role, Number(enabled));
      this.#audit(operator, bindingKey, JSON.stringify({ role, enabled }));
    });
  }

  setActor(actorId: string, role: MembershipRole, enabled: boolean, operator: string): void {
    if (!isHumanId(actorId) || !isChange(role, enabled, operator)) throw new Error("Invalid actor membership");
    this.#write(() => {
      this.#scope
        .sql(`
          INSERT INTO actor_members (actor_id, role, enabled) VALUES (?, ?, ?)
          ON CONFLICT (actor_id) DO UPDATE SET role = excluded.role, enabled = excluded.enabled`)
        .run(actorId, role, Number(enabled));
      this.#audit(operator, actorId, JSON.stringify({ role, enabled }));
    });
  }

  /** Moves an enabled membership from the first older subject that has one to the principal's own. */
  bindLegacyAlias(principal: VerifiedPrincipal): void {
    const aliases = principal.aliases.map((subject) => ({ provider: principal.provider, subject }));
    const firstMember = () => aliases.find((alias) => this.role(alias) !== null);
    if (this.membership(principal) || !firstMember()) return;
    this.#write(() => {
      const alias = firstMember();
      if (!alias) return;
      const [bindingKey, aliasKey] = [principalKey(principal), principalKey(alias)];
      this.#addMember(bindingKey, this.role(alias)!);
      // No revocation: the same person goes on under the new subject, and what was sealed for them stays good.
      this.#scope.sql("UPDATE members SET enabled = 0 WHERE binding = ?").run(aliasKey);
      this.#audit("verified-provider", bindingKey, `bind-legacy-alias:${aliasKey}`);
    });
  }

  /** Leaves a membership that the actor already has as it is. */
  importActorMembership(actorId: string, role: MembershipRole): void {
    this.#write(() => {
      const added = this.#scope
        .sql(`
          INSERT INTO actor_members (actor_id, role, enabled) VALUES (?, ?, 1)
          ON CONFLICT (actor_id) DO NOTHING`)
        .run(actorId, role);
      if (changed(added)) this.#audit("verified-provider", actorId, `import-legacy-actor-membership:${role}`);
    });
  }

  /** Happens once for each source, so that a repeated import never undoes later administration. */
  importBindings(source: string, identities: readonly LoginIdentity[]): void {
    if (this.#scope.sql("SELECT 1 FROM access_imports WHERE source = ?").get(source)) return;
    this.#write(() => {
      for (const identity of identities) this.#addMember(validBindingKey(identity), "member");
      this.#scope.sql("INSERT INTO access_imports (source) VALUES (?)").run(source);
      this.#audit("local-operator", source, "legacy-membership-import");
    });
  }

  onAuthorityChanged(listener: () => void): () => void {
    return this.#changes.subscribe(listener);
  }

  /** Publishes what another thread has committed to the same database. */
  ownerCommitted(): void {
    withPermissionWrite(() => {}, this.#permissions);
    this.#changes.emit();
  }

  close(): void {
    this.#permissions.close();
    this.#changes.close();
    this.#scope.close();
  }

  #write(action: () => void): void {
    permissionWrite(this.#scope, this.#permissions, this.#changes, action);
  }

  #addMember(bindingKey: string, role: MembershipRole): void {
    this.#scope
      .sql("INSERT INTO members (binding, role, enabled) VALUES (?, ?, 1) ON CONFLICT (binding) DO NOTHING")
      .run(bindingKey, role);
  }

  #audit(operator: string, subject: string, action: string): void {
    this.#scope
      .sql("INSERT INTO access_audit (at, operator, binding, action) VALUES (?, ?, ?, ?)")
      .run(Date.now(), operator, subject, action);
  }

  *#permissionRows(): PermissionRows {
    for (const row of this.list()) yield [permissionKey("member", row.binding), row];
    for (const row of this.listActors()) yield [permissionKey("actor-member", row.actor_id), row];
  }
}

function membershipOf(row: { role: MembershipRole; enabled: number } | undefined): Membership | null {
  return row ? { role: row.role, enabled: row.enabled === 1 } : null;
}

/** The binding key of an identity that keeps the rules of a verified principal, which here has no name or expiry. */
function validBindingKey(identity: LoginIdentity): string {
  return principalKey(parsePrincipal({ ...identity, displayName: identity.subject, expiresAt: 0 }));
}

function isChange(role: unknown, enabled: unknown, operator: unknown): boolean {
  return (role === "admin" || role === "member") && typeof enabled === "boolean" && isText(operator, { max: 256 });
}
