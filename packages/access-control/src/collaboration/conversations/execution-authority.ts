import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import {
  conversation,
  conversationAllowed,
  conversationBaseAllowed,
  conversationOwnerAllowed,
  isAccountedHere,
  runsHere,
  serverOf,
  startsHere,
} from "../core/access.ts";
import {
  type AuthorityRow,
  authorityContext,
  authorityOfInput,
  authorityOfThread,
  authorityOfTurn,
  type Execution,
  ownAuthorityOfInput,
  parentAuthorityId,
} from "../core/authority-queries.ts";
import { bindTurn, insertAuthority, linkInput, rebindTurn, setThreadAuthority } from "../core/authority-writes.ts";
import type { CollaborationCore } from "../core/core.ts";
import { executionBinding } from "../core/execution-requests.ts";
import { terminal } from "../core/execution-state.ts";
import { CollaborationError, text } from "../core/fields.ts";
import { inputOrigin, originWith, recordInputOrigin, requestIdOf } from "../core/input-origins.ts";
import { request } from "../core/request-lookups.ts";
import { actorOfThread } from "../core/run-bindings.ts";
import type { ExecutionRequestRow } from "../core/types.ts";
import { allowed } from "../network/input-authorization.ts";
import { runtimeStorage } from "../network/storage-bridge.ts";
import { delegatingContext, delegationRevoked, validDelegation } from "./delegation-authorities.ts";

/** The longest time for which an engine acts in somebody's name after they asked for it. */
export const AUTHORITY_MS = 86_400_000;

const DELEGATED_ACTIONS = ["conversation.read", "message.send", "execution.queue"];
const EXCERPT_LENGTH = 512;

// An input is authorized

/** Lets the engine work on an input in the caller's name. */
export function authorizeExecution(
  core: CollaborationCore,
  context: ActorContext,
  threadId: string,
  inputId: string,
  input: readonly unknown[],
  serverId: string | undefined,
): void {
  const ref = conversation(core, context, { serverId, threadId }, "execution.delegate");
  const takesOver = core.database.transaction(() => {
    const authorized = ownAuthorityOfInput(core.database, threadId, inputId);
    if (!authorized) return recordAuthority(core, context, ref, text(inputId), input);
    if (authorized.actor_id !== context.actorId || authorized.generation !== context.generation) {
      throw new CollaborationError(409, "execution_authority_changed");
    }
    return false;
  });
  if (takesOver) core.attached.assistantThreads?.invalidate(threadId);
}

/** Answers whether a person writes in the thread themselves. */
function recordAuthority(
  core: CollaborationCore,
  context: ActorContext,
  { serverId, threadId }: ConversationRef,
  inputId: string,
  input: readonly unknown[],
): boolean {
  const { database } = core;
  const { actorId, generation } = context;
  const createdAt = core.now();
  const expiresAt = Math.min(context.expiresAt, createdAt + AUTHORITY_MS);
  const delegationId = insertAuthority(database, { threadId, inputId, context, expiresAt, createdAt });
  core.audit("execution.delegate", actorId, threadId, {
    delegationId,
    inputId,
    scope: serverId,
    actions: DELEGATED_ACTIONS,
    expiresAt,
  });

  // The origin of an assistant's input tells under which grant of its owner it came.
  if (inputOrigin(database, threadId, inputId)?.assistantGrant) return false;
  const isHuman = core.actors.get(actorId)?.kind === "human";
  const origin = originWith({
    kind: isHuman ? "user" : "agent",
    clientMessageId: inputId,
    authorActorId: actorId,
    delegatorActorId: actorId,
    delegationId,
    delegationRevision: generation,
    usageSourceKind: isHuman ? "human" : "system",
    createdAtMs: createdAt,
    ...(isHuman && { userInputExcerpt: excerpt(input) }),
  });
  recordInputOrigin(database, threadId, inputId, origin);
  if (isHuman) core.orchestration.directUserInput(threadId, null);
  return isHuman;
}

/** What the engine calls input is a list of parts, which may be anything. */
function excerpt(input: readonly unknown[]): string {
  const texts = input.flatMap((part) => {
    const { type, text: written } = Object(part);
    return type === "text" && typeof written === "string" ? [written] : [];
  });
  return texts.join("\n").slice(0, EXCERPT_LENGTH);
}

// Turns run under an authority

