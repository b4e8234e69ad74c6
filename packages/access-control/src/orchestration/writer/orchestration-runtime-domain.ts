import type { ServerDatabaseHandle } from "@quillmoor/storage-node/types";
import type { Answer } from "../../ledger/execution-port.ts";
import { orchestrationRuntimeRequest } from "../client/orchestration-runtime-contract.ts";
import { OrchestrationRuntimeState, type RuntimeOperations } from "./orchestration-runtime-state.ts";
import { runtimeAssistants } from "./runtime-assistants.ts";
import { runtimeAutomations } from "./runtime-automations.ts";
import { runtimeCommands } from "./runtime-commands.ts";
import { runtimeExecutions } from "./runtime-executions.ts";
import { runtimeThreads } from "./runtime-threads.ts";

const operations: RuntimeOperations = {
  ...runtimeThreads,
  ...runtimeExecutions,
  ...runtimeCommands,
  ...runtimeAssistants,
  ...runtimeAutomations,
};

interface OrchestrationRuntimeDomain {
  /** Runs one operation of the contract. Its host sends the next one only when this has settled. */
  execute(request: { readonly method: unknown; readonly payload: unknown }): Promise<unknown>;
  /** Releases the services that operations keep; the database is the host's to close. */
  close(): Promise<void>;
}

/** The storage side of the orchestration storage, over a server database that its host lends it. */
export function orchestrationRuntimeDomain(source: ServerDatabaseHandle): OrchestrationRuntimeDomain {
  const state = new OrchestrationRuntimeState(source);
  return {
    async execute(request) {
      const { method, payload } = orchestrationRuntimeRequest(request.method, request.payload);
      const operation = operations[method] as OperationOfAnyPayload;
      return operation(state, payload);
    },
    close: () => state.services.disposeAsync(),
  };
}

type OperationOfAnyPayload = (state: OrchestrationRuntimeState, payload: unknown) => Answer<unknown>;
