import { randomUUID } from "@quillmoor/encoding/digests";
import { isText } from "@quillmoor/encoding/value-rules";
import { actorName } from "@quillmoor/identity-core/patterns";
import type { VerifiedPrincipal } from "@quillmoor/identity-core/principal";
import type {
  ActorContext,
  ActorKind,
  ActorRecord,
  CredentialRow,
  ReservationClaim,
} from "@quillmoor/identity-core/types";
import { SqlAccess } from "@quillmoor/sql/statements";
import { hasTable } from "@quillmoor/sql/tables";
import { AuthorityChanges } from "../permissions/authority-changes.ts";
import {
  PermissionReadCache,
  type PermissionRows,
  permissionKey,
  withPermissionWrite,
} from "../permissions/permission-read-cache.ts";
import { permissionWrite, StoreScope, type StoreSource } from "../permissions/store-scope.ts";
import { type ActorPolicy, actorPolicyFromEnvironment } from "./actor-policy.ts";

const DAY_MS = 86_400_000;

export interface ActorStoreOptions {
  /** The standing policy; without it the process environment chooses one. */
  readonly policy?: ActorPolicy;
  /**
   * Whether reads are answered from memory: on by default over an owner's database, never over a file. Leave it off
   * where a caller's transaction may be open: rows would be published that can still be rolled back.
   */
  readonly permissionProjection?: boolean;
}

export type HumanReservationResolver = (principal: VerifiedPrincipal) => ReservationClaim | null;
export type HumanRegistrationListener = (principal: VerifiedPrincipal, context: ActorContext) => void;
export type IdentityListener = (actorId: string) => void;
/** Whether a trusted component of this thread owns a resource, so that grants on it can be checked. */
export type ResourceAuthority = (resource: string) => boolean;

export interface ActorRow {
  readonly id: string;
  readonly kind: ActorKind;
  readonly display_name: string;
  readonly enabled: number;
  readonly generation: number;
  readonly created_at: number;
  readonly created_by: string | null;
}

export interface BindingRow {
  readonly binding: string;
  readonly actor_id: string;
}

/** What the rooms of the actor registry share: its database, its projection, its writes and its listeners. */
export class ActorCore extends SqlAccess {
  readonly now: () => number;
  readonly policy: ActorPolicy;
  readonly outcome: StoreScope["outcome"];
  /** The random id of this database, part of every actor id and session token. */
  readonly authority: string;
  /** Standalone files of the older layout have no table for them. */
  readonly reservationsAvailable: boolean;
  /** False when every read goes to the database. */
  readonly projected: boolean;
  readonly permissions: PermissionReadCache;
  readonly changes: AuthorityChanges;

  readonly reservationResolvers = new Set<HumanReservationResolver>();
  readonly registrationListeners = new Set<HumanRegistrationListener>();
  readonly identityListeners = new Set<IdentityListener>();
  readonly resourceAuthorities = new Set<ResourceAuthority>();

  readonly #scope: StoreScope;

  constructor(source: StoreSource, now: () => number, options: ActorStoreOptions) {
    const scope = new StoreScope(source, "actors");
    super(scope.database);
    this.#scope = scope;
    this.now = now;
    this.policy = options.policy ?? actorPolicyFromEnvironment();
    this.outcome = this.#scope.outcome;
    this.projected = this.#scope.borrowed && options.permissionProjection !== false;
    try {
      this.database.exec("PRAGMA foreign_keys=ON");
      this.reservationsAvailable = hasTable(this.database, "actor_human_reservations");
      this.authority = this.#readAuthority() ?? this.#createAuthority();
      this.permissions = new PermissionReadCache(() => this.#permissionRows(), {
        enabled: this.projected,
        owner: this.#scope.groupKey,
        dispensable: true,
      });
    } catch (error) {
      this.#scope.close();
      throw error;
    }
    this.changes = new AuthorityChanges(this.#scope.groupKey);
  }

