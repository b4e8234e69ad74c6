import { createContext, Script } from "node:vm";
import { decodeBase64, encodeBase64 } from "@quillmoor/encoding/digests";
import type { SqlStatement } from "@quillmoor/sql/contract";
import { openServerRepository } from "@quillmoor/storage-node/repository";
import type { ServerDatabaseHandle, ServerRepositoryHandle } from "@quillmoor/storage-node/types";
import { applyUpdate, Doc, decodeUpdate, encodeStateAsUpdate } from "yjs";

/** The name of the shared text within the document. */
export const NOTE_TEXT = "markdown";

const MAX_STATE_BYTES = 512 * 1024;
const MAX_TEXT_LENGTH = 64 * 1024;
/** What the largest state takes in base64, and a little more. */
const MAX_ENCODED_LENGTH = (MAX_STATE_BYTES * 4) / 3 + 8;
/** Of the values that a note may hold beside its text. */
const MAX_NESTING = 100;
/** The heaviest note that people write takes less than a tenth of it. */
const MAX_MERGE_MS = 1000;
/** Of the processor's time. A merge that was ended before it had so much gets one more, longer try. */
const FAIR_SHARE_MS = 0.75 * MAX_MERGE_MS;
const LAST_TRY_MS = 3 * MAX_MERGE_MS;
/** Of the processor's time, to load a new state again. So whatever is stored stays far below what ends a read. */
const MAX_LOAD_MS = MAX_MERGE_MS / 4;

/** What one side of an exchange lacks, in base64. */
export interface ThreadNoteUpdate {
  readonly update: string;
}

/** The Markdown note of each thread, which several clients edit at once. Callers have checked who may. */
export class ThreadNoteStore {
  readonly #repository: ServerRepositoryHandle;
  readonly #now: () => number;
  readonly #find: SqlStatement<{ state: Uint8Array }>;
  readonly #put: SqlStatement;

