/*
 * Hands whole commands on to the modules that carry them out, choosing only the collaboration
 * service they run with. Commands without an execution scope share the service that the state
 * keeps.
 */
import { channelSyncCommand } from "../../channels/connections/native-channel-sync.ts";
import { storageCollaboration } from "../../collaboration/storage-collaboration.ts";
import { communicationCommand } from "../../commands/communication-command.ts";
import { externalConversation } from "./external-conversation.ts";
import type { RuntimeOperations } from "./orchestration-runtime-state.ts";

/** The operations that hand a whole command on. */
export const runtimeCommands: RuntimeOperations<"communication" | "channelSync" | "externalConversation"> = {
  communication: async (state, request) => {
    const scope = request.executionScope;
    if (!scope) return communicationCommand(await state.communication(), state.database, request);
    await using resources = new AsyncDisposableStack();
    // The shared service is built without a scope, so a scoped request needs one of its own. It
    // still borrows the state's actor store, which outlives the request.
    const service = storageCollaboration(state.source, resources, { actors: state.actors, scope });
    return communicationCommand(service, state.database, request);
  },

  channelSync: async (state, request) => channelSyncCommand(await state.communication(), state.database, request),

  externalConversation: ({ source }, input) => externalConversation(source, input),
};
