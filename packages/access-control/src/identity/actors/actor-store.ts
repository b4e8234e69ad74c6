import type {
  ActorContext,
  ActorRecord,
  CredentialRow,
  HumanReservation,
  IssuedCredential,
  LoginIdentity,
} from "@quillmoor/identity-core/types";
import { notify, subscribe } from "../permissions/listeners.ts";
import type { StoreSource } from "../permissions/store-scope.ts";
import * as logins from "./actor-bindings.ts";
import {
  ActorCore,
  type ActorRow,
  type ActorStoreOptions,
  actorRecord,
  type HumanRegistrationListener,
  type HumanReservationResolver,
  type IdentityListener,
  type ResourceAuthority,
} from "./actor-core.ts";
import * as grants from "./actor-grants.ts";
import * as identities from "./actor-identities.ts";
import * as reservations from "./actor-reservations.ts";
import * as sessions from "./actor-sessions.ts";

interface ActorAuditEntry {
  readonly id: number;
  readonly at: number;
  readonly operator: string;
  readonly actor_id: string;
  readonly action: string;
  readonly resource: string | null;
}

/**
 * Everyone who can act on a server: humans with their login identities, session actors with their credentials,
 * and what each of them may do. Over an owner's database it answers from memory; what another thread committed
 * there reaches it through `ownerCommitted` and the accepting methods.
 */
export class ActorStore {
  readonly #core: ActorCore;

  constructor(source: StoreSource, now: () => number = Date.now, options: ActorStoreOptions = {}) {
    this.#core = new ActorCore(source, now, options);
  }

  /** The random id of this database, part of every actor id and session token. */
  get authority(): string {
    return this.#core.authority;
  }

  get outcome(): ActorCore["outcome"] {
    return this.#core.outcome;
  }

  get now(): () => number {
    return this.#core.now;
  }

  // Actors

  get(id: string): ActorRecord | null {
    return this.#core.get(id);
  }

  list(): ActorRecord[] {
    return this.#core.sql<ActorRow>("SELECT * FROM actors ORDER BY created_at, id").all().map(actorRecord);
  }

  isCurrent(context: ActorContext): boolean {
    return this.#core.isCurrent(context);
  }

