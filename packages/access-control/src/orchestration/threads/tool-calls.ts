/*
 * Keeps a ledger of tool calls that act on other threads, so that a repeated call gets the
 * operation its first one made and not a second one. Requests are accepted first and finished
 * later with one result, each step in a transaction, so that its checks and writes see the same
 * state. A separate table leads from tool call keys to operations, which lets several calls share
 * one. Lookups by turn items go through the same table and also find calls replayed under a longer
 * key.
 */
import { canonicalDigest } from "@quillmoor/encoding/canonical-digest";
import { randomUUID } from "@quillmoor/encoding/digests";
import type { LedgerCore } from "./ledger-core.ts";

/** A tool call that acts on other threads. Members that a caller adds are part of the request's identity. */
export interface OrchestrationOperationRequest {
  readonly toolCallKey: string;
  readonly arguments: unknown;
  /** Under this key the sender thread may repeat the request as another tool call. */
  readonly idempotencyKey?: string | null | undefined;
  /** The authority under which the call runs. */
  readonly delegationId: string;
  readonly issuerActorId: string;
  /** "spawn" for a call that creates a child thread. */
  readonly kind: string;
  readonly senderThreadId: string;
  /**
   * May be null when the request is accepted; finish can then store the id.
   */
  readonly targetThreadId: string | null;
  readonly clientMessageId: string | null;
  readonly mode: string;
}

/** An accepted request; its `toolCallKey` is that of the first call. */
export interface OrchestrationOperation extends Omit<OrchestrationOperationRequest, "idempotencyKey"> {
  readonly operationId: string;
  readonly state: string;
  readonly waitingOn: string | null;
  /** Null while unfinished, though a finished operation may have the result null too. */
  readonly result: unknown;
}

export interface TurnItem {
  readonly turnId: string;
  readonly itemId: string;
}

interface OperationCompletion {
  readonly result: unknown;
  readonly state: string;
  /** This and the next keep what is stored when they are null. */
  readonly targetThreadId: string | null;
  readonly clientMessageId: string | null;
}

export class OrchestrationIdempotencyConflict extends Error {
  override readonly name = "OrchestrationIdempotencyConflict";
  readonly status = 409;
  readonly code = "orchestration_idempotency_conflict";

  constructor() {
    super("Orchestration idempotency key reused");
  }
}

/**
 * Both values are JSON text in the table. The result is an SQL null until finish runs, and a
 * finished null is stored as the text "null", so the two can be told apart here but no longer
 * after parsing.
 */
type OperationRow = Omit<OrchestrationOperation, "result" | "arguments"> & {
  readonly result: string | null;
  readonly arguments: string;
};

const SELECT_OPERATION = `
  SELECT operation_id AS operationId, tool_call_key AS toolCallKey, delegation_id AS delegationId,
    issuer_actor_id AS issuerActorId, kind, sender_thread_id AS senderThreadId, target_thread_id AS targetThreadId,
    client_message_id AS clientMessageId, mode, state, waiting_on AS waitingOn, result_json AS result,
    arguments_json AS arguments
  FROM quillmoor_orchestration_operations`;

/**
 * Several tool call keys may lead to one operation, while the operation's own tool_call_key column
 * holds just the first. Hence the way through the table of calls.
 */
const BY_TOOL_CALL =
  "operation_id = (SELECT operation_id FROM quillmoor_orchestration_tool_calls WHERE tool_call_key = ?)";

export function operation(core: LedgerCore, toolCallKey: string): OrchestrationOperation | null {
  const row = operationRow(core, toolCallKey);
  return row ? parsed(row) : null;
}

export function operationById(core: LedgerCore, operationId: string): OrchestrationOperation | null {
  const row = core.sql<OperationRow>(`${SELECT_OPERATION} WHERE operation_id = ?`).get(operationId);
  return row ? parsed(row) : null;
}

/**
 * The oldest come first; operations accepted in the same millisecond have no fixed order.
 */
export function pendingOperations(core: LedgerCore): OrchestrationOperation[] {
  // An unfinished operation is in one of these two states, and the index by state leads past the finished ones.
  return core
    .sql<OperationRow>(`
      ${SELECT_OPERATION}
      WHERE state IN ('accepted', 'applying') AND result_json IS NULL ORDER BY created_at_ms`)
    .all()
    .map(parsed);
}

