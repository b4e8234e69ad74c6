import assert from "node:assert/strict";
import { test } from "node:test";
import { sha256Hex } from "@quillmoor/encoding/digests";
import type { ChannelChange } from "../../channels/channel-records.ts";
import { type CommunicationExtension, installCommunicationExtension } from "../../channels/communication-extension.ts";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";

/** The extension of this file's process. A test gives it the hooks that it needs, and takes them back. */
const extension: { -readonly [Hook in keyof CommunicationExtension]: CommunicationExtension[Hook] } = {};
installCommunicationExtension(extension);

const PNG = picture(64);

test("a group message is stored and announced once per key, and found again by it", async () => {
  const { service, ann, ben, group, changes } = await openTeam();
  const first = service.sendChannel(ann, group, "k1", "Hello");
  assert.deepEqual(service.sendChannel(ann, group, "k1", "Hello"), first);
  assert.deepEqual(changes, [{ channelId: group }]);
  const answer = service.sendChannel(ben, group, "k1", "Hi", first.messageId);
  assert.deepEqual(answer.replyTo, { author: "Ann", text: "Hello" });

  assert.deepEqual(service.channelDelivery(ann, group, "k1"), first);
  assert.equal(service.channelDelivery(ann, group, "k2"), null);
  const other = service.createChannelGroup(ann, "Other", [], "g2").id;
  assert.equal(service.channelDelivery(ann, other, "k1"), null);
  assert.throws(() => service.sendChannel(ann, other, "k1", "Hello"), { status: 409, code: "idempotency_key_reused" });
  assert.throws(() => service.sendChannel(ann, other, "k3", "Hi", first.messageId), { message: "channel_denied" });
});

test("a repeat into a group is told from another send by a digest that stays the same for ever", async () => {
  const { service, database, ann, helper, group } = await openTeam();
  const mentions = [{ end: 7, start: 0, actorId: helper.actorId }];
  service.sendChannel(ann, group, "plain", "Hello");
  service.sendChannel(ann, group, "woken", "@Helper go", undefined, [helper.actorId], undefined, mentions);
  service.sendAttachment(ann, group, "picture", { name: "a.png", type: "image/png", bytes: PNG });
  service.sendAttachment(ann, group, "file", { name: "a.png", type: "image/png", bytes: PNG }, "Look");
  const [channel, bot] = [JSON.stringify(group), JSON.stringify(helper.actorId)];
  for (const [key, payload] of [
    ["plain", `["channel",${channel},"Hello",null,[]]`],
    ["woken", `["channel",${channel},"@Helper go",null,[${bot}],["mentions",[{"actorId":${bot},"start":0,"end":7}]]]`],
    ["picture", `["channel",${channel},"",null,[],"${sha256Hex(PNG)}"]`],
    ["file", `["attachment",${channel},"Look","a.png","image/png","${sha256Hex(PNG)}"]`],
  ] as const) {
    const stored = database.prepare("SELECT fingerprint FROM actor_send_keys WHERE idempotency_key = ?").get(key);
    assert.equal(stored!.fingerprint, sha256Hex(payload), key);
  }
});

test("a message sets the members to work whom it names", async () => {
  const { service, ann, helper, stranger, group, count, requests } = await openTeam();
  const { messageId } = service.sendChannel(ann, group, "k1", "Go", undefined, [helper.actorId]);
  assert.deepEqual(requests(), [{ target: helper.actorId, message: messageId }]);
  const both = [stranger.actorId, helper.actorId];
  assert.throws(() => service.sendChannel(ann, group, "k2", "Go", undefined, both), {
    status: 409,
    code: "channel_wake_unavailable",
  });
  assert.deepEqual([count("actor_messages"), count("actor_send_keys"), requests().length], [1, 1, 1]);
});

