import assert from "node:assert/strict";
import { test } from "node:test";
import { randomNumbers } from "@quillmoor/encoding/testing/random-numbers";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { TestChannels } from "../../testing/test-channels.ts";
import { readState } from "../channel-mentions.ts";
import { markMessageRead } from "../channel-messages.ts";
import { type InboxSyncPage, syncActorInbox } from "./actor-inbox-projection.ts";
import type { InboxItem } from "./inbox-items.ts";

function sync(world: TestChannels, viewer: ActorContext, cursor?: string, limit = 50): InboxSyncPage {
  const { actorId, generation } = viewer;
  return syncActorInbox(world.database, { actorId, generation, cursor, limit });
}

test("a client hears of each conversation once, and again only when it has changed", () => {
  const world = new TestChannels();
  const [ada, ben, cleo] = [world.human("Ada"), world.human("Ben"), world.human("Cleo")];
  const direct = world.direct(ada, ben);
  const silent = world.direct(ben, cleo);
  const group = world.group(ada, ben);
  world.say(ben, group, "Mine");
  const { text, mentions } = world.mention(ben);
  const mention = world.say(ada, group, text, { mentions });

  const first = sync(world, ben);
  assert.deepEqual(
    [first.reset, first.hasMore, first.changes.map((change) => change.revision)],
    [true, false, ["1", "2", "3"]],
  );
  const at = world.clock.time;
  const items = new Map(first.changes.map(({ channelId, item }) => [channelId, item]));
  // The entries are compared and stored as text, so the order of the keys counts.
  assert.equal(
    JSON.stringify(items.get(silent)),
    JSON.stringify({
      channelId: silent,
      kind: "direct",
      peerActorId: cleo.actorId,
      latestMessage: null,
      unreadCount: 0,
    }),
  );
  assert.equal(
    JSON.stringify(items.get(group)),
    JSON.stringify({
      channelId: group,
      kind: "group",
      title: "Group",
      unreadCount: 1,
      mentionUnreadCount: 1,
      firstUnreadMentionSequence: 2,
      latestMessage: { id: mention, sequence: "2", authorId: ada.actorId, text, at },
    }),
  );

  const { cursor } = first;
  assert.deepEqual(sync(world, ben, cursor), {
    actorId: ben.actorId,
    reset: false,
    hasMore: false,
    cursor,
    changes: [],
  });
  const id = world.say(ada, direct, "Hello");
  const latestMessage = { id, sequence: "3", authorId: ada.actorId, text: "Hello", at };
  const item = { channelId: direct, kind: "direct", peerActorId: ada.actorId, latestMessage, unreadCount: 1 };
  assert.deepEqual(sync(world, ben, cursor).changes, [{ channelId: direct, revision: "4", item }]);
});

