/*
 * Lets an actor look up servers, projects, models and conversations, read a conversation, and
 * archive or unarchive one, by passing the request to the execution host behind checks of the
 * actor's rights. The path is the same throughout: parse the arguments, check the right, call the
 * host, and where that call is awaited check again before the answer goes out, since rights may
 * end or the core may close meanwhile. What belongs to a server goes by `servers`, which is both
 * the listing and the admission check. Options and archiving go further and ask the storage who
 * owns the conversation, through `ownerRights`.
 */
import {
  CONVERSATION_TAIL_MAX_TURNS,
  type ConversationRef,
  encodeConversationRef,
} from "@quillmoor/appserver-protocol/collaboration";
import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type {
  CollaborationSubmission,
  ConversationDirectory,
  ConversationListing,
  ConversationServer,
  ConversationSuggestions,
  MetadataDiscovery,
} from "../../ledger/execution-port.ts";
import { CollaborationError, fields, optionalText, text } from "../../ledger/fields.ts";
import {
  allowedConversations,
  conversation,
  conversationBaseAllowed,
  conversationDenied,
  conversationOwnerAllowed,
  isAdmitted,
  owns,
  parseConversation,
  serverOf,
} from "../core/access.ts";
import type { ConversationOwner } from "../core/attached-parts.ts";
import { type CollaborationCapabilities, capabilities } from "../core/capabilities.ts";
import type { CollaborationCore } from "../core/core.ts";
import { hostWith, requireFlag, requireServerFlag, unsupportedCapability } from "./host-capabilities.ts";
import { trustedSubmission } from "./submissions.ts";

export interface ConversationReference {
  readonly ref: ConversationRef;
  /** The same reference as text. */
  readonly reference: string;
}

export interface ServerList extends ConversationDirectory {
  /**
   * The generation comes from the caller's context, the id and kind from the actor the core holds.
   */
  readonly actor: { readonly id: string; readonly kind: "human" | "session"; readonly generation: number };
}

export interface ConversationRead {
  readonly ref: ConversationRef;
  /**
   * Set on each read, whatever the history holds. The history is passed on as the host answered
   * it, hence `unknown`.
   */
  readonly externalContext: true;
  readonly history: unknown;
}

export function reference(core: CollaborationCore, context: ActorContext, threadId: string): ConversationReference {
  const value = { serverId: serverOf(core, threadId), threadId: text(threadId) };
  // Checks the right to discover the conversation as well as parsing the pair, so a thread the
  // caller may not know of is never put into text.
  const ref = conversation(core, context, value, "conversation.discover");
  return { ref, reference: encodeConversationRef(ref) };
}

// Servers

export function servers(core: CollaborationCore, context: ActorContext): ServerList {
  // Somebody who isn't admitted gets a 401. A closed core, an unknown actor and a missing right to
  // the directory all give one and the same denial, so the caller can't tell them apart.
  if (!isAdmitted(core, context)) throw new CollaborationError(401, "actor_authentication_required");
  const actor = core.actors.get(context.actorId);
  if (core.closed || !actor || !core.actors.allows(context, "conversation.directory")) throw conversationDenied();
  const directory = hostWith(core, "directory").directory();
  const service = capabilities(core);
  return {
    ...directory,
    servers: directory.servers.map((server) => withServiceFlags(server, service)),
    actor: { id: actor.id, kind: actor.kind, generation: context.generation },
  };
}

/** What a server offers through this service. It says nothing of archiving where the server itself doesn't. */
function withServiceFlags(server: ConversationServer, service: CollaborationCapabilities): ConversationServer {
  // Spreading false adds no member, so a flag whose condition fails leaves the server's own
  // members as they are. With own { create: true, archive: true } and a service that has
  // createLookup but not archive, the result is { create: true, archive: false, createLookup: true
  // }, and no `unarchive` appears. Archiving thus needs both sides to say true.
  const own = server.capabilities;
  return {
    ...server,
    capabilities: {
      ...own,
      ...(own.create === true && service.createLookup && { createLookup: true }),
      ...(own.archive !== undefined && { archive: own.archive === true && service.archive === true }),
      ...(own.unarchive !== undefined && { unarchive: own.unarchive === true && service.unarchive === true }),
    },
  };
}

export async function projects(
  core: CollaborationCore,
  context: ActorContext,
  args: Record<string, unknown>,
  submission: CollaborationSubmission | undefined,
): Promise<unknown> {
  return serverPage(core, context, args, submission, "projects", "projectDiscovery");
}

export async function models(
  core: CollaborationCore,
  context: ActorContext,
  args: Record<string, unknown>,
  submission: CollaborationSubmission | undefined,
): Promise<unknown> {
  return serverPage(core, context, args, submission, "models", "modelDiscovery");
}

/**
 * Fetches one page of a server's projects or models; `member` names both the host's method and the
 * prefix of the submission, `flag` what the server must offer. One synchronous check serves three
 * times: before the call, inside the trusted submission, and on the answer.
 */
