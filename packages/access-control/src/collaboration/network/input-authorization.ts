/*
 * Gives the signatures for deciding whether input may be handed over, and in which mode; each of
 * the three functions throws when called, so a caller gets an exception and no answer.
 */
import type { CollaborationCore } from "../core/core.ts";
import type { ExecutionRequestRow } from "../core/types.ts";

/** Whether a stored request may still be handed over. */
export function allowed(core: CollaborationCore, row: ExecutionRequestRow): boolean {
  throw new Error("not built");
}

export function authorizeInput(
  core: CollaborationCore,
  threadId: string,
  clientId: string,
  mode: string,
  expectedTurnId: string | null | undefined,
  serverId: string | undefined,
): boolean {
  throw new Error("not built");
}

export function inputMode(core: CollaborationCore, clientId: string): "queue" | "steer" | null {
  throw new Error("not built");
}
