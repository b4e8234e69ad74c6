import type { ActorContext } from "@quillmoor/identity-core/types";
import type { Execution } from "../core/authority-queries.ts";
import type { CollaborationCore } from "../core/core.ts";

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

export interface ModelExecutionAuthority {
  /** Whose rights the run uses. */
  readonly authorizer: string;
  /** The session actor that the thread is bound to. */
  readonly executor: string | null;
  readonly expiresAt: number;
  readonly authorityId?: string;
  readonly parentAuthorityId?: string;
}

export function authorizeExecution(
  core: CollaborationCore,
  context: ActorContext,
  threadId: string,
  inputId: string,
  input: readonly unknown[],
  serverId: string | undefined,
): void {
  throw new Error("not built");
}

export function executionStarted(
  core: CollaborationCore,
  threadId: string,
  inputId: string,
  turnId: string | undefined,
): void {
  throw new Error("not built");
}

export function executionContinuing(
  core: CollaborationCore,
  threadId: string,
  fromTurnId: string,
  inputId: string,
): void {
  throw new Error("not built");
}

export function executionContinued(
  core: CollaborationCore,
  threadId: string,
  fromTurnId: string,
  turnId: string | undefined,
): void {
  throw new Error("not built");
}

export function usageSubmission(core: CollaborationCore, threadId: string, inputId: string): UsageSubmission | null {
  throw new Error("not built");
}

export function modelExecutionAuthority(
  core: CollaborationCore,
  threadId: string,
  inputId: string,
): ModelExecutionAuthority {
  throw new Error("not built");
}

export async function admittedExecution(
  core: CollaborationCore,
  threadId: string,
  inputId: string,
): Promise<{ turnId: string | null }> {
  throw new Error("not built");
}

export async function executionContext(
  core: CollaborationCore,
  threadId: string,
  execution: Execution,
): Promise<{ context: ActorContext; authorityId: string; turnId: string | null }> {
  throw new Error("not built");
}
