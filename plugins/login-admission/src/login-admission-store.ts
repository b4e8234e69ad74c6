/*
 * Gives the SQL login admission store a database file and offers it to a worker. The constructor
 * opens the file and hands the database to the base class, which brings the methods;
 * openLoginAdmissionStore binds these into a table for the worker server.
 */
import type { DatabaseSync } from "node:sqlite";
import { type ManagedDatabaseOutcome, openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import type { WorkerOwnerDefinition } from "@quillmoor/worker-owner/server";
import { LOGIN_ADMISSION_MIGRATIONS } from "./migrations.ts";
import { SqlLoginAdmissionStore } from "./sql-login-admission-store.ts";

/** The login-admission store in a file of its own. */
export class LoginAdmissionStore extends SqlLoginAdmissionStore {
  readonly outcome: ManagedDatabaseOutcome;
  readonly #connection: DatabaseSync;

  constructor(path: string) {
    // Must run before super, which needs the database. The outcome waits in a local variable, as
    // this cannot be used until super has returned.
    const { database, outcome } = openManagedDatabase({
      path,
      schemaId: "login-admission",
      migrations: LOGIN_ADMISSION_MIGRATIONS,
    });
    super(nodeSqlDatabase(database));
    this.outcome = outcome;
    this.#connection = database;
  }

  close(): void {
    this.#connection.close();
  }
}

/**
 * Derived from the table below, so a method added there reaches the client's type by itself.
 */
export type LoginAdmissionMethods = ReturnType<typeof openLoginAdmissionStore>["methods"];

export function openLoginAdmissionStore(data: { readonly path: string }) {
  const store = new LoginAdmissionStore(data.path);
  // Bound to the store, since the table would otherwise be their this.
  return {
    ready: store.outcome,
    methods: {
      load: store.load.bind(store),
      history: store.history.bind(store),
      publish: store.publish.bind(store),
      recordIdentity: store.recordIdentity.bind(store),
      importPolicy: store.importPolicy.bind(store),
    },
    concurrentReads: ["history"],
    close: () => store.close(),
  } satisfies WorkerOwnerDefinition;
}
