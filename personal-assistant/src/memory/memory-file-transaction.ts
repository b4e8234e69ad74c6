import { isUtf8 } from "node:buffer";
import { dirname } from "node:path/posix";
import { randomUUID } from "@quillmoor/encoding/digests";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { compareNames } from "../values.ts";
import { PROFILE_DOCUMENT, shardDocuments } from "./document-path.ts";
import { syncFolders } from "./folders.ts";
import { MAX_FILE_BYTES, type MemoryFileStore } from "./memory-file-store.ts";
import { RootLock } from "./root-lock.ts";

export const JOURNAL_PATH = ".transactions/pending.json";
export const MAX_JOURNAL_BYTES = 67_108_864;
const MAX_CHANGES = 10_000;

/** A file's text before and after a write; null where there is no file. */
interface MemoryFileChange {
  readonly after: string | null;
  readonly before: string | null;
  readonly path: string;
}

/** All that a write changes, kept on the disk for as long as it may have to be undone or completed. */
export interface MemoryRecoveryJournal {
  readonly agentId: string;
  readonly changes: readonly MemoryFileChange[];
  readonly id: string;
  readonly owner: string;
  /** The folder of the profile whose database decides. */
  readonly profile: string;
  readonly root: string;
}

/** How the writer's own database decides what becomes of a journal. */
export interface CommitMarks {
  /** Whether the database transaction that recorded the journal's id was committed. */
  committed(journal: MemoryRecoveryJournal): boolean;
  /** Records the id in the open database transaction. */
  markCommit(id: string): void;
  forgetCommit(journal: MemoryRecoveryJournal): void;
  /** Told how far a write has come; what it raises ends the write. */
  fault?(label: "memory-files-before-sql-commit" | "memory-files-after-sql-commit"): void;
}

/**
 * Changes the files of a memory together with a database: `acquire`, `recover`, staging in the store, `prepare`, the
 * commit of the database, `committedCleanup`, and `rollback` at the end in every case.
 */
export class MemoryFileTransaction extends RootLock {
  readonly #store: MemoryFileStore;
  readonly #marks: CommitMarks;
  #journal: MemoryRecoveryJournal | null = null;
  /** How many of the journal's changes may have reached their files. */
  #begun = 0;
  #isCommitted = false;

  constructor(store: MemoryFileStore, marks: CommitMarks) {
    super(store.root);
    this.#store = store;
    this.#marks = marks;
  }

