import { DatabaseSync } from "node:sqlite";
import { pathToFileURL } from "node:url";
import type { SqlChange, SqlDatabase, SqlStatement, SqlValue } from "@quillmoor/sql/contract";
import { TEMPORARY_IN_MEMORY } from "@quillmoor/sqlite-node/connection";
import { isBusy } from "@quillmoor/sqlite-node/errors";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import type { ServerRepositoryHandle } from "./types.ts";

/** How long a write goes on trying while another connection holds the file. */
const PATIENCE_MS = 5000;
const PAUSE_MS = 1;

/** After writing for this long without a gap, a thread leaves one before each further write. */
const RUSH_MS = 100;
const GAP_MS = 0.5;

/** A connection of its own to the server database, with the path under which others may attach too. */
export interface AttachedServerDatabase extends ServerRepositoryHandle {
  readonly location: string;
}

/**
 * Opens one more connection to a server database that its owner has created and migrated. Such a connection never
 * waits inside SQLite, where its thread could do nothing else: a busy file fails the statement at once.
 *
 * The thread that approves the fenced writes of the server-core worker hands in `answerFence`, which answers a waiting
 * request, if there is one, and returns. A write that finds the file busy then calls it and tries again for up to 5 s,
 * because the worker may be holding the lock for just as long as it has no answer.
 */
export function attachServerDatabase(path: string, answerFence?: () => void): AttachedServerDatabase {
  const location = pathToFileURL(path);
  // A missing file stays missing.
  location.searchParams.set("mode", "rw");
  const connection = new DatabaseSync(location, { timeout: PATIENCE_MS, enableForeignKeyConstraints: true });
  try {
    const journal = connection.prepare("PRAGMA journal_mode").get();
    if (journal?.journal_mode !== "wal") throw new Error("Orchestration worker requires managed WAL storage");
    const history = connection.prepare("SELECT coalesce(max(version), 0) AS version FROM schema_migrations").get();
    connection.exec(`${TEMPORARY_IN_MEMORY}; PRAGMA busy_timeout=0`);
    const database = nodeSqlDatabase(connection);
    return {
      database: answerFence ? new PersistentDatabase(database, answerFence) : database,
      outcome: { status: "up-to-date", appliedVersion: Number(history?.version), movedAsidePaths: [] },
      location: path,
      close: () => connection.close(),
    };
  } catch (error) {
    connection.close();
    throw error;
  }
}

/** Repeats what a busy file refused. Inside a transaction nothing is busy any more: it has taken the lock. */
class PersistentDatabase implements SqlDatabase {
  readonly #database: SqlDatabase;
  readonly #answerFence: () => void;
  #rushSince = 0;
  #lastWrite = 0;

  constructor(database: SqlDatabase, answerFence: () => void) {
    this.#database = database;
    this.#answerFence = answerFence;
  }

  prepare<Row>(sql: string): SqlStatement<Row> {
    const statement = this.persist(() => this.#database.prepare<Row>(sql));
    return new PersistentStatement(statement, this);
  }

  exec(sql: string): void {
    this.persist(() => this.#database.exec(sql));
  }

  transaction<Result>(action: () => Result): Result {
    let begun = false;
    const begin = () =>
      this.#database.transaction(() => {
        begun = true;
        return action();
      });
    return this.write(begin, () => !begun);
  }

  get inTransaction(): boolean {
    return this.#database.inTransaction;
  }

  write<Result>(step: () => Result, mayRepeat?: () => boolean): Result {
    if (this.inTransaction) return step();
    this.#leaveGap();
    try {
      return this.persist(step, mayRepeat);
    } finally {
      this.#lastWrite = performance.now();
    }
  }

  /** SQLite's lock isn't fair: whoever takes it again at once can keep the others from their turn for seconds. */
  #leaveGap(): void {
    const now = performance.now();
    if (now - this.#lastWrite > GAP_MS) this.#rushSince = now;
    else if (now - this.#rushSince > RUSH_MS) Atomics.wait(pause, 0, 0, GAP_MS);
  }

  persist<Result>(step: () => Result, mayRepeat = () => true): Result {
    if (this.inTransaction) return step();
    const deadline = performance.now() + PATIENCE_MS;
    while (true) {
      try {
        return step();
      } catch (error) {
        if (!isBusy(error) || !mayRepeat() || performance.now() >= deadline) throw error;
      }
      this.#answerFence();
      Atomics.wait(pause, 0, 0, PAUSE_MS);
    }
  }
}

/** Never woken: waiting on it is how a thread sleeps. */
const pause = new Int32Array(new SharedArrayBuffer(4));

class PersistentStatement<Row> implements SqlStatement<Row> {
  readonly #statement: SqlStatement<Row>;
  readonly #database: PersistentDatabase;

  constructor(statement: SqlStatement<Row>, database: PersistentDatabase) {
    this.#statement = statement;
    this.#database = database;
  }

  get(...parameters: SqlValue[]): Row | undefined {
    return this.#database.persist(() => this.#statement.get(...parameters));
  }

  all(...parameters: SqlValue[]): Row[] {
    return this.#database.persist(() => this.#statement.all(...parameters));
  }

  iterate(...parameters: SqlValue[]): IterableIterator<Row> {
    return this.#statement.iterate(...parameters);
  }

  run(...parameters: SqlValue[]): SqlChange {
    return this.#database.write(() => this.#statement.run(...parameters));
  }
}
