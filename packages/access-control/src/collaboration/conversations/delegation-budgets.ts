import type { CollaborationCore } from "../core/core.ts";
import type { ConversationDelegation } from "./delegation-authorities.ts";

/** Runs in its caller's transaction. */
export function consumeToolBudget(core: CollaborationCore, authorityId: string): void {
  throw new Error("not built");
}

export function reserveSpawn(core: CollaborationCore, operationId: string, delegation: ConversationDelegation): void {
  throw new Error("not built");
}
