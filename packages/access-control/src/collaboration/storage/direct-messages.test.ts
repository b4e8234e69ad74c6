/*
 * Checks direct messages and execution requests through the service: what is stored, what is
 * announced, what is refused, and how a repeat is recognised. Each test starts from `openOffice`,
 * whose `changes` list gathers channel announcements and whose `count` reads table sizes, so a
 * test can show that a refusal left nothing behind. Crew rules are absent unless `attachCrew` puts
 * in stubs that write down which of them was called.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { sha256Hex } from "@quillmoor/encoding/digests";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ChannelChange } from "../../channels/channel-records.ts";
import type { CrewContact } from "../../crews/crew-contact.ts";
import type { CrewPass } from "../../crews/crew-records.ts";
import type { CrewWork } from "../../crews/crew-work.ts";
import { actorChannelId, insertActorMessage } from "../../ledger/ledger-writes.ts";
import { openTestCollaboration, type TestCollaboration } from "../../testing/test-collaboration.ts";

/**
 * Four bytes of text, which is the size the attachment reports below.
 */
const FILE = { name: "plan.txt", type: "text/plain", bytes: new TextEncoder().encode("Plan") };

test("a direct message arrives once, however often it is sent under its key", async () => {
  const { service, ann, helper, direct, changes, count } = await openOffice();
  const body = { targetActorId: helper.actorId, content: "Hello", idempotencyKey: "k1" };
  const sent = service.send(ann, body);
  assert.deepEqual(service.send(ann, body), { ...sent, replayed: true });
  // Helper uses "k1" as well, and it isn't taken for a repeat, because keys are kept apart by
  // sender.
  const answer = { targetActorId: ann.actorId, content: "Hi", replyTo: sent.messageId, idempotencyKey: "k1" };
  service.send(helper, answer, FILE);

  // Three sends make two announcements: the first also brings the channel into the directory, the
  // answer doesn't, and the repeat is silent.
  assert.deepEqual(changes, [
    { channelId: direct, directory: true },
    { channelId: direct, directory: false },
  ]);
  assert.equal(count("actor_messages"), 2);
  // The same key with other content is neither a repeat nor a new message, so it is a conflict.
  assert.throws(() => service.send(ann, { ...body, content: "Bye" }), { status: 409, code: "idempotency_key_reused" });
  const [reply] = service.channels.history(ann, direct).messages.slice(-1);
  assert.deepEqual(
    [reply!.author, reply!.text, reply!.replyTo?.text, reply!.attachment],
    ["Helper", "Hi", "Hello", { name: "plan.txt", type: "text/plain", size: 4 }],
  );
});

test("a message asks a bound bot to work, and is not sent when the bot can't", async () => {
  const fixture = await openOffice();
  const { service, ann, helper, count } = fixture;
  const execution = { mode: "steer", expectedTurnId: "t1" };
  const body = { targetActorId: helper.actorId, content: "Go on", idempotencyKey: "k1", execution };
  const { messageId, requestId } = service.send(ann, body);
  // The join shows that the request holds the very message that was sent as its input.
  const stored = fixture.database
    .prepare(`
      SELECT state, mode, expected_turn_id AS turn, thread_id AS thread, message_id AS message
      FROM actor_execution_requests JOIN actor_execution_inputs ON request_id = id WHERE id = ?`)
    .get(requestId);
  const expected = { state: "accepted", mode: "steer", turn: "t1", thread: "thread-of-Helper", message: messageId };
  // Spread into a plain object, since the strict comparison also looks at prototypes.
  assert.deepEqual({ ...stored }, expected);

  // Has all the permissions but no session, so the refusal below can come from the missing binding
  // alone.
  const unbound = fixture.bot("Unbound");
  fixture.grant(ann, unbound.actorId, "message.send", "execution.queue");
  const futile = { ...body, targetActorId: unbound.actorId, idempotencyKey: "k2", execution: { mode: "queue" } };
  assert.throws(() => service.send(ann, futile), { status: 409, code: "session_not_bound" });
  const tables = ["actor_channels", "actor_messages", "actor_deliveries", "actor_send_keys"];
  // The ones are left from the first message. The refused one would have needed a new channel, and
  // neither that nor its key remains.
  assert.deepEqual(tables.map(count), [1, 1, 1, 1]);
});