  /** One write of the registry; inside a caller's transaction it is a part of that. */
  write<Result>(action: () => Result): Result {
    return permissionWrite(this.#scope, this.permissions, this.changes, action);
  }

  /** Reads again what another connection has committed. */
  reload(): void {
    withPermissionWrite(() => {}, this.permissions);
    this.changes.emit();
  }

  /** Every write leaves a row here, in its own transaction. */
  audit(operator: string, actorId: string, action: string, resource: string | null = null): void {
    if (!isText(operator, { max: 512 })) throw new Error("Invalid actor operator");
    this.sql("INSERT INTO actor_audit (at, operator, actor_id, action, resource) VALUES (?, ?, ?, ?, ?)").run(
      this.now(),
      operator,
      actorId,
      action,
      resource,
    );
  }

  get(id: string): ActorRecord | null {
    const row = this.#actor(id);
    return row ? actorRecord(row) : null;
  }

  isCurrent(context: ActorContext): boolean {
    const { actorId, generation, credentialId, expiresAt } = context;
    const actor = this.#actor(actorId);
    if (actor?.enabled !== 1 || actor.generation !== generation) return false;
    if (!Number.isSafeInteger(expiresAt) || expiresAt <= this.now()) return false;
    if (credentialId === null) return actor.kind === "human";
    const credential = this.#credential(credentialId);
    return (
      actor.kind === "session" &&
      credential?.actor_id === actorId &&
      credential.enabled === 1 &&
      credential.generation === generation &&
      credential.expires_at >= expiresAt
    );
  }

  /** Registers an enabled actor, inside a write. */
  create(kind: ActorKind, displayName: string, operator: string | null): ActorRecord {
    const actor = this.insert(kind, actorName(displayName), true, operator);
    this.audit(operator ?? "verified-provider", actor.id, "register");
    return actor;
  }

  /** Adds an actor of the first generation, under a new id. */
  insert(kind: ActorKind, displayName: string, enabled: boolean, createdBy: string | null): ActorRecord {
    const id = `${this.idPrefix(kind)}${randomUUID()}`;
    const actor: ActorRecord = { id, kind, displayName, enabled, generation: 1, createdAt: this.now(), createdBy };
    this.sql(`
      INSERT INTO actors (id, kind, display_name, enabled, generation, created_at, created_by)
      VALUES (?, ?, ?, ?, ?, ?, ?)`).run(
      id,
      kind,
      displayName,
      Number(enabled),
      actor.generation,
      actor.createdAt,
      createdBy,
    );
    return Object.freeze(actor);
  }

  /** What the ids of this registry's actors begin with. */
  idPrefix(kind: ActorKind): string {
    return `${kind}://${this.authority}/`;
  }

  /** Shows a projected registry an actor that another thread has just committed, unless it is there already. */
  publish({ id, kind, displayName, enabled, generation, createdAt, createdBy }: ActorRecord): void {
    const row: ActorRow = {
      id,
      kind,
      display_name: displayName,
      enabled: Number(enabled),
      generation,
      created_at: createdAt,
      created_by: createdBy,
    };
    this.permissions.seedMissing(permissionKey("actor", id), row);
  }

  close(): void {
    this.permissions.close();
    this.changes.close();
    this.registrationListeners.clear();
    this.identityListeners.clear();
    this.#scope.close();
  }

  #actor(id: string): ActorRow | undefined {
    return this.permissions.get(permissionKey("actor", id), () =>
      this.sql<ActorRow>("SELECT * FROM actors WHERE id = ?").get(id),
    );
  }

  #credential(id: string): CredentialRow | undefined {
    return this.permissions.get(permissionKey("credential", id), () =>
      this.sql<CredentialRow>("SELECT * FROM actor_credentials WHERE id = ?").get(id),
    );
  }

  #readAuthority(): string | undefined {
    return this.sql<{ id: string }>("SELECT id FROM actor_authority WHERE singleton = 1").get()?.id;
  }

  /** Runs only where the row is missing: an idle write would wait for the lock of whoever is writing just then. */
  #createAuthority(): string {
    this.sql("INSERT INTO actor_authority (singleton, id) VALUES (1, ?) ON CONFLICT (singleton) DO NOTHING").run(
      randomUUID(),
    );
    return this.#readAuthority()!;
  }

  *#permissionRows(): PermissionRows {
    for (const row of this.sql<ActorRow>("SELECT * FROM actors").iterate()) {
      yield [permissionKey("actor", row.id), row];
    }
    const bindings = new Map<string, BindingRow[]>();
    for (const row of this.sql<BindingRow>("SELECT binding, actor_id FROM actor_bindings ORDER BY binding").all()) {
      yield [permissionKey("binding", row.binding), row];
      const own = bindings.get(row.actor_id);
      if (own) own.push(row);
      else bindings.set(row.actor_id, [row]);
    }
    for (const [actorId, rows] of bindings) yield [permissionKey("bindings", actorId), rows];
    // Credentials are never deleted, and those that have long expired would fill the projection for good. The others
    // stay, since a clock that is ahead may be put back.
    const credentials = this.sql<CredentialRow>(
      "SELECT id, actor_id, generation, expires_at, enabled FROM actor_credentials WHERE expires_at > ?",
    );
    for (const row of credentials.iterate(this.now() - DAY_MS)) yield [permissionKey("credential", row.id), row];
    const grants = this.sql<{ actor_id: string; resource: string; action: string }>(
      "SELECT actor_id, resource, action FROM actor_grants WHERE enabled = 1",
    );
    for (const row of grants.iterate()) yield [permissionKey("grant", row.actor_id, row.resource, row.action), true];
  }
}

export function actorRecord(row: ActorRow): ActorRecord {
  return Object.freeze({
    id: row.id,
    kind: row.kind,
    displayName: row.display_name,
    enabled: row.enabled === 1,
    generation: row.generation,
    createdAt: row.created_at,
    createdBy: row.created_by,
  });
}
