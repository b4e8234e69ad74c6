import { utf8ByteLength } from "@quillmoor/encoding/digests";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { requireSynchronous } from "@quillmoor/sql/synchronous";

export interface PermissionReadOptions {
  /** Off: every read goes to the database. */
  readonly enabled?: boolean;
  /** The database whose projections are reloaded together; without one the projection stands alone. */
  readonly owner?: SqlDatabase | undefined;
  readonly entries?: number;
  readonly bytes?: number;
  /**
   * For tables that grow for as long as the server lives: at its budget, and when a reload fails, the projection is
   * switched off for good, and the database is read instead.
   */
  readonly dispensable?: boolean;
}

/** All rows of one store's permission tables, by the key under which the store reads them. */
export type PermissionRows = Iterable<readonly [key: string, row: unknown]>;

interface StagedRows {
  readonly rows: Map<string, unknown>;
  readonly bytes: number;
}

const MAX_ENTRIES = 100_000;
/** Each write reads all of them anew while everybody waits: some 5 ms. For more, reading one by one costs less. */
const MAX_DISPENSABLE_ENTRIES = 2000;
const MAX_BYTES = 32 * 1024 * 1024;

// The state of this thread. Other threads have their own and learn of a commit from their stores' `ownerCommitted`.
const groups = new WeakMap<SqlDatabase, Set<PermissionReadCache>>();
const dirty = new Set<PermissionReadCache>();
let openWrites = 0;

export function permissionKey(...parts: string[]): string {
  return JSON.stringify(parts);
}

/**
 * Runs a change of permission tables. Until the outermost write of the thread ends, no projection of the group
 * is served; then all of them are reloaded, also after a failure, and published together.
 */
export function withPermissionWrite<Result>(write: () => Result, cache: PermissionReadCache): Result {
  for (const projection of cache.ownerProjections()) {
    dirty.add(projection);
    projection.invalidate();
  }
  openWrites += 1;
  try {
    return requireSynchronous(write(), () => new Error("Permission writes must be synchronous"));
  } finally {
    openWrites -= 1;
    if (openWrites === 0) republish();
  }
}

function republish(): void {
  const pending = [...dirty];
  dirty.clear();
  try {
    // Nothing is published until everything has been read: no reader may see one store ahead of another.
    const staged = pending.map((projection) => [projection, projection.stage()] as const);
    for (const [projection, rows] of staged) projection.publish(rows);
  } catch (error) {
    for (const projection of pending) projection.invalidate();
    throw error;
  }
}

/**
 * The permission rows of one store in memory. Between writes every read is a lookup, and a missing key means
 * that there is no such row. At its budget it fails closed, or is switched off: no row is ever dropped to make room.
 */
export class PermissionReadCache {
  readonly #load: () => PermissionRows;
  #enabled: boolean;
  readonly #maxEntries: number;
  readonly #maxBytes: number;
  readonly #dispensable: boolean;
  readonly #group: Set<PermissionReadCache>;
  /** The last published name revision of each session actor; it outlives reloads. */
  readonly #nameRevisions = new Map<string, number>();
  #rows = new Map<string, unknown>();
  #bytes = 0;
  #valid = false;
  #closed = false;

