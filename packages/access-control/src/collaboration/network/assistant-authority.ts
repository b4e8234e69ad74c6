import type { ActorContext } from "@quillmoor/identity-core/types";
import type { AssistantModelAuthority } from "../../assistants/assistant-records.ts";
import type { Answer } from "../../ledger/execution-port.ts";
import { CollaborationError } from "../../ledger/fields.ts";
import type { PersonalAssistantHost } from "../core/attached-parts.ts";
import type { CollaborationCore } from "../core/core.ts";
import { communicate } from "./storage-bridge.ts";

/**
 * Asks the host something about an assistant, between two readings of the authority for it. The answer counts only if
 * the assistant's epoch and the host are still the same, so that it never mixes two lives of an assistant.
 */
export async function withinAssistant<Authority extends { readonly epoch: string }, Result>(
  core: CollaborationCore,
  readAuthority: () => Promise<Authority>,
  ask: (host: PersonalAssistantHost | undefined, authority: Authority) => Answer<Result>,
): Promise<{ readonly authority: Authority; readonly result: Result }> {
  const { assistantHost } = core.attached;
  const authority = await readAuthority();
  const result = await ask(assistantHost, authority);
  const { epoch } = await readAuthority();
  assertHost(core, assistantHost);
  if (epoch !== authority.epoch) throw assistantChanged();
  return { authority, result };
}

export function assertHost(core: CollaborationCore, host: PersonalAssistantHost | undefined): void {
  if (core.attached.assistantHost !== host) throw assistantChanged();
}

export function assistantChanged(): CollaborationError {
  return new CollaborationError(409, "assistant_changed");
}

export function modelAuthority(
  core: CollaborationCore,
  context: ActorContext,
  botId: unknown,
): Promise<AssistantModelAuthority> {
  const authority = communicate(core, context, "personal-assistant/model-authority", namedBot(botId));
  return authority as Promise<AssistantModelAuthority>;
}

/** Without an id the storage takes the default assistant. */
export function namedBot(botId: unknown): { readonly botId?: unknown } {
  return botId === undefined ? {} : { botId };
}
