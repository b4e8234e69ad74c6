import { walkChain } from "../chains.ts";
import { ModelGatewayError } from "../gateway-error.ts";
import type { LedgerCore } from "../ledger-core.ts";
import type { GatewayExecution } from "../records.ts";
import { identifier } from "../rules.ts";

const COLUMNS = `execution.id, execution.thread, execution.authorizer, execution.executor, execution.model,
  execution.parent, execution.expires_at AS expiresAt, execution.state`;

/** The execution that governs the thread at present, whatever its state. */
export function execution(core: LedgerCore, thread: string): GatewayExecution | null {
  const head = core
    .sql<GatewayExecution>(`
      SELECT ${COLUMNS} FROM gateway_execution_heads AS head JOIN gateway_executions AS execution
        ON execution.id = head.execution
      WHERE head.thread = ?`)
    .get(identifier(thread));
  return head ?? null;
}

export function findExecution(core: LedgerCore, id: string): GatewayExecution | undefined {
  return core.sql<GatewayExecution>(`SELECT ${COLUMNS} FROM gateway_executions AS execution WHERE id = ?`).get(id);
}

/** The newest execution of a conversation authority. No index holds authorities: this reads every execution. */
export function executionForAuthority(core: LedgerCore, authority: string): string | null {
  const newest = core
    .sql<{ id: string }>(
      "SELECT id FROM gateway_executions WHERE authority = ? ORDER BY created_at DESC, rowid DESC LIMIT 1",
    )
    .get(identifier(authority));
  return newest?.id ?? null;
}

/** Raises unless the execution and all that it was delegated from still hold. */
export function requireCurrent(core: LedgerCore, id: string, now: number, allowClosed = false): void {
  const ended = walkChain(id, (link) => {
    const found = findExecution(core, link);
    const mayBeClosed = allowClosed || link !== id;
    if (!found || found.expiresAt <= now || !(found.state === "active" || (mayBeClosed && found.state === "closed"))) {
      throw new ModelGatewayError("gateway_execution_expired", 403);
    }
    return found.parent;
  });
  if (!ended) throw new ModelGatewayError("gateway_execution_invalid", 403);
}

/** A revoked execution stays revoked. */
export function endExecution(core: LedgerCore, thread: string, id: string, revoke: boolean): void {
  core
    .sql("UPDATE gateway_executions SET state = ? WHERE id = ? AND thread = ? AND state <> 'revoked'")
    .run(revoke ? "revoked" : "closed", identifier(id), identifier(thread));
}

/** Binds the turn to the given execution, else to the thread's; the first binding of a turn stays. */
export function startedExecution(core: LedgerCore, thread: string, turn: string, id: string | undefined): void {
  identifier(thread);
  identifier(turn);
  const started = id === undefined ? execution(core, thread)?.id : identifier(id);
  if (started === undefined) return;
  core
    .sql(`
      INSERT INTO gateway_execution_turns (thread, turn, execution) VALUES (?, ?, ?)
      ON CONFLICT (thread, turn) DO NOTHING`)
    .run(thread, turn, started);
}

export function finishedExecution(core: LedgerCore, thread: string, turn: string): void {
  const started = executionOfTurn(core, identifier(thread), identifier(turn));
  if (started !== null) endExecution(core, thread, started, false);
}

/** Keeps an execution to one turn: binds the turn to it, unless either is bound elsewhere. */
export function claimTurn(core: LedgerCore, { id, thread }: GatewayExecution, turn: string): void {
  const bound = executionOfTurn(core, thread, turn);
  if (bound === id) return;
  // An execution's turns stand on its own thread, where the key finds them without a search of all turns.
  const otherTurn = core
    .sql("SELECT 1 FROM gateway_execution_turns WHERE thread = ? AND execution = ? LIMIT 1")
    .get(thread, id);
  if (bound !== null || otherTurn) throw new ModelGatewayError("gateway_execution_changed", 403);
  startedExecution(core, thread, turn, id);
}

function executionOfTurn(core: LedgerCore, thread: string, turn: string): string | null {
  const bound = core
    .sql<{ execution: string }>("SELECT execution FROM gateway_execution_turns WHERE thread = ? AND turn = ?")
    .get(thread, turn);
  return bound?.execution ?? null;
}

export function steerExecution(core: LedgerCore, thread: string, authorizer: string): void {
  const head = execution(core, thread);
  if (!head) throw new ModelGatewayError("gateway_execution_required", 403);
  requireCurrent(core, head.id, core.now());
  if (head.authorizer !== authorizer) throw new ModelGatewayError("gateway_execution_owner_required", 403);
}

/** For input that the caller has already admitted as shared control of the thread: it may not have moved on. */
export function steerSharedExecution(core: LedgerCore, thread: string, expectedExecutionId: string): void {
  const head = execution(core, thread);
  if (!head || head.id !== expectedExecutionId) throw new ModelGatewayError("gateway_execution_changed", 403);
  requireCurrent(core, head.id, core.now());
}
