import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import { authorityOfTurn } from "../../ledger/authority-queries.ts";
import { type InputOrigin, inputOrigin } from "../../ledger/input-origins.ts";
import type { LedgerCore } from "./ledger-core.ts";
import { queueNotification } from "./parent-notices.ts";
import { markDirectUserInput, recordRun, relation } from "./thread-relations.ts";

export interface RuntimeView {
  readonly threadId: string;
  readonly rootTurnId: string | null;
  readonly turnId: string | null;
  /** In the engine's own words. */
  readonly state: string;
}

/** What the engine side observes of one thread. */
export interface RuntimeSnapshot extends RuntimeView {
  readonly summary?: string | undefined;
}

const SUMMARY_LENGTH = 4096;

/** What the relation shows for each state of the engine; for a state that isn't here it shows an error. */
const RUNTIME_STATUS: ReadonlyMap<string, string> = new Map([
  ["starting", "starting"],
  ["active", "active"],
  ["recovering", "recovering"],
  ["awaiting_interaction", "awaiting_interaction"],
  ["unconfirmed", "awaiting_interaction"],
  ["completed", "idle"],
]);

/** The outcomes that a parent hears of. */
const NOTICED_STATES: ReadonlySet<string> = new Set([
  "completed",
  "failed",
  "exhausted",
  "unconfirmed",
  "interrupted_by_user",
  "awaiting_interaction",
]);

export function observeSnapshot(core: LedgerCore, snapshot: RuntimeSnapshot): void {
  const { threadId, rootTurnId, turnId, state } = snapshot;
  core.database.transaction(() => {
    observeRuntime(core, snapshot);
    if (!relation(core, threadId)) return;
    // The run goes first: a new root turn clears the mark that the next two steps may set.
    recordRun(core, threadId, { runtimeStatus: RUNTIME_STATUS.get(state) ?? "error", rootTurnId, turnId });
    const origin = turnId === null ? null : turnOrigin(core, threadId, turnId);
    if (state === "interrupted_by_user") markDirectUserInput(core, threadId, null);
    else if (origin?.kind === "user") markDirectUserInput(core, threadId, origin.userInputExcerpt ?? null);
    queueOutcome(core, snapshot);
  });
}

function queueOutcome(core: LedgerCore, { threadId, rootTurnId, state, summary }: RuntimeSnapshot): void {
  if (rootTurnId === null || !NOTICED_STATES.has(state)) return;
  const child = relation(core, threadId);
  if (!child?.parentThreadId) return;
  queueNotification(core, {
    parentThreadId: child.parentThreadId,
    childThreadId: threadId,
    childRootTurnId: rootTurnId,
    outcomeKind: state,
    hasDirectUserInput: child.hasDirectUserInput,
    userInputExcerpt: child.userInputExcerpt,
    summary: { text: summary?.slice(0, SUMMARY_LENGTH) ?? state },
  });
}

export function observeRuntime(core: LedgerCore, { threadId, rootTurnId, turnId, state }: RuntimeSnapshot): void {
  core
    .sql(`
      INSERT INTO quillmoor_orchestration_runtime_views (thread_id, root_turn_id, turn_id, state, updated_at_ms)
      VALUES (?, ?, ?, ?, ?)
      ON CONFLICT (thread_id) DO UPDATE SET root_turn_id = excluded.root_turn_id, turn_id = excluded.turn_id,
        state = excluded.state, updated_at_ms = excluded.updated_at_ms
      WHERE root_turn_id IS NOT excluded.root_turn_id OR turn_id IS NOT excluded.turn_id
        OR state IS NOT excluded.state`)
    .run(threadId, rootTurnId, turnId, state, core.now());
}

export function runtimeSnapshot(core: LedgerCore, threadId: string): RuntimeView | null {
  const view = core
    .sql<RuntimeView>(`
      SELECT thread_id AS threadId, root_turn_id AS rootTurnId, turn_id AS turnId, state
      FROM quillmoor_orchestration_runtime_views WHERE thread_id = ?`)
    .get(threadId);
  return view ?? null;
}

/** Reads every view there is, live or not: no index knows the state. */
export function observedRuntimeThreads(core: LedgerCore, includeTerminal: boolean): string[] {
  const live = includeTerminal ? "" : "WHERE state IN ('starting', 'active', 'recovering', 'awaiting_interaction')";
  return threadIds(core.database, `SELECT thread_id FROM quillmoor_orchestration_runtime_views ${live}`);
}

/** The thread ids that a query answers. They come as one text, since a row object for each would take far longer. */
export function threadIds(database: SqlDatabase, query: string): string[] {
  const answer = preparedOnce<{ ids: string }>(database, `SELECT json_group_array(thread_id) AS ids FROM (${query})`);
  return JSON.parse(answer.get()!.ids);
}

export function turnOrigin({ database }: LedgerCore, threadId: string, turnId: string): InputOrigin | null {
  const inputId = authorityOfTurn(database, threadId, turnId)?.input_id;
  return inputId ? inputOrigin(database, threadId, inputId) : null;
}
