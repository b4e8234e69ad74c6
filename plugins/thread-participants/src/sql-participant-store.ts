import { isRecord } from "@quillmoor/encoding/value-rules";
import { changed, type SqlDatabase, type SqlStatement } from "@quillmoor/sql/contract";
import { readTransaction } from "@quillmoor/sql/read-transaction";
import { writeTransaction } from "@quillmoor/sql/write-transaction";

/** Who takes part in a thread, by login name. */
export interface ParticipantProjection {
  readonly threadId: string;
  /** Rises with each change of the projection; 0 for a thread that never had one. */
  readonly revision: number;
  /** Null also when the thread was created anonymously. */
  readonly creator: string | null;
  /** In the order in which they were last seen, the latest at the end. */
  readonly participants: readonly string[];
}

interface ParticipantChange {
  /** As of after the commit, so that it may show a later change too. */
  readonly projection: ParticipantProjection;
  readonly changed: boolean;
}

interface ParticipantOptions {
  /** Makes the error of a write that could not be rolled back. */
  readonly unrecoverable?: (cause: unknown) => Error;
}

export const ROLLBACK_FAILED = "Thread participant storage could not roll back";

/** The names of a thread at one of its revisions. */
type KnownNames = Pick<ParticipantProjection, "revision" | "participants">;

/** The participants of threads, in tables of a database that belongs to someone else. */
export class SqlParticipantStore {
  readonly #database: SqlDatabase;
  readonly #unrecoverable: (cause: unknown) => Error;
  readonly #names: SqlStatement<{ loginName: string }>;
  readonly #revision: SqlStatement<{ revision: number }>;
  readonly #raiseRevision: SqlStatement<never>;
  readonly #creator: SqlStatement<{ loginName: string | null }>;
  readonly #addCreator: SqlStatement<never>;
  readonly #deleteCreator: SqlStatement<never>;
  readonly #addPresence: SqlStatement<never>;
  readonly #deletePresence: SqlStatement<never>;
  readonly #deleteSync: SqlStatement<never>;
  readonly #sender: SqlStatement<{ json: string }>;
  readonly #inheritedSender: SqlStatement;

