/*
 * Stores one row per thread: where it belongs, how its run stands and whether a person's input
 * reached it. A row is inserted once, after its family and its ancestors are checked; later
 * changes here touch only the run and the input mark. For one report, the run must be recorded
 * before the mark is set, since a new root turn clears the mark. Readers get the rows as
 * relations, except for the child pages, which keep the column names.
 */
import type { LedgerCore } from "./ledger-core.ts";

export interface ThreadRelation extends ThreadRun {
  readonly threadId: string;
  readonly serverId: string;
  readonly driverKind: string;
  readonly ownerActorId: string;
  /** The thread that spawned this one. */
  readonly parentThreadId: string | null;
  /** The thread with which this one lives and ends. */
  readonly lifecycleOwnerThreadId: string | null;
  readonly forkedFromId: string | null;
  readonly visibility: "visible" | "hidden";
  readonly engineHostGeneration: string | null;
  readonly nativeSessionId: string | null;
  readonly delegationRevision: number;
  readonly autoExchangeDepth: number;
  /** Whether a person's own input reached the thread during its current root turn. */
  readonly hasDirectUserInput: boolean;
  /**
   * May be null although the mark is set, as after an interruption.
   */
  readonly userInputExcerpt: string | null;
}

/** How the thread's current run stands. */
export interface ThreadRun {
  readonly runtimeStatus: string;
  readonly rootTurnId: string | null;
  readonly turnId: string | null;
}

export type ThreadOwner = Pick<ThreadRelation, "threadId" | "serverId" | "ownerActorId">;

export interface ChildThread {
  /**
   * The row's rowid; the last one of a page is the `after` of the next.
   */
  readonly cursor: number;
  readonly thread_id: string;
  readonly server_id: string;
  readonly driver_kind: string;
  readonly visibility: string;
  readonly runtime_status: string;
  /**
   * 0 or 1 as stored, not turned into a boolean as in `ThreadRelation`.
   */
  readonly has_direct_user_input: number;
  readonly updated_at_ms: number;
}

/**
 * Counted in UTF-16 code units, as `slice` does. It applies when input is marked, not when a
 * relation is registered.
 */
const EXCERPT_LENGTH = 512;

/**
 * SQLite has no boolean type, so the mark arrives as a number and `relationOf` converts it.
 */
type RelationRow = Omit<ThreadRelation, "hasDirectUserInput"> & { readonly hasDirectUserInput: number };

/**
 * The aliases must equal the field names of `ThreadRelation`, since `relationOf` spreads the row.
 * The type parameter isn't checked against the SQL, so a misspelt alias would go unnoticed by the
 * compiler.
 */
const SELECT_RELATION = `
  SELECT thread_id AS threadId, server_id AS serverId, driver_kind AS driverKind, owner_actor_id AS ownerActorId,
    parent_thread_id AS parentThreadId, lifecycle_owner_thread_id AS lifecycleOwnerThreadId,
    forked_from_id AS forkedFromId, visibility, engine_host_generation AS engineHostGeneration,
    native_session_id AS nativeSessionId, runtime_status AS runtimeStatus, root_turn_id AS rootTurnId,
    turn_id AS turnId, delegation_revision AS delegationRevision, auto_exchange_depth AS autoExchangeDepth,
    has_direct_user_input AS hasDirectUserInput, user_input_excerpt AS userInputExcerpt
  FROM quillmoor_thread_relations`;

export function relation(core: LedgerCore, threadId: string): ThreadRelation | null {
  const row = core.sql<RelationRow>(`${SELECT_RELATION} WHERE thread_id = ?`).get(threadId);
  return row ? relationOf(row) : null;
}

/**
 * The ids are bound as one JSON text, so a list of whatever length needs one parameter and the
 * same statement. Ids without a relation are absent from the map.
 */
export function owners(core: LedgerCore, threadIds: readonly string[]): Map<string, ThreadOwner> {
  const found = core
    .sql<ThreadOwner>(`
      SELECT thread_id AS threadId, server_id AS serverId, owner_actor_id AS ownerActorId
      FROM quillmoor_thread_relations WHERE thread_id IN (SELECT value FROM json_each(?))`)
    .all(JSON.stringify(threadIds));
  return new Map(found.map((owner) => [owner.threadId, owner]));
}

export function threads(core: LedgerCore): ThreadRelation[] {
  // Read in table order and sorted afterwards: the key index would jump through the whole table.
  return core.sql<RelationRow>(`${SELECT_RELATION} ORDER BY +thread_id`).all().map(relationOf);
}

export function children(core: LedgerCore, parentThreadId: string, after: number, limit: number): ChildThread[] {
  // SQLite would answer every row to a negative limit.
  if (!Number.isSafeInteger(after) || !Number.isSafeInteger(limit) || limit < 0) {
    throw new TypeError("Invalid page of child threads");
  }
  // Rowids start after `after`, so a first page passes 0. A limit of 0 passes the check and
  // answers an empty page.
  return core
    .sql<ChildThread>(`
      SELECT rowid AS cursor, thread_id, server_id, driver_kind, visibility, runtime_status, has_direct_user_input,
        updated_at_ms
      FROM quillmoor_thread_relations WHERE parent_thread_id = ? AND rowid > ? ORDER BY rowid LIMIT ?`)
    .all(parentThreadId, after, limit);
}

