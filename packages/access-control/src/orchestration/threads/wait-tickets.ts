/*
 * Registers turns that wait for other threads and keeps the state of their tickets in one table. A
 * ticket starts as active and leaves that state by being settled or by running out; no statement
 * here makes it active again. Expiry has no timer: an overdue ticket is marked when the active
 * ones are next listed, so until then a lookup by id may still show it as active.
 */
import type { LedgerCore } from "./ledger-core.ts";

/** A turn that waits for other threads. What "settled" means is for the tools to judge. */
export interface WaitRequest {
  readonly waitTicketId: string;
  readonly callerThreadId: string;
  readonly callerTurnId: string;
  readonly targetThreadIds: readonly string[];
  readonly waitFor: "all_settled" | "any_settled";
  readonly expiresAtMs: number;
}

export interface WaitTicket extends WaitRequest {
  readonly state: "active" | "satisfied" | "expired" | "cancelled";
}

type WaitRow = Omit<WaitTicket, "targetThreadIds"> & { readonly targetThreadIds: string };

const SELECT_TICKET = `
  SELECT wait_ticket_id AS waitTicketId, caller_thread_id AS callerThreadId, caller_turn_id AS callerTurnId,
    target_thread_ids_json AS targetThreadIds, wait_for AS waitFor, state, expires_at_ms AS expiresAtMs
  FROM quillmoor_wait_tickets`;

/**
 * Registering the same wait again returns the stored ticket in whatever state it has by now, so a
 * settled wait doesn't start anew. The same id with other contents throws.
 */
export function createWait(core: LedgerCore, request: WaitRequest): WaitTicket {
  return core.database.transaction(() => {
    const registered = wait(core, request.waitTicketId);
    if (registered) {
      if (!isSameWait(registered, request)) throw new Error("Wait ticket already registered");
      return registered;
    }
    core
      .sql(`
        INSERT INTO quillmoor_wait_tickets (wait_ticket_id, caller_thread_id, caller_turn_id, target_thread_ids_json,
          wait_for, state, created_at_ms, expires_at_ms)
        VALUES (?, ?, ?, ?, ?, 'active', ?, ?)`)
      .run(
        request.waitTicketId,
        request.callerThreadId,
        request.callerTurnId,
        JSON.stringify(request.targetThreadIds),
        request.waitFor,
        core.now(),
        request.expiresAtMs,
      );
    return wait(core, request.waitTicketId)!;
  });
}

/**
 * The order of the targets counts: ["a","b"] and ["b","a"] are different waits. The state is left
 * out, as a request has none.
 */
function isSameWait(registered: WaitTicket, request: WaitRequest): boolean {
  return (
    registered.callerThreadId === request.callerThreadId &&
    registered.callerTurnId === request.callerTurnId &&
    registered.waitFor === request.waitFor &&
    registered.expiresAtMs === request.expiresAtMs &&
    JSON.stringify(registered.targetThreadIds) === JSON.stringify(request.targetThreadIds)
  );
}

export function wait(core: LedgerCore, waitTicketId: string): WaitTicket | null {
  const row = core.sql<WaitRow>(`${SELECT_TICKET} WHERE wait_ticket_id = ?`).get(waitTicketId);
  return row ? ticketOf(row) : null;
}

export function activeWaits(core: LedgerCore): WaitTicket[] {
  // Must run before the read, or overdue tickets would be listed as active. A ticket that expires
  // at 1000 is already over at 1000.
  core
    .sql("UPDATE quillmoor_wait_tickets SET state = 'expired' WHERE state = 'active' AND expires_at_ms <= ?")
    .run(core.now());
  // The rowid gives tickets of the same millisecond a fixed order.
  return core.sql<WaitRow>(`${SELECT_TICKET} WHERE state = 'active' ORDER BY created_at_ms, rowid`).all().map(ticketOf);
}

/** A ticket that is no longer active stays as it is. */
export function settleWait(core: LedgerCore, waitTicketId: string, state: WaitTicket["state"]): void {
  core
    .sql("UPDATE quillmoor_wait_tickets SET state = ? WHERE wait_ticket_id = ? AND state = 'active'")
    .run(state, waitTicketId);
}

function ticketOf(row: WaitRow): WaitTicket {
  return { ...row, targetThreadIds: JSON.parse(row.targetThreadIds) };
}
