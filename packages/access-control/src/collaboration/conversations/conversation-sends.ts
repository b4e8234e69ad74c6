import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationCore } from "../core/core.ts";
import type { AssistantThreadSend, SendResult } from "../core/types.ts";

export function sendConversation(
  core: CollaborationCore,
  context: ActorContext,
  body: unknown,
  source: ConversationRef | null,
  delegationId: string | null,
  countBudget: boolean,
  automationRunKey: string | undefined,
): SendResult {
  throw new Error("not built");
}

export function sendAssistantThread(
  core: CollaborationCore,
  context: ActorContext,
  send: AssistantThreadSend,
): SendResult {
  throw new Error("not built");
}