export function accept(
  core: LedgerCore,
  request: OrchestrationOperationRequest,
  validateNew?: () => void,
): OrchestrationOperation {
  // Neither key goes into the fingerprint, as a repeat may come as another tool call. All that is
  // left goes into identity, so a member that a caller adds makes a different request.
  const { toolCallKey, arguments: args, idempotencyKey, ...identity } = request;
  const fingerprint = canonicalDigest({ args, identity });
  // The sender is part of the key: thread "a" with key "1" gives ["a","1"], so another thread may
  // use "1" for itself. An empty key counts as none.
  const scopedKey = idempotencyKey ? JSON.stringify([request.senderThreadId, idempotencyKey]) : null;
  return core.database.transaction(() => {
    const earlier = earlierOperation(core, toolCallKey, scopedKey, fingerprint);
    // Checks for new requests are skipped for a repeat, which gets its operation even if they
    // would no longer pass. When they throw, nothing has been inserted yet.
    if (!earlier) validateNew?.();
    const operationId = earlier ?? insertOperation(core, request, scopedKey, fingerprint);
    // A repeat under a new tool call key is tied to the earlier operation here. For a key already
    // known the insert does nothing.
    core
      .sql(`
        INSERT INTO quillmoor_orchestration_tool_calls (tool_call_key, operation_id) VALUES (?, ?)
        ON CONFLICT DO NOTHING`)
      .run(toolCallKey, operationId);
    return operationById(core, operationId)!;
  });
}

/** The operation that the request repeats, found by its tool call or its idempotency key. */
function earlierOperation(
  core: LedgerCore,
  toolCallKey: string,
  scopedKey: string | null,
  fingerprint: string,
): string | null {
  // Without an idempotency key the second comparison is with null, which is not true for any row,
  // so the tool call key alone decides.
  const found = core
    .sql<{ operationId: string; fingerprint: string; scopedKey: string | null }>(`
      SELECT operation_id AS operationId, fingerprint, idempotency_key AS scopedKey
      FROM quillmoor_orchestration_operations WHERE ${BY_TOOL_CALL} OR idempotency_key = ?`)
    .all(toolCallKey, scopedKey);
  const [earlier] = found;
  if (!earlier) return null;
  // A repeat of a tool call may leave the idempotency key out. If it gives one, it must be the
  // stored one: a call accepted without a key can't come back with key "1".
  const sameKey = scopedKey === null || earlier.scopedKey === scopedKey;
  // Two rows mean that the tool call key belongs to one operation and the idempotency key to
  // another, so there is no single operation to return.
  if (found.length > 1 || earlier.fingerprint !== fingerprint || !sameKey) throw new OrchestrationIdempotencyConflict();
  return earlier.operationId;
}

function insertOperation(
  core: LedgerCore,
  request: OrchestrationOperationRequest,
  scopedKey: string | null,
  fingerprint: string,
): string {
  const operationId = randomUUID();
  // Read once, so that a new operation has equal times of creation and update.
  const now = core.now();
  core
    .sql(`
      INSERT INTO quillmoor_orchestration_operations (operation_id, tool_call_key, idempotency_key, fingerprint,
        arguments_json, delegation_id, issuer_actor_id, kind, sender_thread_id, target_thread_id, client_message_id,
        mode, state, created_at_ms, updated_at_ms)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 'accepted', ?, ?)`)
    .run(
      operationId,
      request.toolCallKey,
      scopedKey,
      fingerprint,
      JSON.stringify(request.arguments),
      request.delegationId,
      request.issuerActorId,
      request.kind,
      request.senderThreadId,
      request.targetThreadId,
      request.clientMessageId,
      request.mode,
      now,
      now,
    );
  return operationId;
}

/**
 * A result is set once. Finishing again with the same result returns the stored operation and
 * ignores the state and ids of the new completion; a different result throws.
 */
