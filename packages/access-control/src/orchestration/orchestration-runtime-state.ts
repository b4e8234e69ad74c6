import type { SqlDatabase } from "@quillmoor/sql/contract";
import { hasTable } from "@quillmoor/sql/tables";
import type { ServerDatabaseHandle } from "@quillmoor/storage-node/types";
import type { Answer } from "../collaboration/core/types.ts";
import { ThreadOrchestrationLedger } from "./orchestration-ledger.ts";
import type { OrchestrationMethod, Payload, Result } from "./orchestration-runtime-contract.ts";

/** The storage side of operations. Each runs alone, from its first step to the settling of its answer. */
export type RuntimeOperations<Method extends OrchestrationMethod = OrchestrationMethod> = {
  readonly [Name in Method]: (state: OrchestrationRuntimeState, payload: Payload<Name>) => Answer<Result<Name>>;
};

/** What one storage keeps from request to request. */
export class OrchestrationRuntimeState {
  readonly source: ServerDatabaseHandle;
  /** The services that operations built at first need, released in the reverse order. */
  readonly services = new AsyncDisposableStack();
  #hasAutomations: boolean | undefined;

  constructor(source: ServerDatabaseHandle) {
    this.source = source;
  }

  get database(): SqlDatabase {
    return this.source.database;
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
