import type { SqlDatabase } from "@quillmoor/sql/contract";
import { hasTable } from "@quillmoor/sql/tables";
import type { ServerDatabaseHandle } from "@quillmoor/storage-node/types";
import type { Collaboration } from "../../collaboration/collaboration.ts";
import { storageCollaboration } from "../../collaboration/storage-collaboration.ts";
import { ActorStore } from "../../identity/actors/actor-store.ts";
import type { Answer } from "../../ledger/execution-port.ts";
import type { OrchestrationMethod, Payload, Result } from "../client/orchestration-runtime-contract.ts";
import { ThreadOrchestrationLedger } from "../threads/orchestration-ledger.ts";

/** The storage side of operations. Each runs alone, from its first step to the settling of its answer. */
export type RuntimeOperations<Method extends OrchestrationMethod = OrchestrationMethod> = {
  readonly [Name in Method]: (state: OrchestrationRuntimeState, payload: Payload<Name>) => Answer<Result<Name>>;
};

/** What one storage keeps from request to request. */
export class OrchestrationRuntimeState {
  readonly source: ServerDatabaseHandle;
  /** The services that operations built at first need, released in the reverse order. */
  readonly services = new AsyncDisposableStack();
  #actors: ActorStore | undefined;
  #communication: Collaboration | undefined;
  #hasAutomations: boolean | undefined;

  constructor(source: ServerDatabaseHandle) {
    this.source = source;
  }

  get database(): SqlDatabase {
    return this.source.database;
  }

  /** The actor store of every service that is built here. */
  get actors(): ActorStore {
    if (!this.#actors) {
      const actors = new ActorStore(this.source, Date.now, { permissionProjection: false });
      this.services.defer(() => actors.close());
      this.#actors = actors;
    }
    return this.#actors;
  }

  /** The service behind all commands that need no engine host. */
  async communication(): Promise<Collaboration> {
    if (!this.#communication) {
      // A failure may leave half a service: it must close, and the next request builds a whole one.
      await using built = new AsyncDisposableStack();
      const service = storageCollaboration(this.source, built, { actors: this.actors });
      this.services.use(built.move());
      this.#communication = service;
    }
    return this.#communication;
  }

  get hasAutomations(): boolean {
    this.#hasAutomations ??= hasTable(this.database, "automation_delegations");
    return this.#hasAutomations;
  }

  /** The thread ledger at the time of a request, which is the wall clock's when the request names none. */
  ledger(now?: number): ThreadOrchestrationLedger {
    return new ThreadOrchestrationLedger(this.database, now === undefined ? Date.now : () => now);
  }
}