test("a message is refused before anything is stored", async () => {
  const fixture = await openOffice();
  const { service, ann, helper, count } = fixture;
  const ben = fixture.human("Ben");
  fixture.grant(ann, ben.actorId, "message.send");
  // A real message, but from Ann's channel with Ben, so replying to it in the channel with Helper
  // must fail.
  const elsewhere = service.send(ann, { targetActorId: ben.actorId, content: "Psst", idempotencyKey: "k0" }).messageId;
  const body = { targetActorId: helper.actorId, content: "Hello", idempotencyKey: "k1" };

  // Each row changes the valid body or its caller. The long strings are refused at 16,385 and 129
  // characters, steering fails without an expected turn, and the last caller is Ann under another
  // generation.
  for (const [caller, change, expected] of [
    [ann, { subject: "Hello" }, { status: 400, code: "unexpected_field" }],
    [ann, { content: "x".repeat(16_385) }, { status: 400, code: "invalid_field" }],
    [ann, { idempotencyKey: "k".repeat(129) }, { status: 400, code: "invalid_field" }],
    [ann, { replyTo: elsewhere }, { status: 403, code: "reply_not_visible" }],
    [ann, { execution: { mode: "steer" } }, { status: 400, code: "invalid_field" }],
    [ann, { execution: null }, { status: 400, code: "invalid_body" }],
    [ben, {}, { status: 403, code: "actor_action_denied" }],
    [
      helper,
      { targetActorId: ann.actorId, execution: { mode: "queue" } },
      { status: 403, code: "actor_action_denied" },
    ],
    [{ ...ann, generation: 9 }, {}, { status: 403, code: "actor_action_denied" }],
  ] as const) {
    assert.throws(() => service.send(caller, { ...body, ...change }), expected, JSON.stringify(change));
  }
  assert.throws(() => service.send(ann, body, { ...FILE, name: "../plan.txt" }), { message: "invalid_input" });
  // The one message is the one to Ben; none of the refused sends stored any.
  assert.equal(count("actor_messages"), 1);
});

test("a repeat is told from another send by a digest that stays the same for ever", async () => {
  const { service, database, ann, helper } = await openOffice();
  const target = JSON.stringify(helper.actorId);
  const body = { targetActorId: helper.actorId, content: "Hello", idempotencyKey: "plain" };
  const { messageId } = service.send(ann, body);
  // The properties stand in the opposite order to the expected payload below, which shows that the
  // order a client writes them in doesn't reach the digest.
  const steer = { expectedTurnId: "t1", mode: "steer" };
  service.send(ann, { ...body, replyTo: messageId, execution: steer, idempotencyKey: "full" }, FILE);
  const execution = { mode: "queue" };
  service.request(ann, {
    targetActorId: helper.actorId,
    messageIds: [messageId],
    execution,
    idempotencyKey: "request",
  });

  // Written out, not computed, so a change in how file bytes are digested fails here instead of
  // altering both sides at once.
  const fileDigest = "fa8ed0bdabdd6bcb1c0746f1d3e15212f7f3439d74339fbaaf16c60c0a80fb8e";
  // Stored keys must still match after the code changes, so the payloads are spelled out to the
  // character. A missing reply and execution are kept as null, while the three parts of a file are
  // added only when there is one. The first word keeps messages and execution requests apart.
  for (const [key, payload] of [
    ["plain", `["message",${target},"Hello",null,null]`],
    [
      "full",
      `["message",${target},"Hello","${messageId}",{"mode":"steer","expectedTurnId":"t1"},"plan.txt","text/plain","${fileDigest}"]`,
    ],
    ["request", `["execution",${target},["${messageId}"],{"mode":"queue"}]`],
  ] as const) {
    const stored = database.prepare("SELECT fingerprint FROM actor_send_keys WHERE idempotency_key = ?").get(key);
    assert.equal(stored!.fingerprint, sha256Hex(payload), key);
  }
});

test("crew routing stands in for the permission to write, and for nothing else", async () => {
  const fixture = await openOffice();
  const { service, helper } = fixture;
  const other = await fixture.boundBot("Other");
  const heard: string[] = [];
  attachCrew(fixture, heard);
  // Covers one action towards one actor: writing to Other.
  const pass: CrewPass = { allows: (target, action) => target === other.actorId && action === "message.send" };
  const body = { targetActorId: other.actorId, content: "Take over", idempotencyKey: "k1" };
  assert.throws(() => service.send(helper, body), { code: "actor_action_denied" });
  // The denied call before used the same key, and this one still goes through, so a refusal
  // doesn't use up a key.
  assert.ok(service.send(helper, body, undefined, pass).messageId);
  const working = { ...body, idempotencyKey: "k2", execution: { mode: "queue" } };
  // Setting the bot to work is a separate action that the pass doesn't grant.
  assert.throws(() => service.send(helper, working, undefined, pass), { code: "actor_action_denied" });
  // This body and key have already been sent, yet a caller of another generation is refused and
  // doesn't get the earlier result back.
  assert.throws(() => service.send({ ...helper, generation: 9 }, body, undefined, pass), {
    code: "actor_action_denied",
  });
  // Messages sent under a pass neither look for an open question nor open work.
  assert.deepEqual(heard, []);
});

test("a message to a crew's bot answers its question, or else opens work", async () => {
  const fixture = await openOffice();
  const { service, ann, helper } = fixture;
  const heard: string[] = [];
  attachCrew(fixture, heard);
  const body = { targetActorId: helper.actorId, content: "Build it" };
  const task = service.send(ann, { ...body, idempotencyKey: "k1" }).messageId!;
  service.send(ann, { ...body, replyTo: task, idempotencyKey: "k2" });
  // The first message replies to nothing, so it goes on to open work. The second answers the
  // question, and no second "opened" follows.
  assert.deepEqual(heard, ["no answer", "opened", "answered"]);
});

