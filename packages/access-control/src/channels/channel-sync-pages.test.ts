import assert from "node:assert/strict";
import { test } from "node:test";
import { randomNumbers } from "@quillmoor/encoding/testing/random-numbers";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { insertExecutionRequest } from "../ledger/ledger-writes.ts";
import { OutsideConnection } from "../testing/outside-connection.ts";
import { TestChannels } from "../testing/test-channels.ts";
import { openTestCollaboration } from "../testing/test-collaboration.ts";
import type { ChannelMessageView, ChannelSyncPage } from "./channel-records.ts";

const PNG = new Uint8Array([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);

/** Keeps a copy of one channel, as clients do. */
class Follower {
  readonly messages = new Map<string, ChannelMessageView>();
  cursor: string | undefined;
  /** From this sequence on the copy has no gap. */
  completeFrom = 0;

  take(page: ChannelSyncPage): void {
    if (page.kind === "snapshot") {
      this.messages.clear();
      this.completeFrom = page.messages[0]?.sequence ?? 0;
    }
    for (const message of page.messages) this.messages.set(message.messageId, message);
    this.cursor = page.cursor;
  }
}

function request(world: TestChannels, requester: ActorContext, target: ActorContext, messageId: string): string {
  const targetId = target.actorId;
  return insertExecutionRequest(
    world.database,
    {
      requesterId: requester.actorId,
      requesterGeneration: 1,
      targetId,
      targetGeneration: 1,
      bindingEpoch: 1,
      threadId: "thread",
      mode: "queue",
      expectedTurnId: null,
      createdAt: world.clock.time,
      targetKind: "actor",
      hostId: "host",
    },
    [messageId],
  );
}

test("a client that follows its cursor through thousands of changes holds what a fresh read shows", async () => {
  const world = openTestCollaboration();
  const { service } = world;
  const { channels } = service;
  const random = randomNumbers(11);
  const [owner, viewer, bot] = [world.human("Ada"), world.human("Ben"), await world.boundBot("Helper")];
  world.grant(viewer, bot.actorId, "execution.queue");
  const group = service.createChannelGroup(owner, "Group", [viewer.actorId, bot.actorId], "group").id;
  let outside = new OutsideConnection(world);
  outside.configure({ room: group });
  const follower = new Follower();
  let [keys, snapshots] = [0, 0];

  const key = () => `key-${++keys}`;
  const anyMessage = () => {
    const { messages } = channels.history(viewer, group);
    return messages[random(messages.length)];
  };
  const anyOf = <Value>(...values: Value[]) => values[random(values.length)];
  const mention = [{ actorId: viewer.actorId, start: 0, end: 4 }];
  const changes = [
    () => service.sendChannel(owner, group, key(), "Hello"),
    () => service.sendChannel(viewer, group, key(), "Well", anyMessage()?.messageId),
    () => service.sendChannel(viewer, group, key(), "Go", undefined, [bot.actorId]),
    () => service.sendChannel(owner, group, key(), "@Ben", undefined, undefined, undefined, mention),
    () => service.sendChannel(owner, group, key(), "", undefined, undefined, { type: "image/png", bytes: PNG }),
    () => {
      const { messages } = channels.history(viewer, group);
      const waiting = messages.find((view) => view.mentions?.some((each) => each.isUnread));
      if (waiting) channels.acknowledgeMention(viewer, group, waiting.messageId);
    },
    () => {
      const arrival = { source: "room", id: key(), author: "Zoe", at: 5, text: "Hi", mediaId: anyOf(key(), undefined) };
      outside.send("ingest", { source: "room", arrival });
    },
    () => {
      const pending = outside.send("pendingImage");
      if (pending) outside.send("imageReady", { ...pending, bytes: anyOf(PNG, null) });
    },
    () => {
      const delivery = outside.send("claim");
      if (delivery && random(2) > 0)
        outside.send("attribution", { ...delivery, status: anyOf("sending", "delivered") });
      if (delivery && random(2) > 0) outside.send("settle", { ...delivery, status: anyOf("delivered", "rejected") });
    },
  ];
  const restart = () => {
    outside = new OutsideConnection(world, key());
    outside.configure({ room: group });
  };
  const rejoin = () => {
    service.leaveChannelGroup(viewer, group, key());
    service.setChannelMember(owner, group, viewer.actorId, true, key());
    // What the leave retired outside is not announced: only the new copy shows it.
    follow();
  };

  for (let step = 0; step < 3_000; step += 1) {
    if (random(500) === 0) rejoin();
    else if (random(100) === 0) restart();
    else changes[random(changes.length)]!();
    if (random(40) === 0) follow();
  }
  follow();

  const fresh = new Map<string, ChannelMessageView>();
  for (let before: number | undefined; ; ) {
    const page = channels.history(viewer, group, before);
    for (const message of page.messages) fresh.set(message.messageId, message);
    if (!page.hasEarlier) break;
    before = page.messages[0]!.sequence;
  }
  assert.ok(snapshots > 1 && follower.messages.size > 50);
  for (const [messageId, message] of fresh) {
    const held = follower.messages.get(messageId);
    if (held || message.sequence >= follower.completeFrom) assert.deepEqual(held, message);
  }

  function follow() {
    for (let more = true; more; ) {
      const page = channels.sync(viewer, group, follower.cursor);
      // A lost answer: the client asks again from where it was.
      if (random(4) === 0) continue;
      follower.take(page);
      if (page.kind === "snapshot") snapshots += 1;
      more = page.kind === "delta" && page.hasMore;
    }
  }
});

test("a delta lists what changed since the cursor, once and in its present state", () => {
  const world = new TestChannels();
  const { channels } = world;
  const [ada, ben, bot] = [world.human("Ada"), world.human("Ben"), world.bot("Helper")];
  const group = world.group(ada, ben, bot);
  const first = world.say(ada, group, "First");
  const { cursor } = channels.sync(ben, group);
  assert.deepEqual(channels.sync(ben, group, cursor), { kind: "delta", messages: [], cursor, hasMore: false });

  world.say(ada, group, "Second");
  const requestId = request(world, ben, bot, first);
  const page = channels.sync(ben, group, cursor);
  assert.deepEqual(
    page.messages.map(({ text, executionRequests }) => [text, executionRequests]),
    [
      ["Second", undefined],
      ["First", [{ actorId: bot.actorId, requestId }]],
    ],
  );
  const asAda = channels.sync(ada, group).messages.find((message) => message.messageId === first);
  assert.equal(asAda?.executionRequests, undefined, "only its requester and its target see a request");
});

test("a message never shows the request of a command that failed", () => {
  const world = new TestChannels();
  const { channels, database } = world;
  const [ada, bot] = [world.human("Ada"), world.bot("Helper")];
  const group = world.group(ada, bot);
  const [first, second] = [world.say(ada, group, "First"), world.say(ada, group, "Second")];
  const requests = () => channels.history(ada, group).messages.map((message) => message.executionRequests);

  const failing = () =>
    database.transaction(() => {
      request(world, ada, bot, first);
      assert.equal(requests()[0]?.length, 1);
      throw new Error("undone");
    });
  assert.throws(failing, { message: "undone" });
  const requestId = request(world, ada, bot, second);
  assert.deepEqual(requests(), [undefined, [{ actorId: bot.actorId, requestId }]]);
});

test("a cursor lives only as long as everything that decides what its viewer may see", () => {
  const world = new TestChannels();
  const { channels, actors } = world;
  const [ada, ben] = [world.human("Ada"), world.human("Ben")];
  const group = world.group(ada, ben);
  const { cursor } = channels.sync(ben, group);
  const kind = (viewer: ActorContext, id: string, from: string) => channels.sync(viewer, id, from).kind;
  const [scope] = cursor.split(".") as [string];

  assert.equal(kind(ben, group, cursor), "delta");
  assert.equal(kind(ada, group, cursor), "snapshot", "another viewer");
  assert.equal(kind(ben, world.direct(ada, ben), cursor), "snapshot", "another channel");
  assert.equal(kind(ben, group, `${scope}.7`), "snapshot", "a revision that was never handed out");
  assert.equal(kind(ben, group, `${scope}.9999999999999999`), "snapshot", "a revision beyond safe integers");

  channels.setMember(ada, group, ben.actorId, false);
  assert.throws(() => channels.sync(ben, group, cursor), { message: "channel_denied" });
  channels.setMember(ada, group, ben.actorId, true);
  assert.equal(kind(ben, group, cursor), "snapshot", "another membership");

  const rejoined = channels.sync(ben, group).cursor;
  const expiresAt = world.clock.time + 1_000;
  actors.bindHuman(ben, { provider: "directory", subject: "ben-2", displayName: "Ben", expiresAt });
  assert.equal(kind(ben, group, rejoined), "snapshot", "another login identity");

  for (const broken of ["", scope, `${scope}.`, `${scope}.01`, `${scope}.-1`, `${scope}.12345678901234567`]) {
    assert.throws(() => channels.sync(ben, group, broken), { message: "invalid_input" }, broken);
  }
  assert.throws(() => channels.sync(ben, group, cursor.toUpperCase()), { message: "invalid_input" });
});