test("a message is refused with a wake list or mentions that don't hold", async () => {
  const { service, ann, ben, helper, group, count } = await openTeam();
  const nobody = Array.from({ length: 9 }, (_, index) => `bot-${index}`);
  const mention = [{ actorId: helper.actorId, start: 0, end: 7 }];
  for (const [wakes, mentions, message] of [
    [nobody, undefined, "invalid_input"],
    ["all", undefined, "invalid_input"],
    [[helper.actorId, helper.actorId], undefined, "invalid_input"],
    [[ann.actorId], undefined, "channel_denied"],
    [[helper.actorId], [], "invalid_channel_mentions"],
    [[ben.actorId], [{ actorId: ben.actorId, start: 0, end: 4 }], "channel_mention_unavailable"],
    [undefined, [{ ...mention[0], end: 6 }], "channel_mention_unavailable"],
  ] as const) {
    const send = () => service.sendChannel(ann, group, "k1", "@Helper go", undefined, wakes, undefined, mentions);
    assert.throws(send, { message }, JSON.stringify([wakes, mentions]));
  }
  assert.equal(count("actor_messages"), 0);
  assert.throws(
    () => service.sendChannel(helper, group, "k1", "Up!", undefined, [ann.actorId]),
    { message: "channel_denied" },
    "bots wake nobody unless the server's policy lets them",
  );
});

test("a wake is spent only by a message that names somebody to wake", async () => {
  const { service, actors, ann, helper, group } = await openTeam();
  let spent = 0;
  const allows = actors.allows.bind(actors);
  actors.allows = (context, capability, resource, use) => {
    if (use) spent += 1;
    return allows(context, capability, resource, use);
  };
  service.sendChannel(ann, group, "k1", "Hello", undefined, []);
  service.channelMembers(ann, group);
  assert.equal(spent, 0);
  service.sendChannel(ann, group, "k2", "Go", undefined, [helper.actorId]);
  assert.equal(spent, 1);
});

test("in a direct channel only the peer can be woken, and only with a text", async () => {
  const { service, ann, ben, helper, changes, refused, requests } = await openTeam();
  const direct = service.openChannelDirect(ann, helper.actorId).id;
  changes.length = 0;
  const sent = service.sendChannel(ann, direct, "k1", "Go", undefined, [helper.actorId]);
  assert.deepEqual(requests(), [{ target: helper.actorId, message: sent.messageId }]);
  service.sendChannel(ann, direct, "k2", "And?", sent.messageId, [], undefined, []);
  assert.equal(requests().length, 1);
  const file = { name: "a.txt", type: "text/plain", bytes: new Uint8Array() };
  service.sendAttachment(ann, direct, "file", file);
  const announced = { channelId: direct, directory: false };
  assert.deepEqual(changes, [announced, announced, announced, { channelId: direct }]);

  const image = { type: "image/png", bytes: PNG };
  const mention = [{ actorId: helper.actorId, start: 0, end: 7 }];
  const again = (wakes?: string[], picture?: typeof image, mentions?: typeof mention) =>
    service.sendChannel(ann, direct, "k3", "@Helper", undefined, wakes, picture, mentions);
  assert.throws(() => again([ben.actorId]), { message: "channel_denied" });
  assert.throws(() => again(undefined, image), { message: "invalid_input" });
  assert.throws(() => again(undefined, undefined, mention), { message: "invalid_channel_mentions" });
  refused.add(helper.actorId);
  assert.throws(() => again(), { message: "channel_denied" });
  assert.throws(() => service.sendAttachment(ann, direct, "k3", file), { message: "channel_denied" });
});

test("a picture without a caption is shown in a group, and every other file is attached", async () => {
  const { service, ann, helper, group } = await openTeam();
  const direct = service.openChannelDirect(ann, helper.actorId).id;
  const large = picture(3 * 1024 * 1024);
  for (const [channelId, bytes, caption, expected] of [
    [group, PNG, undefined, ["", undefined, "ready"]],
    [group, PNG, "", ["", undefined, "ready"]],
    [group, PNG, "Look", ["Look", PNG.length, undefined]],
    [group, large, undefined, ["[Attachment: a.png]", large.length, undefined]],
    [direct, PNG, undefined, ["[Attachment: a.png]", PNG.length, undefined]],
  ] as const) {
    const file = { name: "a.png", type: "image/png", bytes };
    const view = service.sendAttachment(ann, channelId, crypto.randomUUID(), file, caption);
    assert.deepEqual([view.text, view.attachment?.size, view.image?.state], expected);
  }

  const jpeg = { name: "a.png", type: "image/png", bytes: new Uint8Array([0xff, 0xd8, 0xff, 0]) };
  assert.throws(() => service.sendAttachment(ann, group, "k1", jpeg), { message: "invalid_input" });
  assert.throws(() => service.sendAttachment(ann, group, "k1", { ...jpeg, name: "a/b" }), { message: "invalid_input" });
  assert.throws(() => service.sendChannel(ann, group, "k1", "", undefined, undefined, jpeg), {
    message: "invalid_input",
  });
});

