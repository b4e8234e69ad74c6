import { isRecord } from "@quillmoor/encoding/value-rules";
import type { PersonalAssistantStatus, PersonalAssistantView } from "../../assistants/assistant-records.ts";
import {
  PERSONAL_ASSISTANT_PREFIX,
  type PersonalAssistantOperation,
} from "../../assistants/personal-assistant-methods.ts";
import { CollaborationError, fields, invalidInput, record } from "../../ledger/fields.ts";
import type { PersonalAssistantHost } from "../core/attached-parts.ts";
import { assertHost } from "./assistant-authority.ts";
import type { AssistantCall } from "./assistant-call.ts";
import { communicate } from "./storage-bridge.ts";

// How people keep their assistants: the storage decides, and the host that runs them hears of it

const LIST_BOTS = `${PERSONAL_ASSISTANT_PREFIX}bots/list`;

/** Where the caller's assistants could run. */
export async function environments({ core, context, params }: AssistantCall): Promise<unknown> {
  fields(params, []);
  const host = core.attached.assistantHost;
  // Whoever may list assistants of their own may see this too, before the host is asked and after.
  await communicate(core, context, LIST_BOTS, {});
  const found = host?.environments ? await host.environments(context) : { local: true, templates: [] };
  assertHost(core, host);
  await communicate(core, context, LIST_BOTS, {});
  return found;
}

export async function listBots({ core, context, method, params }: AssistantCall): Promise<unknown> {
  const host = core.attached.assistantHost;
  const { bots } = (await communicate(core, context, method, params)) as { bots: readonly PersonalAssistantStatus[] };
  return { bots: bots.map((status) => withRuntime(host, status)) };
}

/** Creates, updates or pauses an assistant. */
export async function changeBot(call: AssistantCall): Promise<unknown> {
  const { core, context, method, params } = call;
  const host = core.attached.assistantHost;
  if (!method.endsWith("/pause")) await admitEnvironment(call, host);
  const status = (await communicate(core, context, method, params)) as PersonalAssistantStatus;
  endThreadAuthority(call, status.assistant);
  host?.wake?.(status.assistant?.binding.botId);
  return withRuntime(host, status);
}

/** Claims, revokes, retries or just reads the default assistant, or the one that is named. */
export async function followClaim(call: AssistantCall): Promise<unknown> {
  const { core, context, method, params } = call;
  const operation = method.slice(PERSONAL_ASSISTANT_PREFIX.length) as PersonalAssistantOperation;
  // A retry changes nothing but that the host tries again.
  const stored = operation === "retry" ? `${PERSONAL_ASSISTANT_PREFIX}get` : method;
  const status = (await communicate(core, context, stored, params)) as PersonalAssistantStatus;
  if (operation === "revoke") endThreadAuthority(call, status.assistant);
  const host = core.attached.assistantHost;
  if (operation !== "get") host?.wake?.(status.assistant?.binding.botId);
  return withRuntime(host, status);
}

/** Only the host knows which environments it has; without one that checks them there is the local one. */
async function admitEnvironment(
  { core, context, method, params }: AssistantCall,
  host: PersonalAssistantHost | undefined,
): Promise<void> {
  await communicate(core, context, LIST_BOTS, {});
  const { presetId, environment } = record(params);
  const isPreset = method.endsWith("/create") && presetId === "personal-assistant" && environment === undefined;
  const requested = isPreset ? { kind: "local" } : environment;
  if (!isRecord(requested)) invalidInput();
  if (host?.validateEnvironment) {
    await host.validateEnvironment(requested, context);
  } else if (JSON.stringify(requested) !== '{"kind":"local"}') {
    throw new CollaborationError(503, "assistant_environment_unavailable");
  }
  assertHost(core, host);
}

/** A change of its life has ended what the assistant was granted in its owner's threads. */
function endThreadAuthority({ core, context }: AssistantCall, assistant: PersonalAssistantView | null): void {
  if (assistant) core.attached.assistantThreads?.invalidate(undefined, context.actorId, assistant.binding.botId);
}

function withRuntime(host: PersonalAssistantHost | undefined, status: PersonalAssistantStatus): unknown {
  const { assistant } = status;
  const runs = assistant?.state === "claimed" && !assistant.paused;
  const runtime = runs ? (host?.state?.(assistant.binding.botId) ?? { phase: "unavailable" }) : { phase: "stopped" };
  return { ...status, runtime };
}
