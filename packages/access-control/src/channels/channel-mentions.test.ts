/*
 * Exercises channel mentions in three stages: the shape check of submitted spans, their admission
 * against members and text, and their acknowledgement once stored. The shape tests call a pure
 * function. The others each build a fresh TestChannels world, since the result depends on who
 * belongs to the group and on what was said before.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { TestChannels } from "../testing/test-channels.ts";
import { admitChannelMentions, channelMentionInputs, readChannelMentions } from "./channel-mentions.ts";

/**
 * The end is exclusive, so spans 0–5 and 5–10 touch without overlapping.
 */
const span = (start: number, end: number) => ({ actorId: "a", start, end });

test("submitted mentions are put into the order of the text", () => {
  assert.deepEqual(channelMentionInputs(undefined), []);
  assert.deepEqual(channelMentionInputs([span(5, 10), span(0, 5)]), [span(0, 5), span(5, 10)]);
  assert.equal(channelMentionInputs(Array.from({ length: 32 }, (_, index) => span(index, index + 1))).length, 32);
});

// Each row breaks one rule and refuses the whole list. Null counts as a fault, while undefined
// above means no mentions. The overlapping pair is sorted first, then fails because 4 lies before
// the earlier end, 5.
for (const [why, submitted] of [
  ["no list", null],
  ["too long", Array.from({ length: 33 }, (_, index) => span(index, index + 1))],
  ["overlapping", [span(4, 10), span(0, 5)]],
  ["carrying another field", [{ ...span(0, 1), displayName: "A" }]],
  ["before the text", [span(-1, 3)]],
  ["empty", [span(3, 3)]],
  ["between two characters", [span(0.5, 3)]],
  ["of nobody", [{ ...span(0, 1), actorId: "" }]],
] as const) {
  test(`submitted mentions are refused when they are ${why}`, () => {
    assert.throws(() => channelMentionInputs(submitted), { message: "invalid_channel_mentions" });
  });
}

test("a mention names a present member exactly as the text reads, in UTF-16 units", () => {
  const world = new TestChannels();
  const { channels } = world;
  const [ada, ben, eva] = [world.human("Ada"), world.human("Be😀"), world.human("Eva")];
  const group = world.group(ada, ben);
  const admit = (actorId: string, text: string, start: number, end: number) =>
    admitChannelMentions(channels, group, text, [{ actorId, start, end }]);
  // The "@" stands at 3, "Be" at 4 and 5, and the emoji takes two units, 6 and 7, so the exclusive
  // end is 8.
  assert.deepEqual(admit(ben.actorId, "Hi @Be😀", 3, 8), [
    { actorId: ben.actorId, start: 3, end: 8, displayName: "Be😀", actorKind: "human" },
  ]);
  const unavailable = { message: "channel_mention_unavailable" };
  // slice(3, 9) stops at the end of the text and still yields the right name, so only the check
  // against the text's length can refuse this span.
  assert.throws(() => admit(ben.actorId, "Hi @Be😀", 3, 9), unavailable, "past the end");
  assert.throws(() => admit(ben.actorId, "Hi @be😀", 3, 8), unavailable, "another letter case");
  // Eva exists and the text reads her name correctly; membership is the one thing she lacks.
  assert.throws(() => admit(eva.actorId, "Hi @Eva", 3, 7), unavailable, "no member");
  channels.dissolve(ada, group, 1, 1);
  assert.throws(() => admit(ben.actorId, "Hi @Be😀", 3, 8), unavailable, "a dissolved group");
});

test("a mention waits until its actor acknowledges it, which the others' copies show too", () => {
  const world = new TestChannels();
  const { channels } = world;
  const [ada, ben] = [world.human("Ada"), world.human("Ben")];
  const group = world.group(ada, ben);
  const { text, mentions } = world.mention(ben);
  const messageId = world.say(ada, group, text, { mentions });
  const seen = () => channels.history(ben, group).messages[0]!;
  const stored = readChannelMentions(world.database, messageId);
  // Only the mentioned viewer's own entry carries isUnread. Ada's copy lacks the key altogether,
  // which deepEqual would notice.
  assert.deepEqual(seen().mentions, [{ ...stored[0], isSelf: true, isUnread: true }]);
  assert.deepEqual(channels.history(ada, group).messages[0]!.mentions, [{ ...stored[0], isSelf: false }]);

  channels.markRead(ben, group, seen().sequence);
  assert.equal(seen().mentions![0]!.isUnread, true, "reading the channel does not acknowledge it");
  const notices: unknown[] = [];
  // Listening starts after markRead, so its notice is not counted among those of the
  // acknowledgements.
  channels.onChange((change) => notices.push(change));
  const { revision } = seen();
  assert.deepEqual(channels.acknowledgeMention(ben, group, messageId), { acknowledged: true });
  assert.deepEqual(channels.acknowledgeMention(ben, group, messageId), { acknowledged: true });
  assert.equal(seen().mentions![0]!.isUnread, false);
  // Two acknowledgements raise the revision by one and send one notice, as the second changes
  // nothing.
  assert.equal(seen().revision, revision! + 1);
  assert.equal(notices.length, 1);
  // Ada wrote the message but is not mentioned in it, so there is nothing for her to acknowledge.
  assert.throws(() => channels.acknowledgeMention(ada, group, messageId), { message: "channel_mention_unavailable" });
});

test("a mention in a dissolved group can still be acknowledged, or its alert would stay for ever", () => {
  const world = new TestChannels();
  const [ada, ben] = [world.human("Ada"), world.human("Ben")];
  const group = world.group(ada, ben);
  const { text, mentions } = world.mention(ben);
  const messageId = world.say(ada, group, text, { mentions });
  world.channels.dissolve(ada, group, 1, 1);
  world.channels.acknowledgeMention(ben, group, messageId);
  assert.equal(world.channels.history(ben, group).messages[0]!.mentions![0]!.isUnread, false);
});
