import { chmodSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { isFileError } from "@quillmoor/private-files/private-files";
import { SqlAccess } from "@quillmoor/sql/statements";
import { withReadOnlyDatabase } from "@quillmoor/sqlite-node/connection";
import { primaryResultCode } from "@quillmoor/sqlite-node/errors";
import { type ManagedDatabase, type ManagedDatabaseOutcome, openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { stamp } from "./file-stamp.ts";
import { TRANSCRIPT_CACHE_MIGRATIONS } from "./migrations.ts";

const INDEX_NAME = "transcript-index.sqlite";
const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;

interface OpenIndex {
  readonly connection: DatabaseSync;
  readonly access: SqlAccess;
  /** Of the file when it was opened. */
  readonly identity: string | null;
}

/** The database that says where each turn lies. When it is deleted or damaged it begins anew, empty. */
export class TranscriptIndex {
  /** Holds the files of the threads. */
  readonly transcripts: string;
  readonly #directory: string;
  readonly #path: string;
  #open: OpenIndex | null = null;
  #closed = false;
  #outcome: ManagedDatabaseOutcome | null = null;

  constructor(directory: string) {
    this.transcripts = join(directory, "transcripts");
    this.#directory = directory;
    this.#path = join(directory, INDEX_NAME);
  }

  /** Of the last opening; null before the first. */
  get outcome(): ManagedDatabaseOutcome | null {
    return this.#outcome;
  }

  /** An operation that meets damage fails, and the next one finds an empty index. */
  use<Result>(operation: (access: SqlAccess) => Result): Result {
    const access = this.#access();
    try {
      return operation(access);
    } catch (error) {
      if (isDamage(error)) this.#discardIndex();
      throw error;
    } finally {
      // Its rollback failed. Closing ends the transaction; otherwise later writes would be lost with it.
      if (this.#open?.connection.isTransaction) this.#disconnect();
    }
  }

  close(): void {
    this.#closed = true;
    this.#disconnect();
  }

  #access(): SqlAccess {
    if (this.#closed) throw new Error("Transcript cache closed");
    const identity = this.#identity();
    if (identity !== null && identity === this.#open?.identity) return this.#open.access;
    mkdirSync(this.transcripts, { recursive: true, mode: 0o700 });
    chmodSync(this.transcripts, 0o700);
    // What lies beside a lost index would keep the new one from being made.
    if (identity === null) this.#discardIndex();
    else this.#disconnect();
    const { database, outcome } = this.#openDatabase();
    this.#outcome = outcome;
    this.#open = { connection: database, access: new SqlAccess(nodeSqlDatabase(database)), identity: this.#identity() };
    return this.#open.access;
  }

  /** Null when there is no file. */
  #identity(): string | null {
    try {
      return stamp(this.#path).identity;
    } catch (error) {
      if (isFileError(error, "ENOENT")) return null;
      throw error;
    }
  }

  #openDatabase(): ManagedDatabase {
    const open = () =>
      openManagedDatabase({
        path: this.#path,
        schemaId: "transcript-read-cache",
        migrations: TRANSCRIPT_CACHE_MIGRATIONS,
        legacyPolicy: "reject-unknown",
      });
    try {
      return open();
    } catch (error) {
      if (!isDamage(error) && !this.#isMalformed()) throw error;
      this.#discardIndex();
      return open();
    }
  }

  /** Damage may lie where the opening reads it as another store's history. */
  #isMalformed(): boolean {
    try {
      return withReadOnlyDatabase(
        this.#path,
        (connection) => connection.prepare("PRAGMA quick_check(1)").get()?.quick_check !== "ok",
      );
    } catch (error) {
      return isDamage(error);
    }
  }

  /** With its journal and its backups. */
  #discardIndex(): void {
    this.#disconnect();
    for (const name of readdirSync(this.#directory)) {
      if (name.startsWith(INDEX_NAME)) rmSync(join(this.#directory, name), { force: true });
    }
  }

  #disconnect(): void {
    const open = this.#open;
    this.#open = null;
    open?.connection.close();
  }
}

function isDamage(error: unknown): boolean {
  // A failed opening carries SQLite's own error as its cause.
  const code = primaryResultCode(error) ?? primaryResultCode((error as Error | null)?.cause);
  return code === SQLITE_CORRUPT || code === SQLITE_NOTADB;
}
