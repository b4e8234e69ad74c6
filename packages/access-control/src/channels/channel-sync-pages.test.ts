import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { insertExecutionRequest } from "../collaboration/core/ledger-writes.ts";
import { randomNumbers } from "../testing/random-numbers.ts";
import { TestChannels } from "../testing/test-channels.ts";
import type { ChannelMessageView, ChannelSyncPage } from "./channel-records.ts";

/** Keeps a copy of one channel, as clients do. */
class Follower {
  readonly messages = new Map<string, ChannelMessageView>();
  cursor: string | undefined;
  /** From this sequence on the copy has no gap. */
  completeFrom = 0;

  take(page: ChannelSyncPage): void {
    if (page.kind === "snapshot") {
      this.messages.clear();
      this.completeFrom = page.messages[0]!.sequence;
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

test("a client that follows its cursor through thousands of changes holds what a fresh read shows", () => {
  const world = new TestChannels();
  const { channels } = world;
  const random = randomNumbers(11);
  const owner = world.human("Ada");
  const viewer = world.human("Ben");
  const bot = world.bot("Helper");
  const group = world.group(owner, viewer, bot);
  const sent: string[] = [];
  const follower = new Follower();
  let snapshots = 0;

  const changes = [
    () => sent.push(world.say(owner, group, "Hello")),
    () => sent.push(world.say(viewer, group, "Well", { replyTo: sent[random(sent.length)]! })),
    () => {
      const { text, mentions } = world.mention(viewer);
      sent.push(world.say(owner, group, text, { mentions }));
    },
    () => request(world, viewer, bot, sent[random(sent.length)]!),
    () => {
      const { messages } = channels.history(viewer, group);
      const waiting = messages.find((view) => view.mentions?.some((each) => each.isUnread));
      if (waiting) channels.acknowledgeMention(viewer, group, waiting.messageId);
    },
  ];
  const rejoin = () => {
    channels.leave(viewer, group, 1);
    channels.setMember(owner, group, viewer.actorId, true);
  };

  changes[0]!();
  for (let step = 0; step < 3_000; step += 1) {
    if (random(500) === 0) rejoin();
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