export function finish(core: LedgerCore, toolCallKey: string, completion: OperationCompletion): OrchestrationOperation {
  // JSON.stringify gives undefined for undefined or a function, although its declared type says
  // string. Such a result must not reach the table, where it could not be told from an unfinished
  // one.
  const result: string | undefined = JSON.stringify(completion.result);
  if (result === undefined) throw new Error("Orchestration result must be JSON");
  return core.database.transaction(() => {
    const stored = operationRow(core, toolCallKey);
    if (!stored) throw new Error("Orchestration operation missing");
    if (stored.result !== null) {
      // Compared as text, so members must also come in the same order as in the stored result.
      if (JSON.stringify(JSON.parse(stored.result)) !== result)
        throw new Error("Orchestration receipt already finalized");
      return parsed(stored);
    }
    // Updates by operation id, so any tool call key of the operation may finish it. The
    // fingerprint stays that of the request even when a target is filled in, and later repeats
    // still match.
    core
      .sql(`
        UPDATE quillmoor_orchestration_operations
        SET result_json = ?, state = ?, target_thread_id = coalesce(?, target_thread_id),
          client_message_id = coalesce(?, client_message_id), updated_at_ms = ?
        WHERE operation_id = ?`)
      .run(
        result,
        completion.state,
        completion.targetThreadId,
        completion.clientMessageId,
        core.now(),
        stored.operationId,
      );
    return operationById(core, stored.operationId)!;
  });
}

/**
 * A call's key is "<sender thread>:<turn>:<item>", that of a replay has a prefix and a colon before it. Plain keys are
 * found by the key index, and all others of the list in one pass over the keys, which no index can serve.
 */
export function callsForItems(
  core: LedgerCore,
  senderThreadId: string,
  items: readonly TurnItem[],
): (OrchestrationOperation | null)[] {
  const keys = items.map(({ turnId, itemId }) => `${senderThreadId}:${turnId}:${itemId}`);
  const operations = keys.map((key) => {
    const found = operation(core, key);
    // An operation sent by another thread counts as not found.
    return found?.senderThreadId === senderThreadId ? found : null;
  });
  // The pass over all keys is made just for the keys still missing, and not at all when there are
  // none.
  const missed = new Set(keys.filter((_, index) => operations[index] === null));
  if (missed.size === 0) return operations;
  const replayed = replayedCalls(core, senderThreadId, missed);
  // The answer keeps the order and length of the items, with null where no call was found.
  return operations.map((found, index) => {
    const operationId = replayed.get(keys[index]!);
    return found ?? (operationId === undefined ? null : operationById(core, operationId));
  });
}

function replayedCalls(core: LedgerCore, senderThreadId: string, keys: ReadonlySet<string>): Map<string, string> {
  // For sender "T" the key "replay:T:1:2" has ":T:" at 6, and the slice from 7 on gives the plain
  // key "T:1:2".
  const begin = `:${senderThreadId}:`;
  // SQLite keeps the written table order for a CROSS JOIN, so the keys are scanned first and
  // operations are looked up for those that match.
  const aliases = core
    .sql<{ toolCallKey: string; operationId: string }>(`
      SELECT alias.tool_call_key AS toolCallKey, alias.operation_id AS operationId
      FROM quillmoor_orchestration_tool_calls AS alias
      CROSS JOIN quillmoor_orchestration_operations AS operation ON operation.operation_id = alias.operation_id
      WHERE instr(alias.tool_call_key, ?) > 0 AND operation.sender_thread_id = ?`)
    .all(begin, senderThreadId);
  const found = new Map<string, string>();
  for (const { toolCallKey, operationId } of aliases) {
    // The text may occur more than once and overlap: "x:T:T:1:2" has ":T:" at 1 and at 3, and only
    // the second gives "T:1:2". Searching on from at + 1 finds both.
    for (let at = toolCallKey.indexOf(begin); at >= 0; at = toolCallKey.indexOf(begin, at + 1)) {
      const key = toolCallKey.slice(at + 1);
      // If several replays end in the same key, the first row returned wins.
      if (keys.has(key) && !found.has(key)) found.set(key, operationId);
    }
  }
  return found;
}

function operationRow(core: LedgerCore, toolCallKey: string): OperationRow | undefined {
  return core.sql<OperationRow>(`${SELECT_OPERATION} WHERE ${BY_TOOL_CALL}`).get(toolCallKey);
}

function parsed(row: OperationRow): OrchestrationOperation {
  return {
    ...row,
    result: row.result === null ? null : JSON.parse(row.result),
    arguments: JSON.parse(row.arguments),
  };
}
