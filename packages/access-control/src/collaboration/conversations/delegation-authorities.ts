import type { ActorContext } from "@quillmoor/identity-core/types";
import type { AuthorityRow, Execution } from "../core/authority-queries.ts";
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
  throw new Error("not built");
}

export function delegation(
  core: CollaborationCore,
  threadId: string,
  turnId: string,
  delegationId: string | undefined,
): ConversationDelegation {
  throw new Error("not built");
}

export function inputDelegation(
  core: CollaborationCore,
  threadId: string,
  inputId: string,
  expectedTurnId: string | undefined,
): string | null {
  throw new Error("not built");
}

export function executionSource(
  core: CollaborationCore,
  threadId: string,
  execution: Execution,
): { turnId: string; delegation: ConversationDelegation } {
  throw new Error("not built");
}
