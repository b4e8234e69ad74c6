/*
 * Takes a group through 1,000 random steps and keeps a simple model of it in step with the real
 * channels. Each step function acts on both sides, or expects a refusal where the model says the
 * actor may not act. After each step compare holds the history, mention marks and unread count of
 * the actor just chosen against the model. People are known by their index in one list, and
 * messages by their place in another.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { randomNumbers } from "@quillmoor/encoding/testing/random-numbers";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { TestChannels } from "../testing/test-channels.ts";
import { readState } from "./channel-mentions.ts";
import type { ChannelMessageView } from "./channel-records.ts";

interface ModelMessage {
  readonly id: string;
  readonly author: number;
  /**
   * An index into people like author, or null when nobody is mentioned.
   */
  readonly mentioned: number | null;
}

interface ModelMember {
  /** How many messages the group held when the actor joined. */
  readonly joinedAt: number;
  /**
   * A count and not a sequence: the messages before this index are read or older than the
   * membership.
   */
  readThrough: number;
  /**
   * Belongs to one membership; joining again starts with an empty set.
   */
  readonly acknowledged: Set<string>;
}

test("reading rights, read marks and mentions follow the present membership through any joins and leaves", () => {
  const world = new TestChannels();
  const { channels } = world;
  const random = randomNumbers(7);
  const people = ["Ada", "Ben", "Cleo", "Dov", "Eva"].map((name) => world.human(name));
  const owner = people[0]!;
  const group = world.group(owner);
  const messages: ModelMessage[] = [];
  // The owner is a member from the start and neither joins nor leaves, so there is always someone
  // to add and remove the others.
  const members = new Map<number, ModelMember>([[0, { joinedAt: 0, readThrough: 0, acknowledged: new Set() }]]);

  // Repeated entries weigh the choice: three of the nine are say, two are mention.
  const steps = [join, leave, say, say, say, mention, mention, read, acknowledge];
  for (let step = 0; step < 1_000; step += 1) {
    const who = random(people.length);
    steps[random(steps.length)]!(who);
    compare(who);
  }

  function join(who: number) {
    if (who === 0) return;
    // Asserted before the model changes, as the answer must be true only for someone who was not
    // yet a member.
    assert.equal(channels.setMember(owner, group, people[who]!.actorId, true), !members.has(who));
    if (!members.has(who)) {
      // Joining a group of 7 messages sets both numbers to 7, so those 7 count neither as unread
      // nor as alerts.
      members.set(who, { joinedAt: messages.length, readThrough: messages.length, acknowledged: new Set() });
    }
  }

  function leave(who: number) {
    if (who === 0) return;
    // Deleting answers whether there was a membership, so this one call updates the model and
    // picks the expected outcome.
    if (!members.delete(who))
      assert.throws(() => channels.leave(people[who]!, group, 1), { message: "channel_denied" });
    else if (random(2) === 0) channels.leave(people[who]!, group, 1);
    else assert.equal(channels.setMember(owner, group, people[who]!.actorId, false), true);
  }

  function say(who: number) {
    if (members.has(who)) messages.push({ id: world.say(people[who]!, group, "Hello"), author: who, mentioned: null });
  }

  function mention(who: number) {
    const mentioned = random(people.length);
    if (!members.has(who) || !members.has(mentioned)) return;
    const { text, mentions } = world.mention(people[mentioned]!);
    messages.push({ id: world.say(people[who]!, group, text, { mentions }), author: who, mentioned });
  }

  function read(who: number) {
    const through = random(messages.length);
    const member = members.get(who);
    if (messages.length === 0) return;
    const mark = () => channels.markRead(people[who]!, group, world.sequenceOf(messages[through]!.id));
    if (!member) assert.throws(mark, { message: "channel_denied" });
    else {
      mark();
      // Turns an index into a count. With 8 read, marking index 4 gives 5 and leaves the 8 in
      // place.
      member.readThrough = Math.max(member.readThrough, through + 1);
    }
  }

  function acknowledge(who: number) {
    // Takes the newest mention of the actor, which may date from before the present membership or
    // be their own.
    const index = messages.findLastIndex((message) => message.mentioned === who);
    if (index < 0) return;
    const { id } = messages[index]!;
    if (alerts(who, index)) {
      channels.acknowledgeMention(people[who]!, group, id);
      members.get(who)!.acknowledged.add(id);
    } else assert.throws(() => channels.acknowledgeMention(people[who]!, group, id));
  }

  // A mention alerts a present member if someone else wrote it after that member joined. Reading
  // plays no part.
  function alerts(who: number, index: number) {
    const { mentioned, author } = messages[index]!;
    const member = members.get(who);
    return member !== undefined && mentioned === who && author !== who && index >= member.joinedAt;
  }

  function compare(who: number) {
    const viewer = people[who]!;
    const member = members.get(who);
    assert.equal(channels.isMember(group, viewer.actorId), member !== undefined);
    if (!member) {
      assert.throws(() => channels.history(viewer, group), { message: "channel_denied" });
      return;
    }
    const page = channels.history(viewer, group).messages;
    // The place of the page's first message in the model: of 120 messages a page holds 50, so it
    // starts at 70 and its entry 3 is message 73.
    const first = messages.length - page.length;
    assert.deepEqual(
      page.map((view) => [view.messageId, unreadMention(view)]),
      messages
        .slice(-50)
        .map(({ id, mentioned }, index) => [
          id,
          mentioned === who ? alerts(who, first + index) && !member.acknowledged.has(id) : undefined,
        ]),
    );
    // An actor's own messages do not count as unread.
    assert.equal(unread(viewer), messages.slice(member.readThrough).filter(({ author }) => author !== who).length);
  }

  function unreadMention(view: ChannelMessageView) {
    return view.mentions?.find((each) => each.isSelf)?.isUnread;
  }

  // Counts in the table from the marks that readState gives. The later of joining and reading is
  // the start, so a fresh member with no reads begins at the join.
  function unread(viewer: ActorContext) {
    const { joinedSeq, readSeq } = readState(channels, group, viewer.actorId)!;
    return world.database
      .prepare<{ unread: number }>(
        "SELECT count(*) AS unread FROM actor_messages WHERE channel_id = ? AND seq > ? AND author_id <> ?",
      )
      .get(group, Math.max(joinedSeq!, readSeq!), viewer.actorId)!.unread;
  }
});
