/*
 * Runs sends against a test collaboration and then looks at what was stored: message, request,
 * origin of the input, and digest of the key. `openSends` gives most tests a person with a
 * conversation and a bot without any rights on it; the tests add grants where they need them. The
 * last test sets up an assistant with a profile instead and follows its sends until the person
 * takes the thread over.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { inputIdOf } from "../../ledger/input-origins.ts";
import type { SendResult } from "../../ledger/sends.ts";
import { openTestAssistants } from "../../testing/test-assistants.ts";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";

test("a send is stored as a message with a request that a turn works on it", () => {
  const fixture = openSends();
  const { service, database, ann, ref, resource, send } = fixture;
  // Steering names the turn it is meant for, and the request has to keep that id.
  const { messageId, requestId, replayed } = send({ execution: { mode: "steer", expectedTurnId: "turn-1" } });
  assert.equal(replayed, false);
  const message = database.prepare("SELECT * FROM actor_messages WHERE id = ?").get(messageId)!;
  assert.deepEqual(
    [message.channel_id, message.author_id, message.target_id, message.target_kind, message.server_id, message.content],
    [resource, ann.actorId, resource, "conversation", ref.serverId, "Hello"],
  );
  const request = service.getRequest(ann, requestId!);
  assert.deepEqual(
    [request.state, request.thread_id, request.mode, request.expected_turn_id, request.expires_at, request.messageIds],
    ["accepted", ref.threadId, "steer", "turn-1", ann.expiresAt, [messageId]],
  );
  // The same send in another shape: the reference as text and the execution's members in the other
  // order. It still counts as a repeat, because the digest is made from the parsed values and not
  // from the body as it came.
  assert.deepEqual(send({ reference: resource, execution: { expectedTurnId: "turn-1", mode: "steer" } }), {
    messageId,
    requestId,
    replayed: true,
  });
  // The key is the same but the content isn't, and the execution falls back to queueing, so the
  // digest differs and the key is refused.
  assert.throws(() => send({ content: "Other" }), { status: 409, code: "idempotency_key_reused" });
});

test("an input tells whose words it is, and who let others write", () => {
  const { service, database, ann, helper, ref, resource, grant, send } = openSends();
  // The bot needs both: one right to write, the other to have a turn queued.
  grant(helper, resource, "message.send", "execution.queue");
  const source = { serverId: ref.serverId, threadId: "source" };
  const authorityId = authorize("source");

  function authorize(threadId: string): string {
    service.authorizeExecution(ann, threadId, "typed");
    return service.inputDelegation(threadId, "typed")!;
  }
  const origin = ({ requestId }: SendResult) => {
    const stored = service.inputOrigin(ref.threadId, inputIdOf(requestId!))!;
    const { kind, authorActorId, delegatorActorId, senderConversation, operationId, usageSourceKind } = stored;
    return [kind, authorActorId, delegatorActorId, senderConversation, operationId, usageSourceKind];
  };
  const body = { reference: ref, content: "Hello" };
  assert.deepEqual(origin(send()), ["user", ann.actorId, null, null, null, "human"]);
  // A bot's words have no author, and without an authority nobody is named as having let it write.
  const byBot = service.sendConversation(helper, { ...body, idempotencyKey: "bot" });
  assert.deepEqual(origin(byBot), ["agent", null, null, null, null, "system"]);
  // Ann's context, but another conversation writes: she moves from author to delegator.
  const byTurn = service.sendConversation(ann, { ...body, idempotencyKey: "turn" }, source, authorityId);
  assert.deepEqual(origin(byTurn), ["agent", null, ann.actorId, source, null, "system"]);
  // A run without a source conversation keeps Ann as author and names her as delegator too, since
  // there is an authority. Only the kind and the usage turn to "system".
  const byRun = service.sendConversation(ann, { ...body, idempotencyKey: "run" }, null, authorityId, true, "run-1");
  assert.deepEqual(origin(byRun), ["system", ann.actorId, ann.actorId, null, "run-1", "system"]);
  // The message itself also keeps the writing conversation, as text, and the authority.
  const stored = database.prepare("SELECT source_ref, delegation_id FROM actor_messages WHERE id = ?");
  assert.deepEqual(Object.values(stored.get(byTurn.messageId)!), [encodeConversationRef(source), authorityId]);
});

test("a repeat is told from another send by a digest that stays the same for ever", () => {
  const { service, database, ann, ref, send } = openSends();
  send({ idempotencyKey: "plain" });
  // The members stand in the reverse order on purpose, as do those of `execution`; the payload
  // below has them in the fixed order.
  const source = { threadId: "source", serverId: ref.serverId };
  const body = { reference: ref, content: "Hello", execution: { expectedTurnId: "t", mode: "steer" } };
  // The `false` keeps the send from drawing on a budget, so "authority" needn't be the id of a
  // stored one.
  service.sendConversation(ann, { ...body, idempotencyKey: "run" }, source, "authority", false, "run-1");

  const target = '{"serverId":"server-1","threadId":"target"}';
  // Written out in full rather than built, so that a change of member, order or default shows up
  // here. The plain send has six members; only the one of a run has a seventh. Stored digests
  // would no longer match if either form moved.
  for (const [key, payload] of [
    ["plain", `["conversation",${target},"Hello",{"mode":"queue"},null,null]`],
    [
      "run",
      `["conversation",${target},"Hello",{"mode":"steer","expectedTurnId":"t"},{"serverId":"server-1","threadId":"source"},"authority","run-1"]`,
    ],
  ] as const) {
    const stored = database.prepare("SELECT fingerprint FROM actor_send_keys WHERE idempotency_key = ?").get(key);
    assert.equal(stored!.fingerprint, sha256Hex(payload), key);
  }
});

test("what may not be sent is refused", () => {
  const { service, ann, helper, ref, resource, grant, send } = openSends();
  // Each change spoils one member of a body that is otherwise good, so the code names the member
  // at fault.
  for (const [body, code] of [
    [{ extra: 1 }, "unexpected_field"],
    [{ reference: "nonsense" }, "invalid_reference"],
    [{ content: "x".repeat(16_385) }, "invalid_field"],
    [{ execution: { mode: "now" } }, "invalid_execution_mode"],
    [{ idempotencyKey: "" }, "invalid_field"],
  ] as const) {
    assert.throws(() => send(body), { status: 400, code });
  }
  const body = { reference: resource, content: "Hello", idempotencyKey: "k" };
  // The body gives the conversation as text and the source gives it as an object; they are still
  // recognized as the same.
  const toItself = () => service.sendConversation(ann, body, ref);
  assert.throws(toItself, { status: 409, code: "self_delivery_denied" });
  // To write is one right, to set the conversation to work another.
  grant(helper, resource, "message.send");
  const denied = { status: 403, code: "conversation_action_denied" };
  // No execution is given, so the send asks to queue, and that is the right the bot lacks.
  assert.throws(() => service.sendConversation(helper, body), denied);
});

test("an assistant writes into its owner's thread under their grant, until the owner writes there", () => {
  const assistants = openTestAssistants();
  const { fixture, registry } = assistants;
  const { service, database } = fixture;
  const ann = fixture.human("Ann");
  const assistant = assistants.run(ann, "claim").assistant!;
  const bot = assistants.provision(ann, assistant);
  const { epoch } = registry.modelAuthority(ann);
  const source = fixture.ownThread(ann, "source");
  const reference = fixture.ownThread(ann, "target");
  // Replaces the row, so the same profile can be given another source further down.
  const saveProfile = database.prepare(`
    INSERT OR REPLACE INTO assistant_thread_profiles (bot_id, id, epoch, revision, source, settings, enabled)
    VALUES (?, 'notes', ?, 1, ?, '{}', 1)`);
  saveProfile.run(assistant.binding.botId, epoch, encodeConversationRef(source));
  const send = (id: string) =>
    service.sendAssistantThread(bot, { id, profile: "notes", revision: 1, epoch, reference, content: "Go on" });

  const first = send("operation-1");
  const inputId = inputIdOf(first.requestId!);
  const origin = service.inputOrigin("target", inputId)!;
  // The bot is the author here, unlike in a plain send by a bot, and Ann is the one who let it.
  assert.deepEqual([origin.kind, origin.authorActorId, origin.delegatorActorId], ["agent", bot.actorId, ann.actorId]);
  assert.deepEqual(origin.assistantGrant, { actor: bot, profile: "notes", revision: 1, epoch });
  assert.equal(service.modelExecutionAuthority("target", inputId).authorizer, ann.actorId);
  // Although the send runs in Ann's name, it must not count as her having written there; otherwise
  // the assistant's next send would be refused.
  assert.equal(service.orchestration.relation("target")!.hasDirectUserInput, false);
  // The same operation id leads to the same key, so the first message and request come back.
  assert.deepEqual(send("operation-1"), { ...first, replayed: true });

  // Now Ann writes by her own hand, and from here on the thread is hers.
  service.authorizeExecution(ann, "target", "typed", [{ type: "text", text: "I take over" }]);
  assert.throws(() => send("operation-2"), { status: 409, code: "assistant_thread_user_control" });
  // Ann still controls the thread, yet the error changes: the profile's source is looked at before
  // the question of who writes there.
  saveProfile.run(assistant.binding.botId, epoch, "no reference");
  assert.throws(() => send("operation-2"), { status: 403, code: "assistant_thread_grant_revoked" });
});

/** Ann and her conversation "target". */
function openSends() {
  const fixture = openTestCollaboration();
  const ann = fixture.human("Ann");
  const ref = fixture.ownThread(ann, "target");
  // The key stays "key" unless a test changes it, so a second call is a repeat or a misuse of the
  // key, never a new send.
  const send = (change: object = {}) =>
    fixture.service.sendConversation(ann, { reference: ref, content: "Hello", idempotencyKey: "key", ...change });
  return {
    service: fixture.service,
    database: fixture.database,
    ann,
    helper: fixture.bot("Helper"),
    ref,
    resource: encodeConversationRef(ref),
    grant: fixture.grant.bind(fixture),
    send,
  };
}