export function createThread(core: LedgerCore, thread: ThreadRelation): ThreadRelation {
  // The checks and the insert share a transaction, so that no other writer can register the thread
  // or change its ancestors in between.
  return core.database.transaction(() => {
    const registered = relation(core, thread.threadId);
    if (registered) {
      if (!isSameFamily(registered, thread)) throw new Error("Thread relationship already registered");
      // The stored relation, whose run, mark or visibility may differ from the argument's.
      return registered;
    }
    // `assertNoCycle` would refuse this too, since it starts with the thread itself as visited,
    // but as a cycle.
    if (thread.parentThreadId === thread.threadId || thread.lifecycleOwnerThreadId === thread.threadId) {
      throw new Error("Thread cannot own itself");
    }
    // Each chain follows one kind of link throughout, because parent and lifecycle owner may be
    // different threads.
    assertNoCycle(core, thread, "parentThreadId");
    assertNoCycle(core, thread, "lifecycleOwnerThreadId");
    insert(core, thread);
    return thread;
  });
}

/**
 * Run and mark are left out since they move on after registration: a late repeat would otherwise
 * be refused.
 */
function isSameFamily(registered: ThreadRelation, thread: ThreadRelation): boolean {
  return (
    registered.ownerActorId === thread.ownerActorId &&
    registered.serverId === thread.serverId &&
    registered.parentThreadId === thread.parentThreadId &&
    registered.lifecycleOwnerThreadId === thread.lifecycleOwnerThreadId
  );
}

/** Ancestors need not be registered; one that isn't ends the chain. */
function assertNoCycle(
  core: LedgerCore,
  thread: ThreadRelation,
  link: "parentThreadId" | "lifecycleOwnerThreadId",
): void {
  // A parent may be registered after its child, which is how a circle could close. With "child"
  // stored under "p", registering "p" under "child" visits "child", then meets "p" again and
  // throws. Collecting the ancestors as well ends the walk even if stored rows already form a
  // circle.
  const visited = new Set([thread.threadId]);
  for (let ancestor = thread[link]; ancestor !== null; ancestor = relation(core, ancestor)?.[link] ?? null) {
    if (visited.has(ancestor)) throw new Error("Cyclic thread relationship");
    visited.add(ancestor);
  }
}

function insert(core: LedgerCore, thread: ThreadRelation): void {
  // The values are bound by position and must keep the order of the column list, which isn't that
  // of the interface.
  core
    .sql(`
      INSERT INTO quillmoor_thread_relations (thread_id, server_id, driver_kind, engine_host_generation,
        native_session_id, owner_actor_id, parent_thread_id, lifecycle_owner_thread_id, forked_from_id, visibility,
        runtime_status, root_turn_id, turn_id, delegation_revision, auto_exchange_depth, has_direct_user_input,
        user_input_excerpt, updated_at_ms)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`)
    .run(
      thread.threadId,
      thread.serverId,
      thread.driverKind,
      thread.engineHostGeneration,
      thread.nativeSessionId,
      thread.ownerActorId,
      thread.parentThreadId,
      thread.lifecycleOwnerThreadId,
      thread.forkedFromId,
      thread.visibility,
      thread.runtimeStatus,
      thread.rootTurnId,
      thread.turnId,
      thread.delegationRevision,
      thread.autoExchangeDepth,
      thread.hasDirectUserInput ? 1 : 0,
      thread.userInputExcerpt,
      core.now(),
    );
}

/** A new root turn starts without a person's input. An unchanged report writes nothing. */
export function recordRun(core: LedgerCore, threadId: string, { runtimeStatus, rootTurnId, turnId }: ThreadRun): void {
  // Within SET, a column on the right still has its old value, so `iif` compares the old root turn
  // with the new one. From "R" to "next" the mark becomes 0 and the excerpt NULL; with a new turn
  // under the same root both stay. `IS` lets two nulls count as equal, where `=` would not. A
  // thread without a row is left alone.
  core
    .sql(`
      UPDATE quillmoor_thread_relations
      SET runtime_status = run.status, root_turn_id = run.root, turn_id = run.turn, updated_at_ms = run.now,
        has_direct_user_input = iif(root_turn_id IS run.root, has_direct_user_input, 0),
        user_input_excerpt = iif(root_turn_id IS run.root, user_input_excerpt, NULL)
      FROM (SELECT ? AS status, ? AS root, ? AS turn, ? AS now) AS run
      WHERE thread_id = ?
        AND (runtime_status IS NOT run.status OR root_turn_id IS NOT run.root OR turn_id IS NOT run.turn)`)
    .run(runtimeStatus, rootTurnId, turnId, core.now(), threadId);
}

export function markDirectUserInput(core: LedgerCore, threadId: string, excerpt: string | null): void {
  // The same mark with the same excerpt writes nothing, so `updated_at_ms` keeps the time of the
  // last real change. A null excerpt does replace an earlier text.
  core
    .sql(`
      UPDATE quillmoor_thread_relations
      SET has_direct_user_input = 1, user_input_excerpt = input.excerpt, updated_at_ms = input.now
      FROM (SELECT ? AS excerpt, ? AS now) AS input
      WHERE thread_id = ? AND (has_direct_user_input <> 1 OR user_input_excerpt IS NOT input.excerpt)`)
    .run(excerpt?.slice(0, EXCERPT_LENGTH) ?? null, core.now(), threadId);
}

function relationOf(row: RelationRow): ThreadRelation {
  return { ...row, hasDirectUserInput: row.hasDirectUserInput === 1 };
}
