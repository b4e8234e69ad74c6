import {
  type ConversationRef,
  conversationRef,
  encodeConversationRef,
  parseConversationRef,
} from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CrewPass } from "../../crews/crew-records.ts";
import { legacyRequestHostId } from "../../ledger/execution-state.ts";
import { CollaborationError } from "../../ledger/fields.ts";
import type { ExecutionRequestRow } from "../../ledger/ledger-rows.ts";
import { canMessage } from "./assistant-line.ts";
import type { ConversationOwner } from "./attached-parts.ts";
import type { CollaborationCore } from "./core.ts";

// Actors

/** Whether the context still holds and the service's host lets its actor in. */
export function isAdmitted(core: CollaborationCore, context: ActorContext): boolean {
  return core.actors.isCurrent(context) && core.admittedActor(context.actorId);
}

/** Whether one actor may do something to another: by crew rules, by an exact grant, or as a person and their bot. */
export function allows(core: CollaborationCore, context: ActorContext, targetActorId: string, action: string): boolean {
  const decided = core.attached.crew?.contact.decide(context, targetActorId, action) ?? null;
  return (
    (decided ?? core.actors.can(context, targetActorId, action)) ||
    isOnPersonalLine(core, context, targetActorId, action)
  );
}

/** A person and their assistant always reach each other; only the person may set the other to work. */
function isOnPersonalLine(
  core: CollaborationCore,
  context: ActorContext,
  targetActorId: string,
  action: string,
): boolean {
  const carries =
    action === "message.send" || (action === "execution.queue" && core.actors.get(context.actorId)?.kind === "human");
  return carries && canMessage(core, context, targetActorId);
}

/** A pass of crew routing stands in for the right, never for the rest. */
export function requireAction(
  core: CollaborationCore,
  context: ActorContext,
  targetActorId: string,
  action: string,
  pass?: CrewPass,
): void {
  const permitted =
    !core.closed &&
    core.actors.isCurrent(context) &&
    core.actors.get(targetActorId)?.enabled === true &&
    (pass?.allows(targetActorId, action) || allows(core, context, targetActorId, action));
  if (!permitted) throw new CollaborationError(403, "actor_action_denied");
}

// Servers and hosts

export function owns(core: CollaborationCore, serverId: string): boolean {
  if (!core.port) return false;
  return core.port.owns?.(serverId) ?? serverId === core.port.serverId;
}

/** Grants may name the conversations of a server that this service owns. */
export function ownsResource(core: CollaborationCore, resource: string): boolean {
  const ref = parseConversationRef(resource);
  return ref !== null && owns(core, ref.serverId);
}

export function serverOf(core: CollaborationCore, threadId: string): string | undefined {
  return core.execution.serverForThread?.(threadId) ?? core.execution.serverId;
}

export function hostOf(core: CollaborationCore, serverId: string): string {
  return core.execution.hostForServer?.(serverId) ?? core.execution.hostId;
}

// Conversations

export function conversationBaseAllowed(core: CollaborationCore, context: ActorContext, ref: ConversationRef): boolean {
  return !core.closed && isAdmitted(core, context) && owns(core, ref.serverId) && core.resourceAccess(context, ref);
}

/**
 * A conversation with an owner on its own server is the owner's, and others need an exact grant. One without is open
 * to whoever shares its server's history.
 */
export function conversationOwnerAllowed(
  core: CollaborationCore,
  context: ActorContext,
  ref: ConversationRef,
  action: string,
  owned: ConversationOwner | null,
): boolean {
  if (owned?.serverId === ref.serverId) {
    return owned.ownerActorId === context.actorId || hasConversationGrant(core, context, resourceOf(ref), action);
  }
  const resource = resourceOf(ref);
  return (
    (resource !== null && core.actors.allows(context, "conversation.shared-history", resource)) ||
    hasConversationGrant(core, context, resource, action)
  );
}

export function conversationAllowed(
  core: CollaborationCore,
  context: ActorContext,
  ref: ConversationRef,
  action: string,
): boolean {
  return (
    conversationBaseAllowed(core, context, ref) &&
    conversationOwnerAllowed(core, context, ref, action, core.orchestration.relation(ref.threadId))
  );
}

/** Narrows a listing to the conversations that `conversationAllowed` lets through, with one query for their owners. */
export function allowedConversations<Listed extends { readonly ref: ConversationRef }>(
  core: CollaborationCore,
  context: ActorContext,
  listing: readonly Listed[],
  action: string,
): Listed[] {
  const owners = core.orchestration.owners(listing.map(({ ref }) => ref.threadId));
  return listing.filter(
    ({ ref }) =>
      conversationBaseAllowed(core, context, ref) &&
      conversationOwnerAllowed(core, context, ref, action, owners.get(ref.threadId) ?? null),
  );
}

/** The longest resource that a grant can name. */
export const MAX_RESOURCE = 1024;

function hasConversationGrant(
  core: CollaborationCore,
  context: ActorContext,
  resource: string | null,
  action: string,
): boolean {
  return resource !== null && resource.length <= MAX_RESOURCE && core.actors.can(context, resource, action);
}

/** Null for a conversation that no text can name: an engine may list one, and the rest of its list still counts. */
function resourceOf(ref: ConversationRef): string | null {
  try {
    return encodeConversationRef(ref);
  } catch {
    return null;
  }
}

export function parseConversation(value: unknown): ConversationRef {
  const ref = typeof value === "string" ? parseConversationRef(value) : validConversation(value);
  if (!ref) throw new CollaborationError(400, "invalid_reference");
  return ref;
}

function validConversation(value: unknown): ConversationRef | null {
  try {
    return conversationRef(value);
  } catch {
    // Its one failure says that the value is no reference.
    return null;
  }
}

/** The conversation that a caller names, once the caller may do the action there. */
export function conversation(
  core: CollaborationCore,
  context: ActorContext,
  value: unknown,
  action: string,
): ConversationRef {
  const ref = parseConversation(value);
  if (!conversationAllowed(core, context, ref, action)) throw conversationDenied();
  return ref;
}

export function conversationDenied(): CollaborationError {
  return new CollaborationError(403, "conversation_action_denied");
}

// Whose request is it? Four callers ask four different questions, and with several servers on a host their answers
// differ.

type RequestTarget = Pick<ExecutionRequestRow, "target_kind" | "server_id" | "host_id">;

/** A turn of the thread can only have started from a request to the thread's own server, or to this host. */
export function startsHere(core: CollaborationCore, request: RequestTarget, threadId: string): boolean {
  return request.target_kind === "conversation"
    ? request.server_id === serverOf(core, threadId)
    : isOnThisHost(core, request);
}

/** Models run for requests to any server of this host. */
export function runsHere(core: CollaborationCore, request: RequestTarget): boolean {
  return request.target_kind === "conversation"
    ? request.server_id !== null && owns(core, request.server_id)
    : isOnThisHost(core, request);
}

/** Usage is told of the default server's requests only. */
export function isAccountedHere(core: CollaborationCore, request: RequestTarget): boolean {
  return request.server_id === null
    ? request.host_id === core.execution.hostId
    : request.server_id === core.execution.serverId;
}

/** The engine's queue names the server for which it claims an input. Session actors run on the default one. */
export function isClaimedBy(core: CollaborationCore, request: RequestTarget, serverId: string | undefined): boolean {
  return serverId === (request.target_kind === "conversation" ? request.server_id : core.execution.serverId);
}

function isOnThisHost(core: CollaborationCore, request: RequestTarget): boolean {
  return (request.host_id ?? legacyRequestHostId) === core.execution.hostId;
}
