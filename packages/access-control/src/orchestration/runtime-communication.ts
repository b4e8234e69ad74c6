/*
 * Runs a communication command through the collaboration service that the state provides or, for a
 * request with an execution scope, through one built for that request.
 */
import { communicationCommand } from "../channels/communication-command.ts";
import type { RuntimeOperations } from "./orchestration-runtime-state.ts";
import { storageCollaboration } from "./storage-collaboration.ts";

/** The operations that work through a collaboration service. */
export const runtimeCommunication: RuntimeOperations<"communication"> = {
  communication: async (state, request) => {
    const scope = request.executionScope;
    if (!scope) return communicationCommand(await state.communication(), state.database, request);
    await using resources = new AsyncDisposableStack();
    // The scoped service shares the state's actors, but its resources go on the request's own
    // stack instead of state.services.
    const service = storageCollaboration(state.source, resources, { actors: state.actors, scope });
    return communicationCommand(service, state.database, request);
  },
};
