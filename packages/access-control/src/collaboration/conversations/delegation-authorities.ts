import type { ActorContext } from "@quillmoor/identity-core/types";
import {
  type AuthorityRow,
  authority,
  authorityContext,
  authorityOfExecution,
  authorityOfInput,
  authorityOfThread,
  authorityOfTurn,
  authorityRunsTurn,
  type Execution,
} from "../../ledger/authority-queries.ts";
import { CollaborationError } from "../../ledger/fields.ts";
import { isAdmitted } from "../core/access.ts";
import type { CollaborationCore } from "../core/core.ts";

/** The authority that a running turn may pass on. */
export interface ConversationDelegation {
  /** The authority's id. */
  readonly id: string;
  readonly context: ActorContext;
  readonly sourceThreadId: string;
  readonly expiresAtMs: number;
}

/** Whether the stored authority still stands for a current, admitted actor. */
export function validDelegation(core: CollaborationCore, row: AuthorityRow): boolean {
  return isAdmitted(core, authorityContext(row));
}

/** The actor for whom others may act under the authority, if it holds and the actor may still delegate. */
export function delegatingContext(core: CollaborationCore, row: AuthorityRow): ActorContext {
  const context = authorityContext(row);
  if (!validDelegation(core, row) || !core.actors.allows(context, "execution.delegate")) throw delegationRevoked();
  return context;
}

export function delegationRevoked(): CollaborationError {
  return new CollaborationError(403, "execution_delegation_revoked");
}

export function delegation(
  core: CollaborationCore,
  threadId: string,
  turnId: string,
  delegationId: string | undefined,
): ConversationDelegation {
  const row = delegatedAuthority(core, threadId, turnId, delegationId);
  const context = delegatingContext(core, row);
  return { id: row.id, context, sourceThreadId: threadId, expiresAtMs: row.expires_at };
}

/** With an id, the turn has no say: the authority only has to be one of this thread. It may no longer hold. */
export function delegatedAuthority(
  core: CollaborationCore,
  threadId: string,
  turnId: string,
  delegationId: string | undefined,
): AuthorityRow {
  const row =
    delegationId === undefined
      ? authorityOfTurn(core.database, threadId, turnId)
      : authorityInThread(core, threadId, delegationId);
  if (!row) throw delegationRequired();
  return row;
}

function authorityInThread(core: CollaborationCore, threadId: string, id: string): AuthorityRow | null {
  const row = authority(core.database, id);
  return row?.thread_id === threadId ? row : null;
}

function delegationRequired(): CollaborationError {
  return new CollaborationError(403, "execution_delegation_required");
}

/** Under which authority an input will work, whether that holds or not. */
export function inputDelegation(
  core: CollaborationCore,
  threadId: string,
  inputId: string,
  expectedTurnId: string | undefined,
): string | null {
  const { database } = core;
  const row =
    authorityOfInput(database, threadId, inputId) ??
    authorityOfThread(database, threadId) ??
    (expectedTurnId ? authorityOfTurn(database, threadId, expectedTurnId) : null);
  return row?.id ?? null;
}

/** The turn that an execution belongs to, with what that may pass on. */
export interface ExecutionSource {
  readonly turnId: string;
  readonly delegation: ConversationDelegation;
}

export function executionSource(core: CollaborationCore, threadId: string, execution: Execution): ExecutionSource {
  const row = authorityOfExecution(core.database, threadId, execution);
  const turnId = execution.turnId || row?.turn_id;
  if (!row || !turnId) throw delegationRequired();
  if (!authorityRunsTurn(core.database, row, threadId, turnId)) {
    if (row.turn_id === null) throw delegationRequired();
    throw new CollaborationError(403, "execution_delegation_changed");
  }
  return { turnId, delegation: delegation(core, threadId, turnId, row.id) };
}