  constructor(load: () => PermissionRows, options: PermissionReadOptions = {}) {
    if (openWrites > 0) throw new Error("Cannot initialize a permission projection inside a mutation");
    this.#load = load;
    this.#enabled = options.enabled ?? true;
    this.#dispensable = options.dispensable ?? false;
    this.#maxEntries = options.entries ?? (this.#dispensable ? MAX_DISPENSABLE_ENTRIES : MAX_ENTRIES);
    this.#maxBytes = options.bytes ?? MAX_BYTES;
    if (this.#enabled) this.publish(this.#readRows());
    this.#group = (options.owner && groups.get(options.owner)) ?? new Set();
    // One that is too large from the start is still how the others of its group hear of a commit.
    if (options.enabled === false) return;
    if (options.owner) groups.set(options.owner, this.#group);
    this.#group.add(this);
  }

  /** `readDuringWrite` is the store's own query for the same key; inside a write it sees what isn't committed yet. */
  get<Row>(key: string, readDuringWrite: () => Row | undefined): Row | undefined {
    if (this.#closed) throw new Error("Permission repository is closed");
    if (openWrites > 0 || !this.#enabled) return readDuringWrite();
    if (!this.#valid) throw new Error("Permission projection is unavailable");
    return this.#rows.get(key) as Row | undefined;
  }

  /** Publishes a new row that another thread committed. A row that is there already stays as it is. */
  seedMissing(key: string, row: unknown): void {
    if (!this.#valid || this.#rows.has(key)) return;
    const bytes = this.#bytes + entrySize(key, row);
    if (this.#rows.size >= this.#maxEntries || bytes > this.#maxBytes) {
      this.invalidate();
      this.#switchOff(budgetExceeded());
      return;
    }
    this.#rows.set(key, row);
    this.#bytes = bytes;
  }

  /** Publishes a revocation. It leaves a row even for an unknown credential, so that a late creation can't revive it. */
  retireCredential(id: string): void {
    const key = permissionKey("credential", id);
    const row = this.#rows.get(key) as object | undefined;
    if (row) this.#rows.set(key, { ...row, enabled: 0 });
    else this.seedMissing(key, { id, enabled: 0 });
  }

  /** Publishes a session actor's name unless a newer one has been seen. */
  updateActorName(id: string, displayName: string, revision: number): void {
    const key = permissionKey("actor", id);
    const row = this.#rows.get(key) as { kind: string; display_name: string } | undefined;
    if (row?.kind !== "session" || revision <= (this.#nameRevisions.get(id) ?? -1)) return;
    const bytes = this.#bytes + jsonSize(displayName) - jsonSize(row.display_name);
    if (bytes > this.#maxBytes) {
      this.#switchOff(budgetExceeded());
      return;
    }
    this.#rows.set(key, { ...row, display_name: displayName });
    this.#bytes = bytes;
    this.#nameRevisions.set(id, revision);
  }

  close(): void {
    this.#closed = true;
    this.invalidate();
    this.#nameRevisions.clear();
    dirty.delete(this);
    this.#group.delete(this);
  }

  /** What a write through this projection has to reload. For `withPermissionWrite`, like the three below. */
  ownerProjections(): Iterable<PermissionReadCache> {
    return this.#group;
  }

  /** Answers null where the database is read instead. */
  stage(): StagedRows | null {
    if (this.#closed) throw new Error("Permission repository is closed");
    if (!this.#enabled) return null;
    try {
      return this.#readRows();
    } catch (error) {
      return this.#switchOff(error);
    }
  }

  publish(staged: StagedRows | null): void {
    if (!staged) return;
    this.#rows = staged.rows;
    this.#bytes = staged.bytes;
    this.#valid = true;
  }

  invalidate(): void {
    this.#valid = false;
    // Let go before the reload, so that the old rows and the new ones needn't fit into memory together.
    this.#rows = new Map();
    this.#bytes = 0;
  }

  #readRows(): StagedRows | null {
    const rows = new Map<string, unknown>();
    let bytes = 0;
    for (const [key, row] of this.#load()) {
      bytes += entrySize(key, row);
      if (rows.size >= this.#maxEntries || bytes > this.#maxBytes) return this.#switchOff(budgetExceeded());
      rows.set(key, row);
    }
    return { rows, bytes };
  }

  /** Every later read goes to the database. Where that isn't allowed, the reason is an error. */
  #switchOff(reason: unknown): null {
    if (!this.#dispensable) throw reason;
    this.#enabled = false;
    this.invalidate();
    return null;
  }
}

function entrySize(key: string, row: unknown): number {
  return utf8ByteLength(key) + jsonSize(row);
}

function jsonSize(value: unknown): number {
  return utf8ByteLength(JSON.stringify(value));
}

function budgetExceeded(): Error {
  return new Error("Permission projection exceeds its memory budget");
}
