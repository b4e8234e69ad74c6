import type { CollaborationCore } from "../core/core.ts";
import type { ConversationDelegation } from "./delegation-authorities.ts";

export function spawnPreparation(core: CollaborationCore, operationId: string): unknown {
  throw new Error("not built");
}

export function prepareSpawn(core: CollaborationCore, operationId: string, settings: unknown): unknown {
  throw new Error("not built");
}

export function authorizeChild(
  core: CollaborationCore,
  delegation: ConversationDelegation,
  childThreadId: string,
  inputId: string,
): void {
  throw new Error("not built");
}

export function notificationAuthority(core: CollaborationCore, batchId: string, authorityId: string): void {
  throw new Error("not built");
}

export function notificationDelegation(core: CollaborationCore, batchId: string): ConversationDelegation | null {
  throw new Error("not built");
}

export function queueOrchestrationAck(core: CollaborationCore, operationId: string): void {
  throw new Error("not built");
}

export function pendingOrchestrationAcks(core: CollaborationCore): string[] {
  throw new Error("not built");
}

export function acknowledgeOrchestration(core: CollaborationCore, operationId: string): void {
  throw new Error("not built");
}
