/*
 * Creates conversations on an engine host and remembers, per actor and operation key, how far each
 * creation got. A request is validated and authorized, then goes either straight to the host or,
 * where receipts are kept, through a claim that is stored before the host is called. The host
 * reports the allocated thread through a callback and the receipt advances from claimed to created
 * and then to the fate of the first message, or to rejected. Repeats and lookups turn that stored
 * state back into a result. Rights are checked again after waiting, since they can be lost
 * meanwhile.
 */
import { isAbsolute } from "node:path";
import {
  type ConversationRef,
  conversationRef,
  isConversationInitialPermissionMode,
} from "@quillmoor/appserver-protocol/collaboration";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { isText } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type {
  ConversationCreationKey,
  ConversationCreationReceipt,
} from "@quillmoor/storage-node/storage-methods/conversation-creations";
import type {
  CollaborationSubmission,
  ConversationCreationResult,
  ConversationCreationTarget,
  TrustedSubmission,
} from "../../ledger/execution-port.ts";
import {
  CollaborationError,
  creationOperationKey,
  fields,
  MAX_CONTENT,
  optionalText,
  text,
} from "../../ledger/fields.ts";
import { conversationBaseAllowed, conversationDenied, isAdmitted, owns } from "../core/access.ts";
import type { CreationReceipts } from "../core/attached-parts.ts";
import type { CollaborationCore } from "../core/core.ts";
import { conversationUnavailable, servers } from "./conversation-proxy.ts";
import { hostWith, requireFlag, requireServerFlag, unsupportedCapability } from "./host-capabilities.ts";
import { trustedSubmission } from "./submissions.ts";

/**
 * An unused key is an ordinary answer with found set to false, not an error. A found receipt may
 * still describe a rejected or unknown outcome.
 */
export type CreationLookup =
  | { readonly found: false; readonly serverId: string; readonly operationKey: string }
  | { readonly found: true; readonly receipt: ConversationCreationResult };

const CREATION_FIELDS = ["serverId", "projectId", "cwd", "content", "operationKey", "initialPermissionMode"];

/** Creates a conversation with its first message. Where receipts are kept, a repeated key answers the first outcome. */
export async function createConversation(
  core: CollaborationCore,
  context: ActorContext,
  body: Record<string, unknown>,
  submission: CollaborationSubmission | undefined,
): Promise<ConversationCreationResult> {
  fields(body, CREATION_FIELDS);
  const serverId = text(body.serverId);
  const content = text(body.content, MAX_CONTENT);
  const operationKey = creationOperationKey(body.operationKey);
  const target = creationTarget(serverId, body);
  // Synchronous, so it can run directly after an await with nothing in between. It covers the
  // submission's own resource owner as well as the caller's rights, and it also travels to the
  // host inside the trusted submission.
  const assertCurrent = () => {
    submission?.resourceOwner?.assertCurrent();
    assertMayCreate(core, context, serverId);
  };
  assertCurrent();
  assertServerCreates(core, target);

  // The earlier limit wins: with a context that expires at 100 and a submission valid until 7 the
  // result is 7, and without a submission limit it is 100.
  const validUntil = Math.min(context.expiresAt, submission?.validUntil ?? Number.POSITIVE_INFINITY);
  const trusted = trustedSubmission(context, { ...submission, validUntil }, "conversation-create:", assertCurrent);
  const creation = { target, content, operationKey, trusted, assertCurrent };
  const { creationReceipts } = core;
  // The promise is kept before it is awaited, so that it can be registered as running.
  const attempt = creationReceipts
    ? createOnce(core, context, creation, creationReceipts)
    : createUnrecorded(core, creation);
  // Closing waits for the attempts in this set. The finally block takes the attempt out on failure
  // too, or closing would go on seeing it.
  core.creations.add(attempt);
  try {
    return await attempt;
  } finally {
    core.creations.delete(attempt);
  }
}

function creationTarget(serverId: string, body: Record<string, unknown>): ConversationCreationTarget {
  const projectId = optionalText(body.projectId);
  const cwd = optionalText(body.cwd, 4096);
  const { initialPermissionMode } = body;
  // Either a project or a directory is enough, but a directory that is given must be valid even
  // when a project is named too.
  if ((projectId === undefined && cwd === undefined) || (cwd !== undefined && !isHostDirectory(cwd))) {
    throw new CollaborationError(400, "invalid_creation_target");
  }
  if (initialPermissionMode !== undefined && !isConversationInitialPermissionMode(initialPermissionMode)) {
    throw new CollaborationError(400, "invalid_permission_mode");
  }
  // Absent members are left out instead of being set to undefined, so the host can tell what was
  // asked by which members exist.
  return {
    serverId,
    ...(projectId !== undefined && { projectId }),
    ...(cwd !== undefined && { cwd }),
    ...(initialPermissionMode !== undefined && { initialPermissionMode }),
  };
}

