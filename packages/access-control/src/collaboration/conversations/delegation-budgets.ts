import { changed } from "@quillmoor/sql/contract";
import { delegationRoot } from "../../ledger/authority-queries.ts";
import { CollaborationError } from "../../ledger/fields.ts";
import type { CollaborationCore } from "../core/core.ts";
import type { ConversationDelegation } from "./delegation-authorities.ts";

/** How many sends and spawns one authority is good for, all that derive from it included. */
const BUDGET = 8;

/** Runs in its caller's transaction, so that only what was done is counted. */
export function consumeToolBudget(core: CollaborationCore, authorityId: string): void {
  const counted = core
    .sql(`
      INSERT INTO conversation_tool_budget (authority_id, sent) VALUES (?, 1)
      ON CONFLICT (authority_id) DO UPDATE SET sent = sent + 1 WHERE sent < ${BUDGET}`)
    .run(delegationRoot(core.database, authorityId));
  if (!changed(counted)) throw new CollaborationError(429, "conversation_send_budget_exhausted");
}

/** Counts a spawn once, however often it is tried. */
export function reserveSpawn(core: CollaborationCore, operationId: string, delegation: ConversationDelegation): void {
  core.database.transaction(() => {
    const operation = core
      .sql<{ delegationId: string; isReserved: 0 | 1 }>(`
        SELECT delegation_id AS delegationId, quota_reserved AS isReserved
        FROM quillmoor_orchestration_operations WHERE operation_id = ?`)
      .get(operationId);
    if (operation?.delegationId !== delegation.id) throw new CollaborationError(403, "execution_delegation_changed");
    if (operation.isReserved) return;
    consumeToolBudget(core, delegation.id);
    core
      .sql("UPDATE quillmoor_orchestration_operations SET quota_reserved = 1 WHERE operation_id = ?")
      .run(operationId);
  });
}
