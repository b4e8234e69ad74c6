import { isRecord } from "@quillmoor/encoding/value-rules";
import type { PersonalAssistantView } from "../../assistants/assistant-records.ts";
import { CollaborationError, fields, invalidInput, text } from "../../ledger/fields.ts";
import { assertHost, modelAuthority, namedBot, withinAssistant } from "./assistant-authority.ts";
import type { AssistantCall } from "./assistant-call.ts";
import { communicate } from "./storage-bridge.ts";

/** The models that the host offers to assistants. */
export async function models({ core, context, ...call }: AssistantCall): Promise<unknown> {
  const params = fields(call.params, ["botId"]);
  const { result } = await withinAssistant(
    core,
    () => modelAuthority(core, context, params.botId),
    (host) => (host?.models ? host.models() : { models: [], available: false }),
  );
  return result;
}

export async function setModel({ core, context, ...call }: AssistantCall): Promise<unknown> {
  const params = fields(call.params, ["botId", "model", "expectedRevision"]);
  const { botId, expectedRevision } = params;
  const host = core.attached.assistantHost;
  const { epoch } = await modelAuthority(core, context, botId);
  const model = modelSelection(params.model);
  if (!host?.validateModel) throw new CollaborationError(503, "assistant_models_unavailable");
  await host.validateModel(model);
  assertHost(core, host);
  // The storage compares the epoch.
  const change = { ...namedBot(botId), model, expectedRevision, epoch };
  const changed = (await communicate(core, context, "personal-assistant/model-set", change)) as {
    assistant: PersonalAssistantView;
  };
  host.wake?.(changed.assistant.binding.botId);
  return { ...changed, runtime: { phase: "starting" } };
}

function modelSelection(value: unknown): { readonly providerId: string; readonly modelId: string } {
  if (!isRecord(value)) invalidInput();
  const { providerId, modelId } = fields(value, ["providerId", "modelId"]);
  return { providerId: text(providerId, 128), modelId: text(modelId, 160) };
}