/** The engine reports that a turn has started, or that the input joined a running one. */
export function executionStarted(
  core: CollaborationCore,
  threadId: string,
  inputId: string,
  turnId: string | undefined,
): void {
  confirmRequest(core, threadId, inputId, turnId);
  const { database } = core;
  database.transaction(() => {
    const origin = inputOrigin(database, threadId, inputId);
    const own = authorityOfInput(database, threadId, inputId);
    if (own) runUnderOwn(core, threadId, turnId, own);
    else if (origin?.kind === "system" && origin.operationId) {
      throw new CollaborationError(403, "automation_authority_missing");
    } else if (turnId) runUnderThread(core, threadId, turnId);
    if (origin?.kind === "user") core.orchestration.directUserInput(threadId, origin.userInputExcerpt ?? null);
  });
}

/** Notes in the ledger which turn a request became. The engine isn't kept waiting for it. */
function confirmRequest(core: CollaborationCore, threadId: string, inputId: string, turnId: string | undefined): void {
  const requestId = requestIdOf(inputId);
  if (requestId === null || core.closed || !turnId || turnId === "unknown") return;
  const row = request(core, requestId);
  const isItsTurn =
    row?.thread_id === threadId &&
    startsHere(core, row, threadId) &&
    (row.mode !== "steer" || row.expected_turn_id === turnId);
  if (!isItsTurn) return;
  const binding = executionBinding(core, row);
  const change = { id: requestId, state: "injected", reason: null, queueId: null, turnId } as const;
  core
    .serial(async () => (await runtimeStorage(core)).updateExecution({ ...change, now: core.now() }))
    .catch((error) => core.delivery.diagnostics.report(requestId, binding, "started", error));
}

function runUnderOwn(core: CollaborationCore, threadId: string, turnId: string | undefined, own: AuthorityRow): void {
  const { database } = core;
  setThreadAuthority(database, threadId, own.id);
  if (!turnId) return;
  // A turn belongs to the first authority that ran it; one that joins is only bound. An authority that was made for
  // another thread may hold the same turn id there already.
  if (!authorityOfTurn(database, threadId, turnId)) {
    core
      .sql("UPDATE OR IGNORE conversation_authorities SET turn_id = ? WHERE id = ? AND turn_id IS NULL")
      .run(turnId, own.id);
  }
  rebindTurn(database, threadId, turnId, own.id);
}

/** A turn that came without an authority goes on under that of the thread, while it holds. */
function runUnderThread(core: CollaborationCore, threadId: string, turnId: string): void {
  const { database } = core;
  if (authorityOfTurn(database, threadId, turnId)) return;
  const current = authorityOfThread(database, threadId);
  if (current && validDelegation(core, current)) bindTurn(database, threadId, turnId, current.id);
}

/** The engine goes on after a turn by an input of its own. */
export function executionContinuing(
  core: CollaborationCore,
  threadId: string,
  fromTurnId: string,
  inputId: string,
): void {
  const { database } = core;
  database.transaction(() => {
    const row = authorityOfTurn(database, threadId, fromTurnId);
    if (!row) return;
    linkInput(database, threadId, inputId, row.id);
    const origin = originWith({
      kind: "system",
      clientMessageId: inputId,
      delegatorActorId: row.actor_id,
      delegationId: row.id,
      senderTurnId: fromTurnId,
      delegationRevision: row.generation,
      usageSourceKind: "system",
      createdAtMs: core.now(),
    });
    recordInputOrigin(database, threadId, inputId, origin);
  });
}

export function executionContinued(
  core: CollaborationCore,
  threadId: string,
  fromTurnId: string,
  turnId: string | undefined,
): void {
  if (!turnId) return;
  core.database.transaction(() => {
    const row = authorityOfTurn(core.database, threadId, fromTurnId);
    if (row) bindTurn(core.database, threadId, turnId, row.id);
  });
}

// Whose usage it is

export interface UsageSubmission {
  readonly threadId: string;
  readonly inputId: string;
  /** Null for automated sends. */
  readonly actorId: string | null;
  readonly actorKind: "human" | "session";
  readonly mode: "start" | "steer";
  readonly sourceKind: "human" | "system";
  readonly submittedAt: number;
}

export function usageSubmission(core: CollaborationCore, threadId: string, inputId: string): UsageSubmission | null {
  const origin = inputOrigin(core.database, threadId, inputId);
  const asked = requestOf(core, threadId, inputId);
  if (origin?.usageSourceKind === "system") {
    return {
      threadId,
      inputId,
      actorId: origin.authorActorId,
      actorKind: "session",
      mode: usageMode(asked),
      sourceKind: "system",
      submittedAt: origin.createdAtMs,
    };
  }
  const own = ownAuthorityOfInput(core.database, threadId, inputId);
  const accounted = asked && isAccountedHere(core, asked) ? asked : null;
  const actorId = own?.actor_id ?? accounted?.requester_id;
  const actor = actorId === undefined ? null : core.actors.get(actorId);
  if (!actor) return null;
  return {
    threadId,
    inputId,
    actorId: actor.id,
    actorKind: actor.kind,
    mode: usageMode(accounted),
    sourceKind: actor.kind === "human" ? "human" : "system",
    submittedAt: (own ?? accounted)!.created_at,
  };
}