async function serverPage(
  core: CollaborationCore,
  context: ActorContext,
  args: Record<string, unknown>,
  submission: CollaborationSubmission | undefined,
  member: "projects" | "models",
  flag: string,
): Promise<unknown> {
  fields(args, ["serverId", "cursor"]);
  const serverId = text(args.serverId);
  // A missing cursor reaches the host as null, not as undefined.
  const cursor = optionalText(args.cursor, 4096) ?? null;
  // Lists the servers anew each time, which also repeats the checks on the actor. A server that
  // isn't listed and one that this core doesn't own give the same 404. The call to `hostWith` at
  // the end is there only for its refusal; its result is dropped.
  const assertCurrent = () => {
    submission?.resourceOwner?.assertCurrent();
    const server = servers(core, context).servers.find((listed) => listed.serverId === serverId);
    if (!server || !owns(core, serverId)) throw conversationUnavailable();
    requireFlag(server, flag);
    hostWith(core, member);
  };
  const trusted = trustedSubmission(context, submission, `conversation-${member}:`, assertCurrent);
  assertCurrent();
  const page = await hostWith(core, member)[member](serverId, cursor, trusted);
  assertCurrent();
  return page;
}

/**
 * One error for every reason why a server can't be used here, so that the answer doesn't tell
 * which it was.
 */
export function conversationUnavailable(): CollaborationError {
  return new CollaborationError(404, "conversation_unavailable");
}

// Listings

export async function discoverMetadata(
  core: CollaborationCore,
  context: ActorContext,
  options: MetadataDiscovery,
): Promise<ConversationListing> {
  // Called for its refusals alone, here and after the await; the list itself isn't needed.
  servers(core, context);
  if (!owns(core, options.serverId)) throw conversationUnavailable();
  const listing = await hostWith(core, "discoverMetadata").discoverMetadata(options);
  servers(core, context);
  // The host's page is cut down to what this caller may discover, so it can come back shorter than
  // the host made it, or empty, while the other members of the listing, such as a cursor, stay. An
  // empty page therefore doesn't mean that the listing has ended.
  const conversations = allowedConversations(core, context, listing.conversations, "conversation.discover");
  return { ...listing, conversations };
}

export async function discover(
  core: CollaborationCore,
  context: ActorContext,
  search: unknown,
  cursor: string | null,
  suggestions?: ConversationSuggestions,
): Promise<ConversationListing> {
  // The refusals have an order: first the caller's right, then whether the host can search at all
  // (409), then the search text (400). A caller without the right learns nothing of the host.
  if (core.closed || !isAdmitted(core, context) || !core.actors.allows(context, "conversation.search")) {
    throw conversationDenied();
  }
  const host = core.execution;
  if (!host.discover) throw new CollaborationError(409, "conversation_discovery_unsupported");
  // An empty search passes; the limit is 256.
  if (!isText(search, { max: 256, empty: true, controls: "no C0" })) throw new CollaborationError(400, "invalid_field");
  const listing = await host.discover(search, cursor, suggestions);
  if (core.closed || !isAdmitted(core, context)) throw conversationDenied();
  const conversations = allowedConversations(core, context, listing.conversations, "conversation.discover");
  // Built member by member, unlike the result of `discoverMetadata`: whatever else the host adds
  // to its listing stays here, and a missing cursor becomes null.
  return { conversations, nextCursor: listing.nextCursor ?? null };
}

// One conversation

export async function metadata(core: CollaborationCore, context: ActorContext, value: unknown): Promise<unknown> {
  const ref = conversation(core, context, value, "conversation.read");
  const found = await hostWith(core, "metadata").metadata(ref);
  // The parsed reference is checked this time, not the caller's value. If the right has gone while
  // the host was working, the answer is dropped.
  conversation(core, context, ref, "conversation.read");
  return found;
}

/** A page of the history from `cursor` on, or its last turns when `tail` says how many. */
export async function readConversation(
  core: CollaborationCore,
  context: ActorContext,
  value: unknown,
  cursor: string | null,
  bounded: boolean,
  tail?: number,
): Promise<ConversationRead> {
  const ref = conversation(core, context, value, "conversation.read");
  // A tail goes only with a bounded read that has no cursor. A tail of 5 passes with `bounded`
  // true and a null cursor; the same 5 with a cursor or an unbounded read, or a tail of 0, gives
  // "invalid_tail". Without a tail this is false too, which is why the next line looks at `tail`
  // first.
  const isTail = bounded && cursor === null && isWholeNumber(tail, 1, CONVERSATION_TAIL_MAX_TURNS);
  if (tail !== undefined && !isTail) throw new CollaborationError(400, "invalid_tail");
  const history = await (tail === undefined ? readPage(core, ref, cursor, bounded) : readTail(core, ref, tail));
  conversation(core, context, ref, "conversation.read");
  return { ref, externalContext: true, history };
}

