import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationCore } from "./core.ts";
import type {
  ActorMessageRow,
  ConversationDeliveryReceipt,
  ConversationLookup,
  ExecutionBinding,
  ExecutionRequestRow,
  ExecutionRequestView,
} from "./types.ts";

export function request(core: CollaborationCore, id: string): ExecutionRequestRow | null {
  return core.sql<ExecutionRequestRow>("SELECT * FROM actor_execution_requests WHERE id = ?").get(id) ?? null;
}

export function message(core: CollaborationCore, id: string): ActorMessageRow | null {
  return core.sql<ActorMessageRow>("SELECT * FROM actor_messages WHERE id = ?").get(id) ?? null;
}

export function getRequest(core: CollaborationCore, context: ActorContext, requestId: string): ExecutionRequestView {
  throw new Error("not built");
}

export function conversationDelivery(
  core: CollaborationCore,
  context: ActorContext,
  reference: unknown,
  requestId: string,
): ConversationDeliveryReceipt {
  throw new Error("not built");
}

export function conversationDeliveryBinding(
  core: CollaborationCore,
  context: ActorContext,
  receipt: ConversationDeliveryReceipt,
): ExecutionBinding {
  throw new Error("not built");
}

export function lookupConversation(
  core: CollaborationCore,
  context: ActorContext,
  reference: unknown,
  operationKey: string,
): ConversationLookup {
  throw new Error("not built");
}
