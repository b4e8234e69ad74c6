/*
 * Opens the participant store on a Host database file and offers it to a worker. A read-only look
 * first confirms the journal mode and the tables; only then does a writable connection open, on
 * which the base class prepares its statements. The connection belongs to the store from then on
 * and ends with its `close`.
 */
import { DatabaseSync } from "node:sqlite";
import { TEMPORARY_IN_MEMORY, withReadOnlyDatabase } from "@quillmoor/sqlite-node/connection";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { WorkerOwnerFatal } from "@quillmoor/worker-owner/protocol";
import type { WorkerOwnerDefinition } from "@quillmoor/worker-owner/server";
import { ROLLBACK_FAILED, SqlParticipantStore } from "./sql-participant-store.ts";

/**
 * The order decides how missing tables are listed in the error.
 */
export const PARTICIPANT_TABLES = [
  "vez_message_presence",
  "vez_participant_state",
  "vez_thread_creators",
  "vez_presence_sync",
  "message_senders",
  "message_sender_origins",
];

/** The participants of threads in the Host database, which its owner has made and migrates. */
export class ParticipantStore extends SqlParticipantStore {
  readonly #connection: DatabaseSync;

  constructor(path: string) {
    // Must come first: opening a missing path for writing would create an empty database there.
    assertHostDatabase(path);
    // The owner doesn't enforce foreign keys either.
    const connection = new DatabaseSync(path, { timeout: 5000, enableForeignKeyConstraints: false });
    try {
      connection.exec(TEMPORARY_IN_MEMORY);
      // Preparing the statements can throw, and nobody else holds the connection yet, so this
      // stands inside the `try` that closes it.
      super(nodeSqlDatabase(connection), {
        unrecoverable: (cause) => new WorkerOwnerFatal(ROLLBACK_FAILED, { cause }),
      });
    } catch (error) {
      connection.close();
      throw error;
    }
    // Private fields exist only once `super` has returned, hence the local variable until here.
    this.#connection = connection;
  }

  close(): void {
    this.#connection.close();
  }
}

function assertHostDatabase(path: string): void {
  withReadOnlyDatabase(path, (connection) => {
    if (connection.prepare("PRAGMA journal_mode").get()?.journal_mode !== "wal") {
      throw new Error("Thread participants require the Host database in WAL mode");
    }
    const tables = connection.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").all();
    const names = new Set(tables.map(({ name }) => name));
    const missing = PARTICIPANT_TABLES.filter((name) => !names.has(name));
    if (missing.length > 0) throw new Error(`Host database lacks participant tables: ${missing.join(", ")}`);
  });
}

/**
 * Derived from the object below, so a method added there reaches the worker's clients by type.
 */
export type ParticipantMethods = ReturnType<typeof openParticipantStore>["methods"];

export function openParticipantStore(data: { readonly path: string }) {
  const store = new ParticipantStore(data.path);
  // Bound because the methods use private fields and would throw if called without their store.
  return {
    methods: {
      load: store.load.bind(store),
      apply: store.apply.bind(store),
      recordCreator: store.recordCreator.bind(store),
      forget: store.forget.bind(store),
    },
    close: () => store.close(),
  } satisfies WorkerOwnerDefinition;
}