/** An absolute path on one line. */
export function isHostDirectory(path: unknown): path is string {
  // Length is not limited here; creationTarget has already applied its 4096 limit. Refusing C0
  // controls is what keeps out line breaks, as in "/srv\n/etc".
  return isText(path, { max: Number.POSITIVE_INFINITY, controls: "no C0" }) && isAbsoluteHostPath(path);
}

/** By the rules of the system that this service runs on: a drive letter counts on Windows only. */
export function isAbsoluteHostPath(path: string): boolean {
  return isAbsolute(path);
}

/**
 * An actor who is not admitted gets 401 before any right is looked at. After that, a closed
 * service and a missing right give the same denial, and both creating on the server and delegating
 * execution must be allowed.
 */
function assertMayCreate(core: CollaborationCore, context: ActorContext, serverId: string): void {
  if (!isAdmitted(core, context)) throw new CollaborationError(401, "actor_authentication_required");
  const mayCreate =
    !core.closed &&
    core.actors.allows(context, "conversation.create", serverId) &&
    core.actors.allows(context, "execution.delegate");
  if (!mayCreate) throw conversationDenied();
}

/**
 * Checks what the server offers, not what the caller may do. The permission mode flag is required
 * only when a mode is named, so a server without it still accepts requests that leave the mode
 * out.
 */
function assertServerCreates(core: CollaborationCore, target: ConversationCreationTarget): void {
  const { serverId, initialPermissionMode } = target;
  if (!owns(core, serverId)) throw conversationUnavailable();
  hostWith(core, "create");
  requireServerFlag(core, serverId, "create");
  if (initialPermissionMode !== undefined) requireServerFlag(core, serverId, "initialPermissionMode");
}

interface Creation {
  readonly target: ConversationCreationTarget;
  readonly content: string;
  readonly operationKey: string;
  readonly trusted: TrustedSubmission;
  /** Whether the caller still may create conversations there. */
  readonly assertCurrent: () => void;
}

/**
 * Nothing is remembered on this path, so a repeated key goes to the host again. If rights were
 * lost meanwhile the result is withheld, but the conversation is not undone.
 */
async function createUnrecorded(core: CollaborationCore, creation: Creation): Promise<ConversationCreationResult> {
  const { target, content, operationKey, trusted, assertCurrent } = creation;
  const result = await hostWith(core, "create").create(target, content, operationKey, trusted);
  assertCurrent();
  return result;
}

async function createOnce(
  core: CollaborationCore,
  context: ActorContext,
  creation: Creation,
  receipts: CreationReceipts,
): Promise<ConversationCreationResult> {
  const { target, operationKey, assertCurrent } = creation;
  const { serverId } = target;
  // The key belongs to its actor, so two actors can use the same text without meeting. The server
  // is not part of the key but is hashed into the fingerprint.
  const key: ConversationCreationKey = { actorId: context.actorId, operationKey };
  // The claim must be stored before the host is called. If the service stops in between, a repeat
  // finds the claim and answers "unknown" instead of creating a second conversation.
  const claim = await receipts.claimConversationCreation({ ...key, serverId, fingerprint: fingerprintOf(creation) });
  // Comes before the claim is looked at, so a caller who lost the right while waiting learns
  // neither of a conflict nor of a stored outcome.
  assertCurrent();
  if (claim.kind === "conflict") throw new CollaborationError(409, "idempotency_key_reused");
  if (claim.kind === "existing") {
    const { receipt } = claim;
    // A recorded refusal is thrown again with its stored status and code, so a repeat fails just
    // as the first request did.
    if (receipt.state === "rejected") throw new CollaborationError(receipt.status, receipt.code);
    return visibleTo(core, context, outcomeOf(receipt, serverId, operationKey));
  }
  const result = await createClaimed(core, creation, key, receipts);
  // A denial here does not touch the receipt. The conversation exists, and a later repeat with the
  // right restored finds it.
  assertCurrent();
  return visibleTo(core, context, result);
}

/** Stored for good: its members and their order never change. */
function fingerprintOf({ target, content }: Creation): string {
  // Defaults make an omitted member equal to its spelled-out form. Server "server-1", cwd "/srv"
  // and content "Hello" are hashed as ["server-1",null,"/srv","read-only","Hello"], whether or not
  // "read-only" was named.
  const { serverId, projectId = null, cwd = null, initialPermissionMode = "read-only" } = target;
  return sha256Hex(JSON.stringify([serverId, projectId, cwd, initialPermissionMode, content]));
}