test("a client that follows its cursor through any changes holds the inbox that a new client gets", () => {
  const world = new TestChannels();
  const { channels } = world;
  const random = randomNumbers(5);
  const [ada, ben, cleo] = [world.human("Ada"), world.human("Ben"), world.human("Cleo")];
  const groups = [0, 1, 2].map(() => world.group(ada, ben, cleo));
  const directs = [world.direct(ada, ben), world.direct(ben, cleo)];
  const anyOf = (ids: readonly string[]) => ids[random(ids.length)]!;
  // Ben stays in the first group for good.
  const joined = () => groups.filter((id) => channels.isMember(id, ben.actorId));
  const copy = new Map<string, InboxItem>();
  let cursor: string | undefined;

  const changes = [
    () => world.say(ada, anyOf(groups), "Hello"),
    () => world.say(ben, anyOf([...joined(), ...directs]), "Hello"),
    () => world.say(ada, directs[0]!, "Hello"),
    () => world.say(cleo, directs[1]!, "Hello"),
    () => {
      const { text, mentions } = world.mention(random(3) === 0 ? cleo : ben);
      world.say(random(3) === 0 ? ben : ada, anyOf(joined()), text, { mentions });
    },
    () => {
      const id = anyOf([...joined(), ...directs]);
      const { messages } = channels.history(ben, id);
      if (messages.length > 0) channels.markRead(ben, id, messages[random(messages.length)]!.sequence);
    },
    () => {
      const { messages } = channels.history(ben, anyOf(directs));
      if (messages.length > 0) markMessageRead(channels, ben.actorId, messages[random(messages.length)]!.messageId);
    },
    () => {
      const id = anyOf(joined());
      const waiting = channels.history(ben, id).messages.find((each) => each.mentions?.some((one) => one.isUnread));
      if (waiting) channels.acknowledgeMention(ben, id, waiting.messageId);
    },
    () => channels.setMember(ada, anyOf(groups.slice(1)), ben.actorId, random(3) > 0),
    () => channels.setListHidden(ben, anyOf(joined()), random(3) === 0),
    () => channels.rename(ada, anyOf(groups), `Title ${random(5)}`),
  ];
  const change = () => changes[random(changes.length)]!();
  for (let step = 0; step < 600; step += 1) {
    if (random(5) === 0) undone(() => [change(), sync(world, ben), change(), sync(world, ben)]);
    change();
    if (random(5) > 0) continue;
    for (let more = true; more; ) {
      const page = sync(world, ben, cursor, 1 + random(3));
      // A lost answer: the client asks again from where it was.
      if (random(4) === 0) continue;
      take(page);
      more = page.hasMore;
    }
    assert.deepEqual(copy, expected());
  }

  /** What a failing command has counted must not outlive it. */
  function undone(command: () => void) {
    const failing = () =>
      world.database.transaction(() => {
        command();
        throw new Error("undone");
      });
    assert.throws(failing, { message: "undone" });
  }

  function take(page: InboxSyncPage) {
    if (page.reset) copy.clear();
    for (const { channelId, item } of page.changes) {
      if (item) copy.set(channelId, item);
      else copy.delete(channelId);
    }
    cursor = page.cursor;
  }

  /** What the channels themselves say, counted message by message. */
  function expected() {
    const listed = channels.list(ben).map((each) => each.id);
    return new Map(listed.map((id) => [id, itemOf(id)]));
  }

  function itemOf(channelId: string): InboxItem {
    const messages = world.database
      .prepare<{ id: string; seq: number; authorId: string; text: string; at: number; state: string | null }>(`
        SELECT id, seq, author_id AS authorId, content AS text, created_at AS at, state FROM actor_messages
        LEFT JOIN actor_deliveries ON message_id = id AND receiver_id = ? WHERE channel_id = ? ORDER BY seq`)
      .all(ben.actorId, channelId);
    const last = messages.at(-1);
    const latestMessage = last
      ? { id: last.id, sequence: String(last.seq), authorId: last.authorId, text: last.text, at: last.at }
      : null;
    const peerActorId = channels.directPeer(ben, channelId);
    if (peerActorId !== null) {
      const unreadCount = messages.filter(({ state }) => state === "received").length;
      return { channelId, kind: "direct", peerActorId, latestMessage, unreadCount };
    }
    const { joinedSeq, readSeq } = readState(channels, channelId, ben.actorId)!;
    const after = Math.max(joinedSeq!, readSeq!);
    const views = messages.map((message) => channels.message(ben, channels.storedMessage(message.id)!));
    const waiting = views.filter((view) => view.mentions?.some((each) => each.isUnread));
    return {
      channelId,
      kind: "group",
      title: channels.get(ben, channelId).title,
      unreadCount: messages.filter(({ seq, authorId }) => seq > after && authorId !== ben.actorId).length,
      mentionUnreadCount: waiting.length,
      ...(waiting[0] && { firstUnreadMentionSequence: waiting[0].sequence }),
      latestMessage,
    };
  }
});

