import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ExecutionBinding } from "../../ledger/execution-port.ts";
import { text } from "../../ledger/fields.ts";
import type { ConversationDeliveryReceipt, ConversationLookup } from "../../ledger/sends.ts";
import { conversation } from "./access.ts";
import type { CollaborationCore, SentMessage } from "./core.ts";
import { executionBinding } from "./execution-requests.ts";
import { getRequest, missing, request } from "./request-lookups.ts";
import { sendOf } from "./send-keys.ts";

/** How far the caller's send into a conversation got. */
export function conversationDelivery(
  core: CollaborationCore,
  context: ActorContext,
  reference: unknown,
  requestId: string,
): ConversationDeliveryReceipt {
  const ref = conversation(core, context, reference, "conversation.read");
  return deliveryReceipt(core, context, ref, requestId, sentMessage(core, context, requestId));
}

/** No index leads from a request to its send, and clients ask again and again. But a send never changes. */
function sentMessage(core: CollaborationCore, { actorId }: ActorContext, requestId: string): SentMessage | undefined {
  const known = core.sentMessages.get(requestId);
  if (known) return known;
  const sent = core
    .sql<SentMessage>(`
      SELECT idempotency_key AS operationKey, message_id AS messageId
      FROM actor_send_keys WHERE actor_id = ? AND request_id = ?`)
    .get(actorId, requestId);
  if (sent) core.sentMessages.set(requestId, sent);
  return sent;
}

function deliveryReceipt(
  core: CollaborationCore,
  context: ActorContext,
  ref: ConversationRef,
  requestId: string,
  sent: SentMessage | undefined,
): ConversationDeliveryReceipt {
  const view = getRequest(core, context, requestId);
  const isSendIntoConversation =
    view.requester_id === context.actorId &&
    view.target_kind === "conversation" &&
    view.server_id === ref.serverId &&
    view.thread_id === ref.threadId;
  if (!isSendIntoConversation || !sent?.messageId) throw missing();
  return {
    ref,
    operationKey: sent.operationKey,
    messageId: sent.messageId,
    requestId,
    mode: view.mode,
    deliveryState: view.state,
    targetTurnId: view.turn_id,
    observedAt: core.now(),
    taskOutcome: "unknown",
  };
}

/** Where the send runs. What the receipt says of that is only the word of whoever hands it in. */
export function conversationDeliveryBinding(
  core: CollaborationCore,
  context: ActorContext,
  receipt: ConversationDeliveryReceipt,
): ExecutionBinding {
  const { requestId } = conversationDelivery(core, context, receipt.ref, receipt.requestId);
  return executionBinding(core, request(core, requestId)!);
}

/** "Not found" doesn't say that a send under the key can't still be on its way. */
export function lookupConversation(
  core: CollaborationCore,
  context: ActorContext,
  reference: unknown,
  key: string,
): ConversationLookup {
  const ref = conversation(core, context, reference, "conversation.read");
  const operationKey = text(key, 128);
  const sent = sendOf(core, context.actorId, operationKey);
  if (!sent?.requestId) {
    return {
      found: false,
      ref,
      operationKey,
      deliveryState: "unknown",
      observedAt: core.now(),
      taskOutcome: "unknown",
    };
  }
  // The key row is at hand: to find it by its request, all keys of the caller would be read.
  const { messageId, requestId } = sent;
  return { found: true, receipt: deliveryReceipt(core, context, ref, requestId, { operationKey, messageId }) };
}
