import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import {
  authorityContext,
  authorityOfInput,
  type Execution,
  parentAuthorityId,
} from "../../ledger/authority-queries.ts";
import { terminal } from "../../ledger/execution-state.ts";
import { CollaborationError } from "../../ledger/fields.ts";
import {
  conversationAllowed,
  conversationBaseAllowed,
  conversationDenied,
  conversationOwnerAllowed,
  runsHere,
  serverOf,
} from "../core/access.ts";
import type { CollaborationCore } from "../core/core.ts";
import { allowed } from "../core/input-authorization.ts";
import { requestOfInput } from "../core/request-lookups.ts";
import { actorOfThread } from "../core/run-bindings.ts";
import { runtimeStorage } from "../core/storage-clients.ts";
import { delegatingContext, delegationRevoked, validDelegation } from "./delegation-authorities.ts";
import { AUTHORITY_MS } from "./execution-authority.ts";

// Whether the engine may still go on with an input: it asks before it uses models and capabilities.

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
  const row = requestOfInput(core, threadId, inputId);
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
  const row = await core.storageQueue.run(threadId, () => storage.admission!(threadId, inputId));
  if (!row || !validDelegation(core, row)) throw delegationRevoked();
  const context = authorityContext(row);
  assertConversation(core, threadId, (ref) => conversationAllowed(core, context, ref, "execution.delegate"));
  return { turnId: row.turn_id };
}

/** For whom an execution uses capabilities: always a person. */
export interface ExecutionContext {
  readonly context: ActorContext;
  readonly authorityId: string;
  readonly turnId: string | null;
}

/** All of it is read by the storage, in one go. */
export async function executionContext(
  core: CollaborationCore,
  threadId: string,
  execution: Execution,
): Promise<ExecutionContext> {
  const storage = await runtimeStorage(core);
  if (!storage.executionAuthority) throw admissionUnavailable();
  const row = await core.storageQueue.run(threadId, () => storage.executionAuthority!(threadId, execution));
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
  if (!serverId || !isAllowed({ serverId, threadId })) throw conversationDenied();
}