  /** Switching an actor off or on retires every context and credential it had. */
  setEnabled(id: string, enabled: boolean, operator: string): void {
    if (typeof enabled !== "boolean" || !this.get(id)) throw new Error("Invalid actor");
    const state = enabled ? 1 : 0;
    this.#core.write(() => {
      if (!enabled) reservations.revokeReservations(this.#core, id);
      this.#core
        .sql("UPDATE actors SET enabled = ?, generation = generation + 1 WHERE id = ? AND enabled <> ?")
        .run(state, id, state);
      this.#core.audit(operator, id, enabled ? "enable" : "disable");
    });
  }

  /** The newest thousand entries, newest first. */
  audit(): ActorAuditEntry[] {
    return this.#core.sql<ActorAuditEntry>("SELECT * FROM actor_audit ORDER BY id DESC LIMIT 1000").all();
  }

  // Login identities of humans

  findHuman(identity: LoginIdentity): ActorRecord | null {
    return logins.findHuman(this.#core, identity);
  }

  bindings(actorId: string): LoginIdentity[] {
    return logins.bindings(this.#core, actorId);
  }

  /** Only for a principal that its provider has verified and the caller has admitted. */
  resolveHuman(verified: unknown): ActorContext | null {
    return identities.resolveHuman(this.#core, verified);
  }

  /** Both arguments must come from verified logins of their own. */
  bindHuman(owner: ActorContext, verified: unknown): boolean {
    return identities.bindHuman(this.#core, owner, verified);
  }

  unbindHuman(owner: ActorContext, binding: LoginIdentity): void {
    identities.unbindHuman(this.#core, owner, binding);
  }

  // Humans whom a trusted directory knows before their first login

  reserveHuman(request: HumanReservation): ActorRecord {
    return reservations.reserveHuman(this.#core, request);
  }

  findReservedHuman(identity: LoginIdentity): ActorRecord | null {
    return reservations.findReservedHuman(this.#core, identity);
  }

  isReservedHuman(actorId: string): boolean {
    return reservations.isReservedHuman(this.#core, actorId);
  }

  acceptReservedHuman(record: ActorRecord): void {
    reservations.acceptReservedHuman(this.#core, record);
  }

  registerHumanReservationResolver(resolver: HumanReservationResolver): () => void {
    return subscribe(this.#core.reservationResolvers, resolver);
  }

  // Session actors and their credentials

  createSession(displayName: string, operator: string | null = null): ActorRecord {
    return sessions.createSession(this.#core, displayName, operator);
  }

  renameSession(id: string, displayName: string, operator: string): void {
    sessions.renameSession(this.#core, id, displayName, operator);
  }

  issueCredential(id: string, expiresAt: number, operator: string): IssuedCredential {
    return sessions.issueCredential(this.#core, id, expiresAt, operator);
  }

  revokeCredential(credentialId: string, operator: string): void {
    sessions.revokeCredential(this.#core, credentialId, operator);
  }

  authenticateSession(token: unknown): ActorContext | null {
    return sessions.authenticateSession(this.#core, token);
  }

  acceptCreatedSession(record: ActorRecord): void {
    sessions.acceptCreatedSession(this.#core, record);
  }

  acceptCreatedCredential(row: CredentialRow): void {
    sessions.acceptCreatedCredential(this.#core, row);
  }

  acceptRetiredCredential(credentialId: string): void {
    sessions.acceptRetiredCredential(this.#core, credentialId);
  }

  acceptSessionPresentation(id: string, displayName: string, revision: number): void {
    sessions.acceptSessionPresentation(this.#core, id, displayName, revision);
  }

  // Grants and standing capabilities

  /** The registry itself as something to hold grants on. */
  get managementResource(): string {
    return grants.managementResource(this.#core);
  }

  registerResourceAuthority(owns: ResourceAuthority): () => void {
    return subscribe(this.#core.resourceAuthorities, owns);
  }

  checkGrant(actorId: string, resource: string, action: string, enabled: boolean): void {
    grants.checkGrant(this.#core, actorId, resource, action, enabled);
  }

  setGrant(
    actorId: string,
    resource: string,
    action: string,
    enabled: boolean,
    operator: string,
    options: grants.GrantOptions = {},
  ): void {
    grants.setGrant(this.#core, actorId, resource, action, enabled, operator, options);
  }

  /** Whether an exact grant exists. A malformed resource or action is an error, not a denial. */
  can(context: ActorContext, resource: string, action: string): boolean {
    return grants.can(this.#core, context, resource, action);
  }

  /** Checks an admitted operation again; it never authenticates a request. */
  canAdmitted(actorId: string, generation: number, resource: string, action: string): boolean {
    return grants.canAdmitted(this.#core, actorId, generation, resource, action);
  }

  /** Whether the standing policy lets the actor use a capability; `use` spends one where uses are counted. */
  allows(context: ActorContext, capability: string, resource?: string, use = false): boolean {
    return grants.allows(this.#core, context, capability, resource, use);
  }

  /** Checks an admitted operation again; it never authenticates a request. */
  allowsAdmitted(actorId: string, generation: number, capability: string, resource?: string): boolean {
    return grants.allowsAdmitted(this.#core, actorId, generation, capability, resource);
  }

  // Observers: they hear of changes and confer nothing

  onAuthorityChanged(listener: () => void): () => void {
    return this.#core.changes.subscribe(listener);
  }

  onIdentityChanged(listener: IdentityListener): () => void {
    return subscribe(this.#core.identityListeners, listener);
  }

  onHumanRegistered(listener: HumanRegistrationListener): () => void {
    return subscribe(this.#core.registrationListeners, listener);
  }

  /** Whether a login must be resolved here because a storage owner on another thread wouldn't run these hooks. */
  get hasLocalRegistrationHooks(): boolean {
    return this.#core.reservationResolvers.size > 0 || this.#core.registrationListeners.size > 0;
  }

  /** Publishes what a storage owner has committed to the database that this store reads. */
  ownerCommitted(identityChanged?: string): void {
    this.#core.reload();
    if (identityChanged !== undefined) notify(this.#core.identityListeners, [identityChanged]);
  }

  close(): void {
    this.#core.close();
  }
}
