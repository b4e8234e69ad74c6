import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import {
  type AuthorityRow,
  authorityOfInput,
  authorityOfThread,
  authorityOfTurn,
  ownAuthorityOfInput,
} from "../../ledger/authority-queries.ts";
import { bindTurn, insertAuthority, linkInput, rebindTurn, setThreadAuthority } from "../../ledger/authority-writes.ts";
import { CollaborationError, text } from "../../ledger/fields.ts";
import { inputOrigin, originWith, recordInputOrigin } from "../../ledger/input-origins.ts";
import { conversation, startsHere } from "../core/access.ts";
import type { CollaborationCore } from "../core/core.ts";
import { executionBinding } from "../core/execution-requests.ts";
import { requestOfInput } from "../core/request-lookups.ts";
import { runtimeStorage } from "../core/storage-clients.ts";
import { validDelegation } from "./delegation-authorities.ts";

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

/**
 * The engine reports that a turn has started, or that the input joined a running one. After a failure the engine host
 * has to report it again: otherwise the turn stays without authority, and all its tools are refused.
 */
export function executionStarted(
  core: CollaborationCore,
  threadId: string,
  inputId: string,
  turnId: string | undefined,
): void {
  confirmRequest(core, threadId, inputId, turnId);
  const { database, orchestration } = core;
  const origin = inputOrigin(database, threadId, inputId);
  const own = authorityOfInput(database, threadId, inputId);
  if (!own && origin?.kind === "system" && origin.operationId) {
    throw new CollaborationError(403, "automation_authority_missing");
  }
  const inherited = own || !turnId ? null : authorityForTurn(core, threadId, turnId);
  const isPersonsOwn = origin?.kind === "user" && orchestration.relation(threadId) !== null;
  // Even an empty transaction would wait for whoever is writing.
  if (!own && !inherited && !isPersonsOwn) return;
  database.transaction(() => {
    if (own) runUnderOwn(core, threadId, turnId, own);
    if (inherited) bindTurn(database, threadId, turnId!, inherited.id);
    if (isPersonsOwn) orchestration.directUserInput(threadId, origin.userInputExcerpt ?? null);
  });
}

/** Notes in the ledger which turn a request became. The engine isn't kept waiting for it. */
function confirmRequest(core: CollaborationCore, threadId: string, inputId: string, turnId: string | undefined): void {
  if (core.closed || !turnId || turnId === "unknown") return;
  const row = requestOfInput(core, threadId, inputId);
  if (!row || !startsHere(core, row, threadId) || (row.mode === "steer" && row.expected_turn_id !== turnId)) return;
  const binding = executionBinding(core, row);
  const change = { id: row.id, state: "injected", reason: null, queueId: null, turnId } as const;
  core
    .serial(async () => (await runtimeStorage(core)).updateExecution({ ...change, now: core.now() }))
    .catch((error) => core.delivery.diagnostics.report(row.id, binding, "started", error));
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
function authorityForTurn(core: CollaborationCore, threadId: string, turnId: string): AuthorityRow | null {
  if (authorityOfTurn(core.database, threadId, turnId)) return null;
  const current = authorityOfThread(core.database, threadId);
  return current && validDelegation(core, current) ? current : null;
}

/** The engine goes on after a turn by an input of its own. */
export function executionContinuing(
  core: CollaborationCore,
  threadId: string,
  fromTurnId: string,
  inputId: string,
): void {
  const { database } = core;
  const row = authorityOfTurn(database, threadId, fromTurnId);
  if (!row) return;
  database.transaction(() => {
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
  const row = turnId ? authorityOfTurn(core.database, threadId, fromTurnId) : null;
  if (row) bindTurn(core.database, threadId, turnId!, row.id);
}