  constructor(database: SqlDatabase, options: ParticipantOptions = {}) {
    this.#database = database;
    this.#unrecoverable = options.unrecoverable ?? ((cause) => new Error(ROLLBACK_FAILED, { cause }));
    this.#names = database.prepare(`
      SELECT login_name AS loginName FROM vez_message_presence
      WHERE thread_id = ? GROUP BY login_name ORDER BY max(rowid)`);
    this.#revision = database.prepare("SELECT revision FROM vez_participant_state WHERE thread_id = ?");
    this.#raiseRevision = database.prepare(`
      INSERT INTO vez_participant_state (thread_id, revision) VALUES (?, 1)
      ON CONFLICT (thread_id) DO UPDATE SET revision = revision + 1`);
    this.#creator = database.prepare("SELECT login_name AS loginName FROM vez_thread_creators WHERE thread_id = ?");
    this.#addCreator = database.prepare(
      "INSERT OR IGNORE INTO vez_thread_creators (thread_id, login_name) VALUES (?, ?)",
    );
    this.#deleteCreator = database.prepare("DELETE FROM vez_thread_creators WHERE thread_id = ?");
    // By position: the owner alone knows what the column of the message id is called.
    this.#addPresence = database.prepare("INSERT OR IGNORE INTO vez_message_presence VALUES (?, ?, ?)");
    this.#deletePresence = database.prepare("DELETE FROM vez_message_presence WHERE thread_id = ?");
    this.#deleteSync = database.prepare("DELETE FROM vez_presence_sync WHERE thread_id = ?");
    this.#sender = database.prepare(
      "SELECT sender_json AS json FROM message_senders WHERE thread_id = ? AND client_message_id = ?",
    );
    this.#inheritedSender = database.prepare(
      "SELECT 1 FROM message_sender_origins WHERE thread_id = ? AND client_message_id = ?",
    );
  }

  load(threadIds: readonly string[]): ParticipantProjection[] {
    return threadIds.map((threadId) => this.#projection(threadId));
  }

  /** Adds the verified senders of messages, or begins anew with them. `recorded` lists the messages that had one. */
  apply(
    threadId: string,
    messageIds: readonly string[],
    replace: boolean,
  ): ParticipantChange & { readonly recorded: readonly string[] } {
    const { known, ...result } = this.#write(() => {
      const before = this.#participants(threadId);
      if (replace) this.#deletePresence.run(threadId);
      // A new row is the thread's latest, so its name moves to the end; reading the names again would cost far more.
      const names = new Set(replace ? [] : before);
      const recorded: string[] = [];
      for (const messageId of new Set(messageIds)) {
        const name = this.#verifiedSender(threadId, messageId);
        if (name === null) continue;
        recorded.push(messageId);
        if (!changed(this.#addPresence.run(threadId, messageId, name))) continue;
        names.delete(name);
        names.add(name);
      }
      const participants = [...names];
      const differs = participants.length !== before.length || participants.some((name, at) => name !== before[at]);
      if (differs) this.#raiseRevision.run(threadId);
      return { known: { revision: this.#revisionOf(threadId), participants }, changed: differs, recorded };
    });
    return { projection: this.#projection(threadId, known), ...result };
  }

  /** The first record of a creation holds, also that of an anonymous one (null). */
  recordCreator(threadId: string, loginName: string | null): ParticipantChange {
    if (loginName !== null && !isParticipantName(loginName)) throw new Error("Invalid creation identity");
    const isFirst = this.#write(() => {
      const added = changed(this.#addCreator.run(threadId, loginName));
      if (added) this.#raiseRevision.run(threadId);
      return added;
    });
    return { projection: this.#projection(threadId), changed: isFirst };
  }

  /** Clears a deleted thread. Its revision stays: the id may be used again. */
  forget(threadId: string): ParticipantChange {
    const hadAny = this.#write(() => {
      this.#deleteSync.run(threadId);
      const deleted = this.#deleteCreator.run(threadId).changes + this.#deletePresence.run(threadId).changes;
      if (deleted > 0) this.#raiseRevision.run(threadId);
      return deleted > 0;
    });
    return { projection: this.#projection(threadId), changed: hadAny };
  }

  /** Of one moment, whatever others write meanwhile. Names that are known at its revision aren't read again. */
  #projection(threadId: string, known?: KnownNames): ParticipantProjection {
    return readTransaction(this.#database, () => {
      const revision = this.#revisionOf(threadId);
      return {
        threadId,
        revision,
        creator: this.#creator.get(threadId)?.loginName ?? null,
        participants: known?.revision === revision ? known.participants : this.#participants(threadId),
      };
    });
  }

  #participants(threadId: string): string[] {
    return this.#names.all(threadId).map(({ loginName }) => loginName);
  }

  #revisionOf(threadId: string): number {
    return this.#revision.get(threadId)?.revision ?? 0;
  }

  /** The login name of the person who sent a message; null for other senders and for those that are inherited. */
  #verifiedSender(threadId: string, messageId: string): string | null {
    if (this.#inheritedSender.get(threadId, messageId)) return null;
    const record = this.#sender.get(threadId, messageId);
    return record ? employeeName(record.json) : null;
  }

  #write<Result>(action: () => Result): Result {
    return writeTransaction(this.#database, action, this.#unrecoverable);
  }
}

export function isParticipantName(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z0-9._-]{1,128}$/.test(value);
}

function employeeName(json: string): string | null {
  let sender: unknown;
  try {
    sender = JSON.parse(json);
  } catch {
    // Not a record of this system's: the message counts for nobody.
    return null;
  }
  return isRecord(sender) && sender.kind === "employee" && isParticipantName(sender.loginName)
    ? sender.loginName
    : null;
}
