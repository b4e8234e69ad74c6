/*
 * Looks up the authority behind an input or an execution and records changes to execution
 * requests, all directly on the state's database.
 */
import { authorityOfExecution, authorityOfInput, authorityRunsTurn } from "../../ledger/authority-queries.ts";
import { updateExecutionRequest } from "../../ledger/execution-state.ts";
import type { RuntimeOperations } from "./orchestration-runtime-state.ts";

/** In whose name the engine works, and how the requests fare that it works on. */
export const runtimeExecutions: RuntimeOperations<"admission" | "executionAuthority" | "updateExecution"> = {
  admission: ({ database }, { threadId, inputId }) => authorityOfInput(database, threadId, inputId),

  executionAuthority: (state, { threadId, execution }) => {
    const { database } = state;
    const { turnId } = execution;
    const row = authorityOfExecution(database, threadId, execution);
    if (!row) return null;
    const execution_relation = state.ledger().relation(threadId);
    if (!turnId) return { ...row, execution_relation };
    // An authority for the execution isn't enough once a turn is named: for turn "t1" the answer
    // is null unless that authority runs "t1". Without a turn, the row goes back with just the
    // relation added.
    if (!authorityRunsTurn(database, row, threadId, turnId)) return null;
    return { ...row, turn_id: turnId, execution_relation };
  },

  updateExecution: ({ database }, change) => updateExecutionRequest(database, change),
};
