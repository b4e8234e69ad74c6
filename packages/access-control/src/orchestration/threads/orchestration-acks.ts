/*
 * Keeps a queue of operation ids in one table: an id goes in once, and reading doesn't remove it,
 * so it is answered again until it is acknowledged.
 */
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";

// Operations whose outcome the engine side has yet to acknowledge.

export function queueAck(database: SqlDatabase, operationId: string): void {
  // A conflicting repeat leaves the first row, and with it its place in the order.
  preparedOnce(
    database,
    "INSERT INTO quillmoor_orchestration_acks (operation_id) VALUES (?) ON CONFLICT DO NOTHING",
  ).run(operationId);
}

/** The next few, oldest first. */
export function pendingAcks(database: SqlDatabase): string[] {
  return preparedOnce<{ id: string }>(
    database,
    "SELECT operation_id AS id FROM quillmoor_orchestration_acks ORDER BY rowid LIMIT 16",
  )
    .all()
    .map(({ id }) => id);
}

export function acknowledge(database: SqlDatabase, operationId: string): void {
  preparedOnce(database, "DELETE FROM quillmoor_orchestration_acks WHERE operation_id = ?").run(operationId);
}