test("a message into a mirrored group waits for its delivery with the authority of its author", async () => {
  const { service, database, ann, group, count } = await openTeam();
  database.prepare("INSERT INTO actor_channel_sources VALUES ('chat', ?, 'epoch-1', 'incarnation-1', 1, 0)").run(group);
  const { messageId, status } = service.sendChannel(ann, group, "k1", "x".repeat(4096));
  assert.equal(status, "sending");
  const queued = database.prepare("SELECT * FROM actor_channel_outbox").get()!;
  assert.deepEqual(
    { ...queued },
    {
      message_id: messageId,
      source: "chat",
      source_epoch: "epoch-1",
      actor_generation: ann.generation,
      member_epoch: service.channels.memberEpoch(group, ann.actorId),
      credential_id: null,
      actor_expires_at: ann.expiresAt,
      state: "queued",
      attempt_id: null,
    },
  );

  const file = { name: "a.txt", type: "text/plain", bytes: new Uint8Array([1]) };
  const image = { type: "image/png", bytes: PNG };
  assert.throws(() => service.sendChannel(ann, group, "k2", "x".repeat(4097)), { message: "invalid_input" });
  assert.throws(() => service.sendChannel(ann, group, "k2", "", undefined, undefined, image), {
    message: "channel_images_unavailable",
  });
  assert.throws(() => service.sendAttachment(ann, group, "k2", file), { message: "channel_files_unavailable" });
  assert.equal(count("actor_messages"), 1);
  extension.channelFiles = (source) => source === "chat";
  service.sendAttachment(ann, group, "k2", file);
  delete extension.channelFiles;
  assert.equal(count("actor_channel_outbox"), 2);
});

test("an extension hears of each message, and can wake a member by itself", async () => {
  const { service, ann, helper, stranger, group, requests } = await openTeam();
  const heard: unknown[] = [];
  extension.nativeMessage = (_service, _database, _context, _channelId, _messageId, body, target) => {
    heard.push([body, target]);
    return target === stranger.actorId;
  };
  service.sendChannel(ann, group, "k1", "Hello");
  service.sendChannel(ann, group, "k2", "Quiet", undefined, undefined, undefined, []);
  const { messageId } = service.sendChannel(ann, group, "k3", "Go", undefined, [helper.actorId, stranger.actorId]);
  delete extension.nativeMessage;
  const woken = [helper.actorId, stranger.actorId].sort().map((target) => ["Go", target]);
  assert.deepEqual(heard, [["Hello", undefined], ...woken]);
  assert.deepEqual(requests(), [{ target: helper.actorId, message: messageId }]);
});

/** A group of Ann, Ben and two bots that run in threads: Ann may set Helper to work, but not Stranger. */
async function openTeam() {
  const fixture = openTestCollaboration();
  const [ann, ben] = [fixture.human("Ann"), fixture.human("Ben")];
  const [helper, stranger] = [await fixture.boundBot("Helper"), await fixture.boundBot("Stranger")];
  fixture.grant(ann, helper.actorId, "message.send", "execution.queue");
  const members = [ben, helper, stranger].map((member) => member.actorId);
  const group = fixture.service.createChannelGroup(ann, "Team", members, "g1").id;
  const changes: ChannelChange[] = [];
  fixture.service.channels.onChange((change) => changes.push(change));
  const count = (table: string) => fixture.database.prepare(`SELECT count(*) AS n FROM ${table}`).get()!.n;
  const requests = () =>
    fixture.database
      .prepare(`
        SELECT target_id AS target, message_id AS message
        FROM actor_execution_requests JOIN actor_execution_inputs ON request_id = id`)
      .all()
      .map((row) => ({ ...row }));
  return Object.assign(fixture, { ann, ben, helper, stranger, group, changes, count, requests });
}

function picture(size: number): Uint8Array {
  const bytes = new Uint8Array(size);
  bytes.set([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  return bytes;
}