function readPage(core: CollaborationCore, ref: ConversationRef, cursor: string | null, bounded: boolean): unknown {
  // Each form is asked of the host by itself, so a host may offer one without the other.
  return bounded ? hostWith(core, "readBounded").readBounded(ref, cursor) : hostWith(core, "read").read(ref, cursor);
}

function readTail(core: CollaborationCore, ref: ConversationRef, turns: number): unknown {
  // Two things must hold: the conversation's server has to offer tail reads, and the host has to
  // have the method.
  requireServerFlag(core, ref.serverId, "tailRead");
  return hostWith(core, "readTail").readTail(ref, turns);
}

export async function executionOptions(
  core: CollaborationCore,
  context: ActorContext,
  args: Record<string, unknown>,
  submission: CollaborationSubmission | undefined,
): Promise<unknown> {
  fields(args, ["reference"]);
  const ref = parseConversation(args.reference);
  // What must hold whoever owns the conversation. `ownerRights` runs it again before each look at
  // the owner.
  const assertScope = () => {
    submission?.resourceOwner?.assertCurrent();
    if (!conversationBaseAllowed(core, context, ref)) throw conversationDenied();
    if (!core.readConversationOwner) throw unsupportedCapability();
    hostWith(core, "options");
    requireServerFlag(core, ref.serverId, "executionOptions");
  };
  // Has to run before `authorize`, which calls `readConversationOwner` without asking whether
  // there is one.
  assertScope();
  const rights = ownerRights(core, context, ref, "conversation.read", assertScope);
  // Must come before the submission is used: until the owner has been read, `assertCurrent` would
  // judge by a null owner.
  await rights.authorize();
  const trusted = trustedSubmission(context, submission, "conversation-options:", rights.assertCurrent);
  const options = await hostWith(core, "options").options(ref, trusted);
  // Reads the owner once more, so options fetched while the conversation changed hands are held
  // back.
  await rights.authorize();
  return options;
}

export async function setConversationArchived(
  core: CollaborationCore,
  context: ActorContext,
  action: "archive" | "unarchive",
  args: Record<string, unknown>,
  submission: CollaborationSubmission | undefined,
): Promise<unknown> {
  fields(args, ["reference"]);
  const ref = parseConversation(args.reference);
  // Archiving is for people: an actor of kind "session" is denied even where it could read the
  // conversation.
  const assertScope = () => {
    const isPerson = core.actors.get(context.actorId)?.kind === "human";
    if (!isCurrent(submission) || !isPerson || !conversationBaseAllowed(core, context, ref)) throw conversationDenied();
  };
  assertScope();
  const host = hostWith(core, "setArchived");
  if (!core.readConversationOwner) throw unsupportedCapability();
  const { assertCurrent, authorize } = ownerRights(core, context, ref, `conversation.${action}`, assertScope);
  await authorize();
  // Asked only after the owner's right is settled, so a caller without it hears of the denial and
  // not of what the server can do.
  requireServerFlag(core, ref.serverId, action);
  const trusted = trustedSubmission(context, submission, "conversation-archive:", assertCurrent);
  // Gives the host a way to read the owner anew right before it writes. What `authorize` resolves
  // to is the synchronous check, which the host can repeat with no await in between.
  const resourceOwner = { ...trusted.resourceOwner, authorizeWrite: authorize };
  const result = await host.setArchived(ref, action, { ...trusted, resourceOwner });
  // The host has acted by now. A refusal here keeps the result from the caller, but nothing here
  // takes the change back.
  await authorize();
  return result;
}

/**
 * Without a submission or a resource owner nothing can have ended, and the answer is true.
 */
function isCurrent(submission: CollaborationSubmission | undefined): boolean {
  try {
    submission?.resourceOwner?.assertCurrent();
    return true;
  } catch {
    // Whatever ended the caller's resource, the caller hears only that archiving is denied.
    return false;
  }
}

/**
 * The caller's right on a conversation whose owner the storage names. `assertCurrent` goes by the owner last read, so
 * that the host can call it just before it writes; `authorize` reads the owner anew and answers that check.
 */
function ownerRights(
  core: CollaborationCore,
  context: ActorContext,
  ref: ConversationRef,
  action: string,
  assertScope: () => void,
) {
  // Shared by the two functions below: `authorize` writes it, `assertCurrent` reads it.
  let owner: ConversationOwner | null = null;
  const assertCurrent = () => {
    assertScope();
    if (!conversationOwnerAllowed(core, context, ref, action, owner)) throw conversationDenied();
  };
  const authorize = async () => {
    // The assertion rests on the callers, which both refuse earlier when the core can't read
    // owners.
    owner = await core.readConversationOwner!(ref.threadId);
    assertCurrent();
    return assertCurrent;
  };
  return { assertCurrent, authorize };
}
