import type { ActorContext } from "@quillmoor/identity-core/types";
import {
  PERSONAL_ASSISTANT_METHODS,
  PERSONAL_ASSISTANT_PREFIX,
  type PersonalAssistantOperation,
} from "../../assistants/personal-assistant-methods.ts";
import { CollaborationError, plainError } from "../../ledger/fields.ts";
import type { CollaborationCore } from "../core/core.ts";
import { communicationStorage, runtimeStorage } from "../core/storage-clients.ts";
import { namedBot } from "./assistant-authority.ts";
import type { AssistantCall } from "./assistant-call.ts";
import { changeBot, environments, followClaim, listBots } from "./assistant-lives.ts";
import { memory } from "./assistant-memory.ts";
import { models, setModel } from "./assistant-models.ts";
import { ownerConversations, ownerHistory } from "./owner-conversations.ts";
import { communicate } from "./storage-bridge.ts";

type Route = (call: AssistantCall) => Promise<unknown>;

/** What the storage answers alone needs no entry here. */
const routes = new Map<string, Route>(
  Object.entries({
    "bots/list": listBots,
    "bots/create": changeBot,
    "bots/update": changeBot,
    "bots/pause": changeBot,
    environments,
    memory,
    "threads/profiles": commandThreads,
    "threads/sources": commandThreads,
    "threads/profile/set": commandThreads,
    "threads/profile/revoke": commandThreads,
    "threads/command": commandThreads,
    models,
    "model/set": setModel,
    get: followClaim,
    claim: followClaim,
    revoke: followClaim,
    retry: followClaim,
    "conversations/list": ownerConversations,
    "conversations/history": ownerHistory,
  } satisfies Partial<Record<PersonalAssistantOperation, Route>>).map(([name, route]) => [
    PERSONAL_ASSISTANT_PREFIX + name,
    route,
  ]),
);

/** The entry for people and their assistants. */
export async function personalAssistant(
  core: CollaborationCore,
  context: ActorContext,
  method: string,
  params: unknown,
): Promise<unknown> {
  if (!PERSONAL_ASSISTANT_METHODS.includes(method)) throw new CollaborationError(404, "method_not_found");
  const route = routes.get(method);
  return route ? route({ core, context, method, params }) : communicate(core, context, method, params);
}

async function commandThreads({ core, context, method, params }: AssistantCall): Promise<unknown> {
  const { assistantThreads } = core.attached;
  if (!assistantThreads) throw new CollaborationError(503, "assistant_threads_unavailable");
  return assistantThreads.command(context, method, params);
}

// For the trusted host that runs the assistants

/** Page by page, the assistants that should run. */
export async function personalAssistantAssignments(core: CollaborationCore, after: string): Promise<unknown> {
  if (core.closed) throw new Error("Personal assistant Host closed");
  // A file of this store's own has no registry of assistants.
  if (!core.managedStorage) return { items: [], next: null };
  const storage = communicationStorage(core);
  if (!storage) throw plainError("communication_storage_unavailable");
  return storage.personalAssistantAssignments(after);
}

/** Answers a bearer token, which stays between the host and the assistant. */
export async function provisionPersonalAssistant(
  core: CollaborationCore,
  context: ActorContext,
  botId: string | undefined,
): Promise<unknown> {
  return communicate(core, context, "personal-assistant/provision", namedBot(botId));
}

export async function recordAssistantThreadAllocation(core: CollaborationCore, allocation: unknown): Promise<unknown> {
  const storage = await runtimeStorage(core);
  return storage.recordAssistantThreadAllocation(allocation);
}

/** The inputs that assistants have under way, each with the authority that it still has. */
export async function assistantAdmissions(core: CollaborationCore): Promise<unknown> {
  const storage = await runtimeStorage(core);
  return storage.assistantAdmissions();
}
