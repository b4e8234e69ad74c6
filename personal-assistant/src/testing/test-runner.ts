/*
 * Drives a memory write from beginning to end, with a small SQLite database as the second party to
 * the commit. The ids of commits and the told table are written on one connection, so a SQL
 * transaction keeps or drops both together, and an id that is there tells that its commit
 * happened. Callers can hook into the steps of the commit to break it off at a chosen point, and
 * compare told() with the files afterwards.
 */
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { MemoryFileStore } from "../memory/memory-file-store.ts";
import { type CommitMarks, MemoryFileTransaction } from "../memory/memory-file-transaction.ts";
import type { MemoryFactChange, MemoryFactRow } from "../memory/memory-rows.ts";
import type { AssistantProfile } from "../profile/profile.ts";

/**
 * Writes memory as the assistant's runner does, which is a program outside: files and database change together. What
 * the database believes to be remembered stands in its table "told".
 */
export class TestRunner {
  readonly database: DatabaseSync;
  readonly #profile: AssistantProfile;
  readonly #marks: CommitMarks;

  constructor(profile: AssistantProfile, interruptions: Partial<CommitMarks> = {}) {
    this.#profile = profile;
    this.database = new DatabaseSync(join(profile.path, "assistant.sqlite"), { timeout: 5000 });
    this.database.exec(`
      PRAGMA journal_mode=WAL;
      CREATE TABLE IF NOT EXISTS memory_commit (id TEXT PRIMARY KEY);
      CREATE TABLE IF NOT EXISTS told (key TEXT PRIMARY KEY, value TEXT NOT NULL)`);
    const mark = this.database.prepare("INSERT INTO memory_commit VALUES (?)");
    const find = this.database.prepare("SELECT id FROM memory_commit WHERE id = ?");
    const forget = this.database.prepare("DELETE FROM memory_commit WHERE id = ?");
    // A hook for markCommit runs with the id already inserted, one for forgetCommit while it is
    // still there, so a process killed in the latter leaves the id behind.
    this.#marks = {
      committed: ({ id }) => find.get(id) !== undefined,
      markCommit(id) {
        mark.run(id);
        interruptions.markCommit?.(id);
      },
      forgetCommit(journal) {
        interruptions.forgetCommit?.(journal);
        forget.run(journal.id);
      },
      fault: (label) => interruptions.fault?.(label),
    };
  }

  /** Gives the memory the facts that `change` makes of those that are there. */
  write(change: (rows: readonly MemoryFactRow[]) => readonly MemoryFactChange[], beforePrepare = () => {}): void {
    const store = new MemoryFileStore(this.#profile);
    const transaction = new MemoryFileTransaction(store, this.#marks);
    try {
      transaction.acquire();
      transaction.recover();
      const { rows, tombstones, refreshes } = store.scan();
      const after = change(rows);
      store.stageRecords(rows, after, tombstones, refreshes);
      beforePrepare();
      this.database.exec("BEGIN IMMEDIATE");
      // The table is emptied and filled anew, so change has to return every fact that is to stay,
      // not just those it altered.
      this.#tell(after);
      transaction.prepare();
      this.database.exec("COMMIT");
      transaction.committedCleanup();
    } finally {
      // SQL goes first: while its transaction is open, this same connection would still find an id
      // that was never committed. The finally block runs after a success too, when no SQL
      // transaction is open any more.
      if (this.database.isTransaction) this.database.exec("ROLLBACK");
      transaction.rollback();
    }
  }

  #tell(rows: readonly MemoryFactChange[]): void {
    this.database.exec("DELETE FROM told");
    const insert = this.database.prepare("INSERT INTO told VALUES (?, ?)");
    for (const { key, value, deleted } of rows) if (!deleted) insert.run(key, value);
  }

  /** What the database believes. */
  told(): Record<string, string> {
    const rows = this.database.prepare("SELECT key, value FROM told ORDER BY key").all();
    return Object.fromEntries(rows.map(({ key, value }) => [key, value])) as Record<string, string>;
  }

  close(): void {
    this.database.close();
  }
}

/** A fact that the runner has learned just now. */
export function newFact(key: string, value: string, more: Partial<MemoryFactChange> = {}): MemoryFactChange {
  // Members in more win over these defaults. Date.UTC counts months from 0, so the 2 stands for
  // March.
  return {
    key: `@agent/${key}`,
    value,
    revision: 1,
    input_id: "input-1",
    deleted: 0,
    scope: "agent",
    projectId: null,
    kind: "profile",
    updatedAt: Date.UTC(2026, 2, 5, 7, 4),
    origin: "explicit",
    evidenceIds: [],
    ...more,
  };
}
