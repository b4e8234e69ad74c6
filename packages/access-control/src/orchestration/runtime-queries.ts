/*
 * Answers six storage operations straight from the state's database, without building a service.
 * Two hold their SQL here and the other four hand over to ledger helpers. A title claim moves its
 * row from accepted to applying, so a second claim matches no row and answers false.
 */
import { changed } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import { authorityOfInput } from "../collaboration/core/authority-queries.ts";
import { updateExecutionRequest } from "../collaboration/core/execution-state.ts";
import type { ThreadAccessPolicy } from "../identity/thread-access.ts";
import { acknowledge, pendingAcks } from "./orchestration-acks.ts";
import type { RuntimeOperations } from "./orchestration-runtime-state.ts";

/** The operations that are a query or two. */
export const runtimeQueries: RuntimeOperations<
  "claimTitleWrite" | "inheritChildCreator" | "admission" | "updateExecution" | "pendingAcks" | "acknowledge"
> = {
  /** Succeeds once per operation, so that a repeated older title never replaces a newer one. */
  claimTitleWrite: ({ database }, { operationId }) =>
    changed(
      preparedOnce(
        database,
        `UPDATE quillmoor_orchestration_operations SET state = 'applying'
         WHERE operation_id = ? AND state = 'accepted' AND result_json IS NULL`,
      ).run(operationId),
    ),

  /** The child takes its parent's creator and never its access mode; access that the child has already stays. */
  inheritChildCreator: ({ database }, { parent, child }) =>
    database.transaction(() => {
      // The creator is looked up inside the insert and is null when the parent has no row. If the
      // child already has a row, the conflict clause leaves its creator, mode and revision as they
      // were.
      preparedOnce(
        database,
        `INSERT INTO thread_access (server_id, thread_id, creator_actor_id, access_mode, revision, updated_at)
         VALUES (?, ?, (SELECT creator_actor_id FROM thread_access WHERE server_id = ? AND thread_id = ?), 'shared', 1, ?)
         ON CONFLICT DO NOTHING`,
      ).run(child.serverId, child.threadId, parent.serverId, parent.threadId, Date.now());
      // Read back in the same transaction, so the answer is the row in force, whether it was
      // inserted just now or was there before; a child that was already private is reported as
      // private, not as shared.
      return preparedOnce<ThreadAccessPolicy>(
        database,
        `SELECT server_id AS serverId, thread_id AS threadId, creator_actor_id AS creatorActorId,
           access_mode AS accessMode, revision
         FROM thread_access WHERE server_id = ? AND thread_id = ?`,
      ).get(child.serverId, child.threadId)!;
    }),

  admission: ({ database }, { threadId, inputId }) => authorityOfInput(database, threadId, inputId),

  updateExecution: ({ database }, change) => updateExecutionRequest(database, change),

  pendingAcks: ({ database }) => pendingAcks(database),

  acknowledge: ({ database }, { operationId }) => acknowledge(database, operationId),
};
