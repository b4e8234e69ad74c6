/*
 * Answers whether an actor may act, by two routes: a stored grant for one resource and action, or
 * the standing that core.policy gives it for a capability. Each route has one entry for a live
 * context and one for an operation admitted earlier, and both establish the actor before they
 * consult the grant or the policy. Grants are written by setGrant, normally after checkGrant has
 * found someone to vouch for the resource.
 */
import { isText } from "@quillmoor/encoding/value-rules";
import type { ActorContext, ActorRecord } from "@quillmoor/identity-core/types";
import { permissionKey } from "../permissions/permission-read-cache.ts";
import type { ActorCore } from "./actor-core.ts";
import type { StandingRequest } from "./actor-policy.ts";

export interface GrantOptions {
  /** Set by a storage owner whose caller has run `checkGrant` on the thread that knows the resource's authority. */
  readonly authorityChecked?: boolean;
}

/**
 * Resources in which there is nothing to find fault with: a plain host, and neither query nor fragment. They are
 * almost all, and spare each permission check a URL parser. Web schemes have host rules of their own.
 */
const PLAIN_RESOURCE = /^(?!(?:https?|wss?|ftp|file):)[a-z][a-z0-9+.-]*:\/\/[A-Za-z0-9._-]+(?:\/[^?#\0-\x20]*)?$/;

/** Refuses a malformed resource or action. */
export function permission(resource: unknown, action: unknown): void {
  const mayBeValid =
    isText(resource, { max: 1024 }) && typeof action === "string" && /^[a-z][a-z0-9:._-]{0,63}$/.test(action);
  // A port, a percent sign or a web scheme does not match here and takes the slower path below.
  if (mayBeValid && PLAIN_RESOURCE.test(resource)) return;
  if (!mayBeValid || !/^[a-z][a-z0-9+.-]*:\/\/[^\0-\x20]*$/.test(resource)) throw new Error("Invalid actor permission");
  const { host, username, password, search, hash } = new URL(resource);
  if (!host || username || password || search || hash) throw new Error("Invalid actor resource");
}

export function managementResource(core: ActorCore): string {
  return `actor-registry://${core.authority}`;
}

export function checkGrant(core: ActorCore, actorId: string, resource: string, action: string, enabled: boolean): void {
  permission(resource, action);
  if (!core.get(actorId) || typeof enabled !== "boolean") throw new Error("Invalid actor grant");
  // The registry vouches for itself and for its own actors, whose ids serve as resources; anything
  // else needs a registered authority that answers exactly true.
  if (resource === managementResource(core) || core.get(resource)) return;
  for (const owns of core.resourceAuthorities) if (owns(resource) === true) return;
  throw new Error("Resource authority required");
}

export function setGrant(
  core: ActorCore,
  actorId: string,
  resource: string,
  action: string,
  enabled: boolean,
  operator: string,
  { authorityChecked = false }: GrantOptions,
): void {
  // When the check is skipped, nothing here looks at the format, the actor or the type of enabled,
  // so the caller must have run checkGrant with the same values.
  if (!authorityChecked) checkGrant(core, actorId, resource, action, enabled);
  // A revocation keeps the row with enabled = 0, and a later grant sets the same row back to 1.
  // The audit entry belongs to the same write as the change.
  core.write(() => {
    core
      .sql(`
        INSERT INTO actor_grants (actor_id, resource, action, enabled) VALUES (?, ?, ?, ?)
        ON CONFLICT (actor_id, resource, action) DO UPDATE SET enabled = excluded.enabled`)
      .run(actorId, resource, action, enabled ? 1 : 0);
    core.audit(operator, actorId, `${enabled ? "grant" : "revoke"}:${action}`, resource);
  });
}

export function can(core: ActorCore, context: ActorContext, resource: string, action: string): boolean {
  permission(resource, action);
  return core.isCurrent(context) && isGranted(core, context.actorId, resource, action);
}

export function canAdmitted(
  core: ActorCore,
  actorId: string,
  generation: number,
  resource: string,
  action: string,
): boolean {
  // Runs first so that a malformed question throws even for an unknown or disabled actor.
  permission(resource, action);
  return admittedActor(core, actorId, generation) !== null && isGranted(core, actorId, resource, action);
}

export function allows(
  core: ActorCore,
  context: ActorContext,
  capability: string,
  resource: string | undefined,
  use: boolean,
): boolean {
  return core.isCurrent(context) && stands(core, core.get(context.actorId), capability, resource, use);
}

export function allowsAdmitted(
  core: ActorCore,
  actorId: string,
  generation: number,
  capability: string,
  resource: string | undefined,
): boolean {
  // Passes use as false, so a policy that counts uses, as the one for waking channels does, notes
  // nothing for this question.
  return stands(core, admittedActor(core, actorId, generation), capability, resource, false);
}

/** The actor of an operation that was admitted earlier, unless it was disabled or changed since. */
function admittedActor(core: ActorCore, actorId: string, generation: number): ActorRecord | null {
  const actor = core.get(actorId);
  return actor?.enabled && actor.generation === generation ? actor : null;
}

function isGranted(core: ActorCore, actorId: string, resource: string, action: string): boolean {
  // The key names the actor, resource and action that the query filters by, so different grants do
  // not share a remembered answer. A revoked row is filtered out by the query and looks the same
  // as no row.
  const grant = core.permissions.get<unknown>(permissionKey("grant", actorId, resource, action), () =>
    core
      .sql("SELECT 1 FROM actor_grants WHERE actor_id = ? AND resource = ? AND action = ? AND enabled = 1")
      .get(actorId, resource, action),
  );
  return grant !== undefined;
}

function stands(
  core: ActorCore,
  actor: ActorRecord | null,
  capability: string,
  resource: string | undefined,
  use: boolean,
): boolean {
  if (!actor) return false;
  // Optional fields are left out rather than set to undefined, and freezing keeps a policy from
  // replacing the fields of the request.
  const request: StandingRequest = Object.freeze({
    actor,
    capability,
    ...(resource !== undefined && { resource }),
    ...(use && { use }),
  });
  try {
    // Comparing with true refuses truthy values too, among them the promise of an asynchronous
    // policy.
    return core.policy(request) === true;
  } catch {
    // A policy that can't decide has not allowed anything.
    return false;
  }
}
