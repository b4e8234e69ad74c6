import { changed, type SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import { recordChildPolicy } from "../../identity/permissions/thread-access.ts";
import { acknowledge, pendingAcks } from "../threads/orchestration-acks.ts";
import { notificationAuthorityIdSql, notificationDueSql } from "../threads/parent-notices.ts";
import { threadIds } from "../threads/runtime-views.ts";
import type { OrchestrationRuntimeState, RuntimeOperations } from "./orchestration-runtime-state.ts";

/** What the engine side reports of its threads, and what it has to do for them. */
export const runtimeThreads: RuntimeOperations<
  | "inheritChildCreator"
  | "claimTitleWrite"
  | "finishTitleWrite"
  | "observe"
  | "targets"
  | "work"
  | "pendingAcks"
  | "acknowledge"
> = {
  inheritChildCreator: ({ database }, { parent, child }) =>
    database.transaction(() => recordChildPolicy(database, parent, child, Date.now())),

  /** Succeeds once per operation, so that a repeated older title never replaces a newer one. */
  claimTitleWrite: ({ database }, { operationId }) =>
    changed(
      preparedOnce(
        database,
        `UPDATE quillmoor_orchestration_operations SET state = 'applying'
         WHERE operation_id = ? AND state = 'accepted' AND result_json IS NULL`,
      ).run(operationId),
    ),

  finishTitleWrite: (state, { toolCallKey, result }) => {
    state.ledger().finish(toolCallKey, result);
  },

  observe: (state, { snapshot, now }) => state.ledger(now).observeSnapshot(snapshot),

  /** The threads worth looking at, each once: those that were seen running, those that should run, those awaited. */
  targets: (state, { includeTerminal, now }) => {
    const ledger = state.ledger(now);
    const threads = new Set(ledger.observedRuntimeThreads(includeTerminal));
    for (const threadId of relatedThreads(state.database, includeTerminal)) threads.add(threadId);
    for (const threadId of ledger.activeWaits().flatMap((wait) => wait.targetThreadIds)) threads.add(threadId);
    return [...threads];
  },

  work: (state, { now }) => {
    expireNotices(state, now);
    const ledger = state.ledger(now);
    return { waits: ledger.activeWaits(), notifications: ledger.dueNotifications() };
  },

  pendingAcks: ({ database }) => pendingAcks(database),

  acknowledge: ({ database }, { operationId }) => acknowledge(database, operationId),
};

/** The threads known by their relations. Of all threads, only those that have no view: the views name the others. */
function relatedThreads(database: SqlDatabase, includeTerminal: boolean): string[] {
  if (includeTerminal) {
    // SQLite merges the two key indexes. Sorting out as many repeats here would take twice as long.
    return threadIds(
      database,
      `SELECT thread_id FROM quillmoor_thread_relations
       EXCEPT SELECT thread_id FROM quillmoor_orchestration_runtime_views ORDER BY thread_id`,
    );
  }
  // Sorted after the filter (hence the "+"): in key order SQLite would jump through the whole table.
  return threadIds(
    database,
    `SELECT thread_id FROM quillmoor_thread_relations
     WHERE runtime_status NOT IN ('idle', 'error') ORDER BY +thread_id`,
  );
}

/** Retires the due notices whose authority has run out, unless a live automation run still holds its root. */
function expireNotices({ database, hasAutomations }: OrchestrationRuntimeState, now: number): void {
  const isHeld = `EXISTS (
    SELECT 1 FROM automation_delegations AS held JOIN automation_runs AS run ON run.key = held.run_key
    WHERE run.state IN ('admitted', 'running', 'unknown') AND held.authority_id = coalesce(
      (SELECT root_authority_id FROM quillmoor_delegation_roots WHERE authority_id = authority.id), authority.id))`;
  preparedOnce(
    database,
    `UPDATE quillmoor_parent_notification_batches SET state = 'expired'
     WHERE ${notificationDueSql} AND EXISTS (
       SELECT 1 FROM conversation_authorities AS authority
       WHERE authority.id = ${notificationAuthorityIdSql} AND authority.expires_at <= ?1
         ${hasAutomations ? `AND NOT ${isHeld}` : ""})`,
  ).run(now);
}