test("a request over known messages is recorded once and announced in their channel", async () => {
  const fixture = await openOffice();
  const { service, ann, helper, direct, changes } = fixture;
  const say = (key: string) =>
    service.send(ann, { targetActorId: helper.actorId, content: key, idempotencyKey: key }).messageId!;
  // Deliberately not in alphabetical order, as the order of the inputs is tested below.
  const messageIds = [say("b"), say("a")];
  // Drops the announcements of the two messages, so that the request's own can be compared alone.
  changes.length = 0;
  const body = { targetActorId: helper.actorId, messageIds, execution: { mode: "queue" }, idempotencyKey: "r1" };
  const asked = service.request(ann, body);
  assert.equal(asked.messageId, null);
  assert.deepEqual(service.request(ann, body), { ...asked, replayed: true });
  // One entry for two calls: the repeat isn't announced.
  assert.deepEqual(changes, [{ channelId: direct }]);

  // Ann and Helper both belong to this group, but its message lies outside their direct channel
  // and therefore can't be an input.
  const group = service.channels.createGroup(ann, "Team", [helper.actorId], "g1").id;
  const groupMessage = insertActorMessage(fixture.database, {
    channelId: group,
    authorId: ann.actorId,
    targetId: group,
    targetKind: "channel",
    content: "Hello all",
    createdAt: fixture.clock.time,
  });
  // The first row reuses the key "r1" and still gets `input_not_visible`, so inputs are checked
  // before the key is compared. The last row has the same messages reversed, which counts as a
  // different request.
  for (const [change, status, code] of [
    [{ messageIds: [groupMessage] }, 403, "input_not_visible"],
    [{ messageIds: ["missing"], idempotencyKey: "r2" }, 403, "input_not_visible"],
    [{ messageIds: Array.from({ length: 33 }, String) }, 400, "invalid_inputs"],
    [{ messageIds: [] }, 400, "invalid_inputs"],
    [{ messageIds: "all" }, 400, "invalid_inputs"],
    [{ execution: undefined }, 400, "invalid_body"],
    [{ messageIds: messageIds.toReversed() }, 409, "idempotency_key_reused"],
  ] as const) {
    assert.throws(() => service.request(ann, { ...body, ...change }), { status, code });
  }
});

test("a direct channel opens without a message, for two different actors who are admitted", async () => {
  const fixture = await openOffice();
  const { service, ann, helper, direct, changes } = fixture;
  assert.equal(service.openChannelDirect(ann, helper.actorId).title, "Helper");
  assert.equal(service.openChannelDirect(ann, helper.actorId).id, direct);
  // Two calls, one announcement: the second finds the channel already open.
  assert.deepEqual(changes, [{ channelId: direct, directory: true }]);

  // With this permission in place, what refuses the call is that both actors are the same.
  fixture.grant(ann, ann.actorId, "message.send");
  assert.throws(() => service.openChannelDirect(ann, ann.actorId), { message: "channel_denied" });
  // The channel already exists, but opening it again is refused once Helper is no longer admitted.
  fixture.refused.add(helper.actorId);
  assert.throws(() => service.openChannelDirect(ann, helper.actorId), { message: "channel_denied" });
});

/** Ann may write to Helper, a bound bot, and set it to work; Helper may write back. */
async function openOffice() {
  const fixture = openTestCollaboration();
  const ann = fixture.human("Ann");
  const helper = await fixture.boundBot("Helper");
  fixture.grant(ann, helper.actorId, "message.send", "execution.queue", "execution.steer");
  fixture.grant(helper, ann.actorId, "message.send");
  const changes: ChannelChange[] = [];
  fixture.service.channels.onChange((change) => changes.push(change));
  // Worked out from the two actor ids, so tests can name the channel before anything has opened
  // it.
  const direct = actorChannelId(ann.actorId, helper.actorId);
  // A table name can't be bound as a parameter, so it goes into the SQL text; callers pass
  // literals.
  const count = (table: string) => fixture.database.prepare(`SELECT count(*) AS n FROM ${table}`).get()!.n;
  return Object.assign(fixture, { ann, helper, direct, changes, count });
}

/** Crew rules that decide nothing, and whose bots have asked one question: whatever is replied to. */
function attachCrew({ service }: TestCollaboration, heard: string[]): void {
  // Returning null leaves the decision to the ordinary permissions.
  const contact = { hasSpaces: true, decide: () => null };
  const work = {
    // The result steers `send`: true means a question was answered, so no work is opened, and
    // false lets it go on to `openForDirect`.
    answerOpenQuestion(_context: ActorContext, _botId: string, _messageId: string, replyTo: string | null) {
      heard.push(replyTo === null ? "no answer" : "answered");
      return replyTo !== null;
    },
    openForDirect: () => heard.push("opened"),
  };
  // The casts are needed because the stubs have just the members these tests reach; a test that
  // goes further must add to them.
  service.attachCrew(contact as unknown as CrewContact, work as unknown as CrewWork);
}