  /** Completes or undoes a write that a crash cut off. */
  recover(): void {
    const journal = this.readJournal();
    if (journal === null) return;
    this.restore(journal, this.#marks.committed(journal));
    this.#removeJournal();
    this.#marks.forgetCommit(journal);
  }

  /** Writes what is staged. Until the database is committed, all of it can be undone. */
  prepare(): void {
    const changes = this.#stagedChanges();
    if (changes.length === 0) return;
    this.#requireWholeScan();
    const { agentId, owner, profile, root } = this.#store;
    const journal = { agentId, changes, id: randomUUID(), owner, profile: profile.path, root };
    this.#journal = journal;
    this.#begun = 0;
    this.#writeJournal(journal);
    this.#marks.markCommit(journal.id);
    this.#replaceFiles(changes);
    this.#marks.fault?.("memory-files-before-sql-commit");
  }

  committedCleanup(): void {
    this.#isCommitted = true;
    if (this.#journal === null) return;
    this.#marks.fault?.("memory-files-after-sql-commit");
    this.#removeJournal();
    this.#marks.forgetCommit(this.#journal);
    this.#journal = null;
  }

  /** Ends a write. One that was cut off is undone, or completed if the database was committed. */
  rollback(committed = this.#isCommitted): void {
    try {
      if (this.#journal !== null) this.#settle(this.#journal, committed);
    } finally {
      this.#journal = null;
      this.#isCommitted = false;
      this.#store.discardStaged();
      this.release();
    }
  }

  #settle(journal: MemoryRecoveryJournal, committed: boolean): void {
    // Somebody may have edited a file that the write never came to, which stopped it: that edit stays.
    const changes = committed ? journal.changes : journal.changes.slice(0, this.#begun);
    this.restore({ ...journal, changes }, committed);
    this.#removeJournal();
  }

  /** Gives each file its text from after the write, or from before it. */
  restore({ changes }: MemoryRecoveryJournal, forward: boolean): void {
    const corrections = changes.flatMap(({ path, before, after }) => {
      const text = this.#store.read(path, false);
      if (text !== before && text !== after) throw editedSince(path);
      const wanted = forward ? after : before;
      return text === wanted ? [] : [{ path, before: text, after: wanted }];
    });
    this.#writeFiles(corrections, ({ path, before }) => {
      if (!this.#isStill(path, before)) throw editedSince(path);
    });
  }

  readJournal(): MemoryRecoveryJournal | null {
    const text = this.#store.read(JOURNAL_PATH, false, MAX_JOURNAL_BYTES);
    if (text === null) return null;
    const journal: unknown = JSON.parse(text);
    const { root, owner, id, agentId, profile, changes } = isRecord(journal) ? journal : {};
    const isOwn = root === this.#store.root && owner === this.#store.owner;
    const isNamed = [id, agentId, profile].every((member) => typeof member === "string");
    if (!isOwn || !isNamed || !Array.isArray(changes) || changes.length > MAX_CHANGES) throw invalidJournal();
    for (const change of changes) this.#requireChange(change);
    return journal as unknown as MemoryRecoveryJournal;
  }

  #requireChange(change: unknown): void {
    const { path, before, after } = isRecord(change) ? change : {};
    if (typeof path !== "string") throw invalidFile();
    this.#store.safe(path);
    const areTexts = [before, after].every((text) => text === null || typeof text === "string");
    if (!areTexts || !this.#isMemoryPath(path)) throw invalidFile();
  }

  /** Whether a file belongs to what assistants remember, and not to those who may remember it. */
  #isMemoryPath(path: string): boolean {
    return this.#store.botLayout
      ? /^memory\/(profile\.md|log\/[^/]+\.md|\.dreaming\/.+)$/.test(path)
      : /^(agents|user-memory|projects)\//.test(path);
  }

  /** Facts whose document was read in the middle of somebody's saving look deleted. */
  #requireWholeScan(): void {
    const { scanned } = this.#store;
    for (const [path, text] of scanned) {
      if (!this.#isStill(path, text) || (!text && this.#store.isBeingSaved(path))) throw changedMeanwhile();
    }
    // A scan looks for a profile in every shard, whether there is one or not.
    for (const profile of scanned.keys()) if (profile.endsWith(PROFILE_DOCUMENT)) this.#requireSeen(dirname(profile));
  }

  /** A shard's documents were all there when it was scanned, but for those that this write makes. */
  #requireSeen(shard: string): void {
    for (const document of shardDocuments(this.#store, shard)) {
      const path = `${shard}/${document.path}`;
      if (!this.#store.scanned.has(path) && this.#store.stagedFrom(path) !== null) throw changedMeanwhile();
    }
  }

  #stagedChanges(): MemoryFileChange[] {
    const changes: MemoryFileChange[] = [];
    for (const [path, after] of this.#store.staged) {
      const bytes = this.#store.readBytes(path);
      const before = bytes?.toString() ?? null;
      const madeFrom = this.#store.stagedFrom(path);
      if (madeFrom !== undefined && madeFrom !== before) throw changedMeanwhile();
      if (before === after) continue;
      // What can't be read would be written back as question marks.
      if (bytes !== null && !isUtf8(bytes)) throw new Error(`Memory file is not UTF-8: ${path}`);
      if (after !== null && Buffer.byteLength(after) > MAX_FILE_BYTES) {
        throw new Error("Invalid or oversized memory file");
      }
      changes.push({ after, before, path });
    }
    return changes.sort((left, right) => compareNames(left.path, right.path));
  }

  /** Refuses what could not be read again after a crash. */
  #writeJournal(journal: MemoryRecoveryJournal): void {
    // Canonical without sorting, since its members are written down in their order. It may be as large as the memory.
    const text = `${JSON.stringify(journal)}\n`;
    const isBounded = journal.changes.length <= MAX_CHANGES && Buffer.byteLength(text) <= MAX_JOURNAL_BYTES;
    if (!isBounded || !journal.changes.every(({ path }) => this.#isMemoryPath(path))) throw invalidJournal();
    this.#store.atomic(JOURNAL_PATH, text);
  }

  #replaceFiles(changes: readonly MemoryFileChange[]): void {
    this.#writeFiles(changes, ({ path, before }) => {
      if (!this.#isStill(path, before)) throw changedMeanwhile();
      this.#begun += 1;
    });
  }

  /** Syncs each folder once, however many of its files are written. `confirm` is the last look at each file. */
  #writeFiles(changes: readonly MemoryFileChange[], confirm: (change: MemoryFileChange) => void): void {
    const unsynced = new Set<string>();
    for (const change of changes) {
      this.#store.atomic(change.path, change.after, { unsynced, confirm: () => confirm(change) });
    }
    syncFolders(unsynced);
  }

  #isStill(path: string, text: string | null): boolean {
    return this.#store.read(path, false) === text;
  }

  /** It must be gone for good before its mark is: a journal that a power cut brought back would undo the write. */
  #removeJournal(): void {
    this.#store.atomic(JOURNAL_PATH, null);
  }
}

function editedSince(path: string): Error {
  return new Error(`Memory recovery conflicts with external edit: ${path}`);
}

function changedMeanwhile(): Error {
  return new Error("Memory file changed before replacement");
}

function invalidJournal(): Error {
  return new Error("Invalid memory recovery journal");
}

function invalidFile(): Error {
  return new Error("Invalid memory recovery file");
}
