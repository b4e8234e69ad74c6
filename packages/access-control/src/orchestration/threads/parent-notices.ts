import { randomUUID } from "@quillmoor/encoding/digests";
import type { LedgerCore } from "./ledger-core.ts";

/** How a child's run ended or paused, for its parent to hear of. */
export interface ChildOutcome {
  readonly parentThreadId: string;
  readonly childThreadId: string;
  readonly childRootTurnId: string;
  readonly outcomeKind: string;
  readonly hasDirectUserInput: boolean;
  readonly userInputExcerpt: string | null;
  readonly summary: unknown;
}

export interface ParentNotification extends ChildOutcome {
  readonly batchId: string;
  readonly firstQueuedAtMs: number;
  readonly deliverAfterMs: number;
  readonly maxDeadlineMs: number;
  /** The input that carried the notice. */
  readonly clientMessageId: string | null;
}

type NotificationRow = Omit<ParentNotification, "hasDirectUserInput" | "summary"> & {
  readonly hasDirectUserInput: number;
  readonly summary: string;
};

/** A new outcome waits this long for others, and makes the parent's earlier ones wait with it. */
const QUIET_MS = 2000;
/** No outcome waits longer than this after the first of its group. */
const DEADLINE_MS = 5000;

/**
 * The id of the authority under which a row of `quillmoor_parent_notification_batches` is delivered, as an SQL
 * expression: the one bound to the batch, else the one that first spawned the child.
 */
export const notificationAuthorityIdSql = `coalesce(
  (SELECT bound.authority_id FROM quillmoor_notification_authorities AS bound
    WHERE bound.batch_id = quillmoor_parent_notification_batches.batch_id),
  (SELECT spawn.delegation_id FROM quillmoor_orchestration_operations AS spawn
    WHERE spawn.kind = 'spawn' AND spawn.target_thread_id = quillmoor_parent_notification_batches.child_thread_id
    ORDER BY spawn.created_at_ms, spawn.rowid LIMIT 1))`;

/**
 * Whether a row of `quillmoor_parent_notification_batches` waits and is due at the time `?1`, as an SQL expression. A
 * deadline further ahead than any can lie is from before the clock was put back.
 */
export const notificationDueSql = `(
  state = 'pending'
  AND (deliver_after_ms <= ?1 OR max_deadline_ms <= ?1 OR max_deadline_ms > ?1 + ${DEADLINE_MS}))`;

const SELECT_NOTIFICATION = `
  SELECT batch_id AS batchId, parent_thread_id AS parentThreadId, child_thread_id AS childThreadId,
    child_root_turn_id AS childRootTurnId, outcome_kind AS outcomeKind, has_direct_user_input AS hasDirectUserInput,
    user_input_excerpt AS userInputExcerpt, summary_json AS summary, first_queued_at_ms AS firstQueuedAtMs,
    deliver_after_ms AS deliverAfterMs, max_deadline_ms AS maxDeadlineMs, client_message_id AS clientMessageId
  FROM quillmoor_parent_notification_batches`;

// The parent's pending batches are found among all pending ones (the "+" keeps SQLite from its other index): those
// are few, while a parent's delivered batches stay for ever.
const PENDING_OF_PARENT = "state = 'pending' AND +parent_thread_id = ?";

export function queueNotification(core: LedgerCore, outcome: ChildOutcome): ParentNotification {
  return core.database.transaction(() => {
    const queued = notificationOf(core, outcome);
    if (queued) return queued;
    const now = core.now();
    const group = core
      .sql<{ deadline: number | null }>(`
        SELECT min(max_deadline_ms) AS deadline FROM quillmoor_parent_notification_batches
        WHERE ${PENDING_OF_PARENT}`)
      .get(outcome.parentThreadId);
    const deadline = group?.deadline ?? now + DEADLINE_MS;
    const due = Math.min(now + QUIET_MS, deadline);
    core
      .sql(`UPDATE quillmoor_parent_notification_batches SET deliver_after_ms = ? WHERE ${PENDING_OF_PARENT}`)
      .run(due, outcome.parentThreadId);
    core
      .sql(`
        INSERT INTO quillmoor_parent_notification_batches (batch_id, parent_thread_id, child_thread_id,
          child_root_turn_id, outcome_kind, has_direct_user_input, user_input_excerpt, summary_json,
          first_queued_at_ms, deliver_after_ms, max_deadline_ms, state)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 'pending')`)
      .run(
        randomUUID(),
        outcome.parentThreadId,
        outcome.childThreadId,
        outcome.childRootTurnId,
        outcome.outcomeKind,
        outcome.hasDirectUserInput ? 1 : 0,
        outcome.userInputExcerpt,
        JSON.stringify(outcome.summary),
        now,
        due,
        deadline,
      );
    return notificationOf(core, outcome)!;
  });
}

/** One child run tells its parent of an outcome once, ever. */
function notificationOf(core: LedgerCore, outcome: ChildOutcome): ParentNotification | null {
  const row = core
    .sql<NotificationRow>(`
      ${SELECT_NOTIFICATION}
      WHERE parent_thread_id = ? AND child_thread_id = ? AND child_root_turn_id = ? AND outcome_kind = ?`)
    .get(outcome.parentThreadId, outcome.childThreadId, outcome.childRootTurnId, outcome.outcomeKind);
  return row ? parsed(row) : null;
}

export function dueNotifications(core: LedgerCore): ParentNotification[] {
  return core
    .sql<NotificationRow>(`
      ${SELECT_NOTIFICATION} WHERE ${notificationDueSql} ORDER BY first_queued_at_ms, batch_id`)
    .all(core.now())
    .map(parsed);
}

export function markNotificationsDelivered(
  core: LedgerCore,
  batchIds: readonly string[],
  clientMessageId: string,
): void {
  core.database.transaction(() => {
    const deliver = core.sql(`
      UPDATE quillmoor_parent_notification_batches SET state = 'delivered', client_message_id = ?
      WHERE batch_id = ? AND state = 'pending'`);
    for (const batchId of batchIds) deliver.run(clientMessageId, batchId);
  });
}

function parsed(row: NotificationRow): ParentNotification {
  return { ...row, hasDirectUserInput: row.hasDirectUserInput === 1, summary: JSON.parse(row.summary) };
}