test("who leaves or hides a group loses its entry once, and an earlier membership leaves nothing unread", () => {
  const world = new TestChannels();
  const { channels } = world;
  const [ada, ben] = [world.human("Ada"), world.human("Ben")];
  const group = world.group(ada, ben);
  const { text, mentions } = world.mention(ben);
  world.say(ada, group, text, { mentions });
  let { cursor } = sync(world, ben);
  const next = () => {
    const page = sync(world, ben, cursor);
    cursor = page.cursor;
    return page.changes.map(({ item }) => item && item.kind === "group" && [item.unreadCount, item.mentionUnreadCount]);
  };

  channels.setListHidden(ben, group, true);
  assert.deepEqual([next(), next()], [[null], []]);
  channels.setListHidden(ben, group, false);
  assert.deepEqual(next(), [[1, 1]]);
  channels.leave(ben, group, 1);
  assert.deepEqual([next(), next()], [[null], []]);
  channels.setMember(ada, group, ben.actorId, true);
  assert.deepEqual(next(), [[0, 0]]);
  channels.dissolve(ada, group, channels.lifecycle(group).revision, 1);
  assert.deepEqual(next(), [], "a dissolved group stays");
});

test("a cursor of an earlier inbox starts over, and one that was never handed out is refused", () => {
  const world = new TestChannels();
  const [ada, ben] = [world.human("Ada"), world.human("Ben")];
  world.direct(ada, ben);
  const { cursor } = sync(world, ben);
  const held = JSON.parse(Buffer.from(cursor, "base64url").toString());
  const encoded = (changes: object) => Buffer.from(JSON.stringify({ ...held, ...changes })).toString("base64url");

  const page = sync(world, ben, encoded({ epoch: "earlier", revision: 99 }));
  assert.deepEqual([page.reset, page.changes.length], [true, 1]);
  for (const [why, broken] of [
    ["another actor's", sync(world, ada).cursor],
    ["of an earlier generation", encoded({ generation: ben.generation - 1 })],
    ["beyond the clock", encoded({ revision: 99 })],
    ["with a negative revision", encoded({ revision: -1 })],
    ["padded", `${cursor}=`],
    ["in another alphabet", `+${cursor}`],
    ["empty", ""],
    ["no object", Buffer.from("null").toString("base64url")],
    ["too long", encoded({ more: "x".repeat(2_048) })],
  ] as const) {
    const code = "invalid_inbox_cursor";
    assert.throws(() => sync(world, ben, broken), { message: code, code }, why);
  }
  for (const limit of [0, 101, 2.5]) {
    assert.throws(() => sync(world, ben, cursor, limit), { message: "invalid_inbox_request" });
  }
});

test("an inbox whose clock was lost starts over once and goes on from there", () => {
  const world = new TestChannels();
  const [ada, ben] = [world.human("Ada"), world.human("Ben")];
  const direct = world.direct(ada, ben);
  const { cursor } = sync(world, ben);
  world.database.exec("DELETE FROM actor_inbox_clock");
  const page = sync(world, ben, cursor);
  assert.deepEqual([page.reset, page.changes.length], [true, 1]);
  world.say(ada, direct, "Hello");
  const next = sync(world, ben, page.cursor);
  assert.deepEqual([next.reset, next.changes.length], [false, 1]);
});

test("a sync that runs out of revisions changes nothing", () => {
  const world = new TestChannels();
  const [ada, ben] = [world.human("Ada"), world.human("Ben")];
  const { cursor } = sync(world, ben);
  world.database.exec(`UPDATE actor_inbox_clock SET revision = ${Number.MAX_SAFE_INTEGER - 1}`);
  world.direct(ada, ben);
  world.group(ada, ben);
  assert.throws(() => sync(world, ben, cursor), { message: "inbox_revision_exhausted" });
  assert.equal(world.database.prepare("SELECT 1 FROM actor_inbox_rows").get(), undefined);
});