function usageMode(asked: ExecutionRequestRow | null): "start" | "steer" {
  return asked?.mode === "steer" ? "steer" : "start";
}

/** The request behind an input of the thread. */
function requestOf(core: CollaborationCore, threadId: string, inputId: string): ExecutionRequestRow | null {
  const requestId = requestIdOf(inputId);
  const row = requestId === null ? null : request(core, requestId);
  return row?.thread_id === threadId ? row : null;
}

// Whether the engine may still go on

export interface ModelExecutionAuthority {
  /** Whose rights the run uses. */
  readonly authorizer: string;
  /** The session actor that the thread is bound to. */
  readonly executor: string | null;
  readonly expiresAt: number;
  readonly authorityId?: string;
  readonly parentAuthorityId?: string;
}

export function modelExecutionAuthority(
  core: CollaborationCore,
  threadId: string,
  inputId: string,
): ModelExecutionAuthority {
  const row = authorityOfInput(core.database, threadId, inputId);
  if (!row) return requestedModelAuthority(core, threadId, inputId);
  const context = delegatingContext(core, row);
  assertConversation(core, threadId, (ref) => conversationAllowed(core, context, ref, "execution.delegate"));
  const executor = actorOfThread(core, threadId);
  if (executor !== null && !core.actors.get(executor)?.enabled) throw delegationRevoked();
  const parent = parentAuthorityId(core.database, row.id);
  return {
    authorizer: row.actor_id,
    executor,
    expiresAt: row.expires_at,
    authorityId: row.id,
    ...(parent !== null && { parentAuthorityId: parent }),
  };
}

/** A request to work on messages needs no authority of its own: it is allowed as long as it could be handed over. */
function requestedModelAuthority(core: CollaborationCore, threadId: string, inputId: string): ModelExecutionAuthority {
  const row = requestOf(core, threadId, inputId);
  const holds =
    row !== null &&
    !terminal.has(row.state) &&
    allowed(core, row) &&
    runsHere(core, row) &&
    core.actors.allowsAdmitted(row.requester_id, row.requester_generation, "execution.delegate");
  if (!holds) throw delegationRevoked();
  return {
    authorizer: row.requester_id,
    executor: row.target_kind === "conversation" ? null : row.target_id,
    // Only requests to a conversation end with their requester's sign-in.
    expiresAt: Math.min(row.expires_at ?? Number.POSITIVE_INFINITY, row.created_at + AUTHORITY_MS),
  };
}

/** Proves that the input was admitted, in the words of the storage. It authorizes no write. */
export async function admittedExecution(
  core: CollaborationCore,
  threadId: string,
  inputId: string,
): Promise<{ turnId: string | null }> {
  const storage = await runtimeStorage(core);
  if (!storage.admission) throw admissionUnavailable();
  const row = await storage.admission(threadId, inputId);
  if (!row || !validDelegation(core, row)) throw delegationRevoked();
  const context = authorityContext(row);
  assertConversation(core, threadId, (ref) => conversationAllowed(core, context, ref, "execution.delegate"));
  return { turnId: row.turn_id };
}

/** For whom an execution uses capabilities: always a person. All of it is read by the storage, in one go. */
export async function executionContext(
  core: CollaborationCore,
  threadId: string,
  execution: Execution,
): Promise<{ context: ActorContext; authorityId: string; turnId: string | null }> {
  const storage = await runtimeStorage(core);
  if (!storage.executionAuthority) throw admissionUnavailable();
  const row = await storage.executionAuthority(threadId, execution);
  const holds = row !== null && validDelegation(core, row) && core.actors.get(row.actor_id)?.kind === "human";
  if (!holds) throw delegationRevoked();
  const context = authorityContext(row);
  assertConversation(
    core,
    threadId,
    (ref) =>
      conversationBaseAllowed(core, context, ref) &&
      conversationOwnerAllowed(core, context, ref, "execution.delegate", row.execution_relation),
  );
  return { context, authorityId: row.id, turnId: execution.turnId ?? row.turn_id };
}

function admissionUnavailable(): CollaborationError {
  return new CollaborationError(503, "execution_admission_unavailable");
}

function assertConversation(
  core: CollaborationCore,
  threadId: string,
  isAllowed: (ref: ConversationRef) => boolean,
): void {
  const serverId = serverOf(core, threadId);
  if (!serverId || !isAllowed({ serverId, threadId })) throw new CollaborationError(403, "conversation_action_denied");
}
