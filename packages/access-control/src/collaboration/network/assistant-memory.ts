import type { AssistantModelAuthority } from "../../assistants/assistant-records.ts";
import { CollaborationError, fields } from "../../ledger/fields.ts";
import { assistantChanged, modelAuthority, withinAssistant } from "./assistant-authority.ts";
import type { AssistantCall } from "./assistant-call.ts";

const MEMORY_FIELDS = [
  "botId",
  "assignmentId",
  "action",
  "query",
  "after",
  "kind",
  "key",
  "path",
  "offset",
  "version",
  "expectedRevision",
  "value",
  "requestId",
];

/** Lets owners look into what their assistant remembers, and change it. */
export async function memory(call: AssistantCall): Promise<unknown> {
  const params = fields(call.params, MEMORY_FIELDS);
  const { botId, assignmentId, ...request } = params;
  const readAuthority = async () => {
    const authority = await namedAuthority(call, botId);
    const { binding } = authority.assistant;
    if (binding.botId !== botId || binding.assignmentId !== assignmentId) throw assistantChanged();
    return authority;
  };
  const { result } = await withinAssistant(call.core, readAuthority, (host, { assistant, epoch }) => {
    if (!host?.memory) throw new CollaborationError(503, "assistant_memory_unavailable");
    return host.memory(assistant.binding.botId, epoch, request, assistant.binding);
  });
  return result;
}

/** An owner who still has an assistant, but no longer this one, hears that it has changed. */
async function namedAuthority(call: AssistantCall, botId: unknown): Promise<AssistantModelAuthority> {
  try {
    return await modelAuthority(call.core, call.context, botId);
  } catch {
    await modelAuthority(call.core, call.context, undefined);
    throw assistantChanged();
  }
}
