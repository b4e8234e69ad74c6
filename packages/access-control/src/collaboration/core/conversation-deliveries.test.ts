/*
 * Checks the receipts for sends into a conversation, asked for by request id or by idempotency
 * key, and the refusals. `openConversation` puts the message, the request and the key row into the
 * ledger through `dedupe`, and the service then reads them back. Rows and service meet in the one
 * database of the office.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { insertActorMessage, insertExecutionRequest } from "../../ledger/ledger-writes.ts";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";
import { dedupe } from "./send-keys.ts";

test("the sender of a message into a conversation finds out how far it got", () => {
  const { service, clock, ann, ref, sent, sendIntoConversation } = openConversation();
  const { messageId, requestId } = sendIntoConversation("k1");
  const receipt = {
    ref,
    operationKey: "k1",
    messageId,
    requestId,
    mode: "queue",
    deliveryState: "accepted",
    targetTurnId: null,
    observedAt: clock.time,
    taskOutcome: "unknown",
  } as const;
  assert.deepEqual(service.conversationDelivery(ann, ref, requestId), receipt);
  assert.deepEqual(service.lookupConversation(ann, ref, "k1"), { found: true, receipt });
  assert.deepEqual(service.conversationDeliveryBinding(ann, receipt), {
    actorId: "t1",
    hostId: "engine-host",
    threadId: "t1",
    epoch: 0,
    mode: "queue",
    serverId: ref.serverId,
  });
  // Receipt, lookup and binding only read: the send's own request is still the only row.
  assert.equal(sent(), 1);
});

test("a key that was never used is not found, and one of another send is no receipt", async () => {
  const office = openConversation();
  const { service, ann, ref, sendIntoConversation } = office;
  const unused = service.lookupConversation(ann, ref, "unused");
  // The second element narrows the union: it is the delivery state when nothing was found, and
  // would be `true` otherwise.
  assert.deepEqual([unused.found, unused.found || unused.deliveryState], [false, "unknown"]);

  const helper = await office.boundBot("Helper");
  office.grant(ann, helper.actorId, "message.send", "execution.queue");
  const execution = { mode: "queue" };
  service.send(ann, { targetActorId: helper.actorId, content: "Hello", idempotencyKey: "direct", execution });
  // The key has a row with a request, so the lookup gets past its "not found" answer. The receipt
  // is then refused because the request targets an actor, not a conversation.
  assert.throws(() => service.lookupConversation(ann, ref, "direct"), { status: 404, code: "missing" });

  const elsewhere = office.ownThread(ann, "t2");
  const { requestId } = sendIntoConversation("k1");
  // The request is real and Ann's own, but its thread is t1 and the reference names t2.
  assert.throws(() => service.conversationDelivery(ann, elsewhere, requestId), { status: 404, code: "missing" });
  const ben = office.human("Ben");
  // Ben fails at the right to read the conversation, before his ownership of the request is looked
  // at, hence 403 and not 404.
  assert.throws(() => service.conversationDelivery(ben, ref, requestId), {
    status: 403,
    code: "conversation_action_denied",
  });
});

function openConversation() {
  const office = openTestCollaboration();
  const { database, clock } = office;
  const core = office.openCore();
  const ann: ActorContext = office.human("Ann");
  const ref = office.ownThread(ann, "t1");
  const target = { targetId: ref.threadId, targetKind: "conversation", serverId: ref.serverId } as const;
  // Handed to `dedupe` as the work behind a key. The host stays null because the binding of a
  // conversation takes its host from the server id instead.
  const create = () => {
    const message = { ...target, channelId: "c", authorId: ann.actorId, content: "Hello", createdAt: clock.time };
    const messageId = insertActorMessage(database, message);
    const request = {
      ...target,
      requesterId: ann.actorId,
      requesterGeneration: ann.generation,
      targetGeneration: 0,
      bindingEpoch: 0,
      threadId: ref.threadId,
      mode: "queue",
      expectedTurnId: null,
      createdAt: clock.time,
      hostId: null,
      expiresAt: ann.expiresAt,
    } as const;
    return { messageId, requestId: insertExecutionRequest(database, request, [messageId]) };
  };
  return Object.assign(office, {
    ann,
    ref,
    grant: office.grant.bind(office),
    sendIntoConversation(key: string): { messageId: string; requestId: string } {
      const { messageId, requestId } = dedupe(core, ann, key, [key], create);
      // `create` returns both ids, so neither is null here.
      return { messageId: messageId!, requestId: requestId! };
    },
    sent: () => database.prepare("SELECT 1 FROM actor_execution_requests").all().length,
  });
}