  constructor(source: ServerDatabaseHandle | string, now: () => number = Date.now) {
    this.#repository = openServerRepository(source, "thread-notes");
    this.#now = now;
    const { database } = this.#repository;
    this.#find = database.prepare("SELECT state FROM thread_notes WHERE server_id = ? AND thread_id = ?");
    this.#put = database.prepare(`
      INSERT INTO thread_notes (server_id, thread_id, state, updated_at) VALUES (?, ?, ?, ?)
      ON CONFLICT (server_id, thread_id) DO UPDATE SET state = excluded.state, updated_at = excluded.updated_at`);
  }

  get outcome(): ServerRepositoryHandle["outcome"] {
    return this.#repository.outcome;
  }

  /** Merges the caller's changes into the note and answers with those that the caller's state vector lacks. */
  exchange(serverId: string, threadId: string, update: string, vector: string): ThreadNoteUpdate {
    const changes = decodeBytes(update);
    const known = decodeBytes(vector);
    for (;;) {
      const stored = this.#find.get(serverId, threadId)?.state;
      const { state, missing } = inTime(() => merge(stored, changes, known));
      // Merging takes its time, so nobody else's writes wait for it. Who wrote to this note meanwhile has gone first.
      if (state === null || this.#replace(serverId, threadId, stored, state)) return { update: encodeBase64(missing) };
    }
  }

  close(): void {
    this.#repository.close();
  }

  #replace(serverId: string, threadId: string, read: Uint8Array | undefined, state: Uint8Array): boolean {
    return this.#repository.database.transaction(() => {
      const stored = this.#find.get(serverId, threadId)?.state;
      const unchanged = stored && read ? Buffer.compare(stored, read) === 0 : stored === read;
      if (unchanged) this.#put.run(serverId, threadId, state, this.#now());
      return unchanged;
    });
  }
}

const sandbox: { work?: () => unknown } = {};
const context = createContext(sandbox);
const script = new Script("work()");

/**
 * A small update can keep the library busy for minutes, at every later load again. It never pauses, so only the engine
 * can end it: `work` may stop anywhere, without its `finally`, and must leave nothing half done outside itself.
 */
function inTime<Result>(work: () => Result, timeout = MAX_MERGE_MS): Result {
  sandbox.work = work;
  const before = process.threadCpuUsage();
  try {
    return script.runInContext(context, { timeout }) as Result;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ERR_SCRIPT_EXECUTION_TIMEOUT") throw error;
    // Others may have had the processor for most of the time.
    if (timeout < LAST_TRY_MS && processorMsSince(before) < FAIR_SHARE_MS) return inTime(work, LAST_TRY_MS);
    throw new Error("Invalid note update", { cause: error });
  } finally {
    delete sandbox.work;
  }
}

function processorMsSince(before: NodeJS.CpuUsage): number {
  const { user, system } = process.threadCpuUsage(before);
  return (user + system) / 1000;
}

interface Merged {
  /** The note's whole new state, or null when the changes were no news to it. */
  readonly state: Uint8Array | null;
  /** What a peer with the known state vector lacks. */
  readonly missing: Uint8Array;
}

function merge(stored: Uint8Array | undefined, changes: Uint8Array, known: Uint8Array): Merged {
  if (changes.length > 0) requireSoundEntries(changes);
  return withDocument(stored, (document) => {
    const state = changes.length > 0 ? applyChanges(document, changes) : null;
    return { state, missing: state ? readBack(state, known) : encodeStateAsUpdate(document, known) };
  });
}

function withDocument<Result>(state: Uint8Array | undefined, use: (document: Doc) => Result): Result {
  const document = new Doc();
  // Nobody observes this document. For observers the library lists each changed part under all those around it,
  // which takes all memory where parts are nested by the thousand.
  document.on("beforeObserverCalls", ({ changed }) => changed.clear());
  try {
    if (state) applyUpdate(document, state);
    return use(document);
  } finally {
    document.destroy();
  }
}

function applyChanges(document: Doc, changes: Uint8Array): Uint8Array | null {
  // Not the stored bytes: another version of the library may have written the same state differently.
  const before = encodeStateAsUpdate(document);
  applyUpdate(document, changes);
  const state = encodeStateAsUpdate(document);
  if (state.length > MAX_STATE_BYTES || document.getText(NOTE_TEXT).length > MAX_TEXT_LENGTH) {
    throw new Error("Note is too large");
  }
  return Buffer.compare(before, state) === 0 ? null : state;
}

/**
 * Reads the state as everybody will from now on. What merged at once may take seconds to load, and what waits for other
 * changes may fail to. Right after its start the engine is several times slower: then another try shows what the state
 * really takes, until `inTime` ends them.
 */
function readBack(state: Uint8Array, known: Uint8Array): Uint8Array {
  for (;;) {
    const before = process.threadCpuUsage();
    const missing = withDocument(state, (document) => {
      // Not everybody knows as much as this caller, whose answer may leave out just what can't be encoded.
      if (document.store.pendingStructs) encodeStateAsUpdate(document);
      return encodeStateAsUpdate(document, known);
    });
    if (processorMsSince(before) < MAX_LOAD_MS) return missing;
  }
}

/**
 * Refuses what no editor writes and the library would take all the same: entries without content, which can't be
 * merged later, and values nested so deeply that they may not load again. Reading the entries one by one also shows
 * whether they are all there, before the library makes room for as many as the update claims to hold.
 */
function requireSoundEntries(update: Uint8Array): void {
  for (const entry of decodeUpdate(update).structs) {
    const sound = entry.length > 0 && !("content" in entry && isNestedDeeper(entry.content, MAX_NESTING));
    if (!sound) throw new Error("Invalid note update");
  }
}

function isNestedDeeper(value: unknown, levels: number): boolean {
  if (typeof value !== "object" || value === null || ArrayBuffer.isView(value)) return false;
  return levels === 0 || Object.values(value).some((inner) => isNestedDeeper(inner, levels - 1));
}

function decodeBytes(text: unknown): Uint8Array {
  const valid =
    typeof text === "string" &&
    text.length <= MAX_ENCODED_LENGTH &&
    text.length % 4 === 0 &&
    /^[A-Za-z0-9+/]*={0,2}$/.test(text);
  if (!valid) throw new Error("Invalid note update");
  return decodeBase64(text);
}