/** The host allocates a thread before it submits the first message; the receipt follows it step by step. */
async function createClaimed(
  core: CollaborationCore,
  { target, content, operationKey, trusted }: Creation,
  key: ConversationCreationKey,
  receipts: CreationReceipts,
): Promise<ConversationCreationResult> {
  // Tells whether the thread id is stored, not merely whether the host reported one: it turns true
  // after the write, so a failed write leaves it false.
  let isAllocated = false;
  const allocated = async (value: ConversationRef) => {
    const { serverId, threadId } = conversationRef(value);
    // Thrown before the write, so a thread on another server never enters the receipt. The error
    // has no status or code, so it is not recorded as a refusal either and the claim stays open.
    if (serverId !== target.serverId) throw new Error("Creation returned a different Server");
    await receipts.recordConversationAllocation(key, threadId);
    isAllocated = true;
  };
  let result: ConversationCreationResult;
  try {
    result = await hostWith(core, "create").create(target, content, operationKey, trusted, allocated);
  } catch (error) {
    // Once a thread is recorded, a later failure must not turn the receipt into a rejection. It
    // stays "created", and a repeat answers with the ref and an unknown first message.
    if (!isAllocated) await recordRejection(receipts, key, error);
    throw error;
  }
  if (result.creationState !== "created") return result;
  if (!isAllocated) throw new Error("Creation result has no committed allocation");
  // An unknown first message needs no write, because the "created" state already reads back as
  // unknown.
  if (result.firstMessageState !== "unknown") {
    const state = result.firstMessageState === "submitted" ? "submitted" : "first_rejected";
    await receipts.recordConversationFirstInput(key, state);
  }
  return result;
}

/** The refusals of a host that are final: the same request would be refused again. */
const FINAL_REJECTIONS: ReadonlySet<string> = new Set([
  "400 invalid_cwd",
  "400 creation_rejected",
  "400 model_catalog_unavailable",
  "403 creation_forbidden",
  "404 conversation_unavailable",
]);

async function recordRejection(
  receipts: CreationReceipts,
  key: ConversationCreationKey,
  error: unknown,
): Promise<void> {
  // Anything can be thrown, even null, so the members are read from an empty object in that case
  // and their types are checked before use.
  const { status, code } = (error ?? {}) as { status?: unknown; code?: unknown };
  // The pair must match as a whole: 403 with "creation_forbidden" is final, while 503 with the
  // same code leaves the claim open.
  if (typeof status !== "number" || typeof code !== "string" || !FINAL_REJECTIONS.has(`${status} ${code}`)) return;
  try {
    await receipts.rejectConversationAllocation(key, status, code);
  } catch {
    // The caller must hear why the creation failed. Its receipt stays claimed, which answers "unknown" to a repeat.
  }
}

export async function lookupCreation(
  core: CollaborationCore,
  context: ActorContext,
  args: Record<string, unknown>,
): Promise<CreationLookup> {
  fields(args, ["serverId", "operationKey"]);
  const serverId = text(args.serverId);
  const operationKey = creationOperationKey(args.operationKey);
  const server = servers(core, context).servers.find((listed) => listed.serverId === serverId);
  // The flag is asked of the server as listed to this caller; a server that is not listed arrives
  // here as undefined.
  requireFlag(server, "createLookup");
  if (!core.creationReceipts) throw unsupportedCapability();
  const { actorId } = context;
  const receipt = await core.creationReceipts.readConversationCreation({ actorId, operationKey, serverId });
  // Called again for its checks alone, since the caller's standing may have changed during the
  // read. Its listing is not used.
  servers(core, context);
  if (!receipt) return { found: false, serverId, operationKey };
  return { found: true, receipt: visibleTo(core, context, outcomeOf(receipt, serverId, operationKey)) };
}

/**
 * Translates a stored state into the shape that a fresh creation returns. A claimed receipt cannot
 * tell whether the host did anything, so both of its states are "unknown".
 */
function outcomeOf(
  receipt: ConversationCreationReceipt,
  serverId: string,
  operationKey: string,
): ConversationCreationResult {
  switch (receipt.state) {
    case "claimed":
      return { operationKey, ref: null, creationState: "unknown", firstMessageState: "unknown" };
    case "rejected": {
      const rejected = { creationState: "rejected", firstMessageState: "unknown" } as const;
      return { operationKey, ref: null, ...rejected, rejectionCode: receipt.code };
    }
    default: {
      // The server comes from the request and the thread from the receipt, which has a thread id
      // in every state that reaches this branch.
      const ref = { serverId, threadId: receipt.threadId };
      return { operationKey, ref, creationState: "created", firstMessageState: FIRST_MESSAGE_STATES[receipt.state] };
    }
  }
}

/**
 * Keyed by receipt state: "created" means that the thread is recorded but the fate of its message
 * is not, hence "unknown".
 */
const FIRST_MESSAGE_STATES = { created: "unknown", submitted: "submitted", first_rejected: "rejected" } as const;

/**
 * The right to create does not include access to the conversation, so a result with a ref is
 * checked against that conversation. Results without a ref have nothing to protect and pass
 * through.
 */
function visibleTo(
  core: CollaborationCore,
  context: ActorContext,
  result: ConversationCreationResult,
): ConversationCreationResult {
  if (result.ref && !conversationBaseAllowed(core, context, result.ref)) throw conversationDenied();
  return result;
}
