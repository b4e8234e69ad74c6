/*
 * Checks what an assistant may read as its owner, and when such a read stops counting. `openGroup`
 * sets up the people, the assistant and a group, and its `read` pairs each result with the guard
 * taken for it. The tests then change memberships or the assistant's life between taking a guard
 * and checking it. Errors are compared by code or message, which shows which check refused.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { MessagePage } from "../channels/channel-records.ts";
import { insertActorMessage } from "../ledger/ledger-writes.ts";
import { openTestAssistants } from "../testing/test-assistants.ts";
import type { PersonalReadGuard } from "./owner-reads.ts";

const denied = { code: "personal_assistant_denied", status: 403 };
const invalid = { code: "invalid_input", status: 400 };

/** Ann's assistant, and a group of hers with a message in it. */
function openGroup() {
  const assistants = openTestAssistants();
  const { fixture, registry } = assistants;
  const { channels } = fixture.service;
  const ann = fixture.human("Ann");
  const ben = fixture.human("Ben");
  const bot = assistants.provision(ann, assistants.run(ann, "claim").assistant!);
  // Ben creates the group and Ann only joins it, so the tests can remove her or dissolve the group
  // without touching her assistant.
  const { id: channelId } = channels.createGroup(ben, "Garden", [ann.actorId], "garden");
  insertActorMessage(fixture.database, {
    channelId,
    authorId: ben.actorId,
    targetId: channelId,
    targetKind: "channel",
    content: "The roses are out",
    createdAt: 1,
  });
  /** Reads as the dispatcher does: the result together with what must still hold when it leaves. */
  const read = <Result>(method: string, params: object = {}): { result: Result; guard: PersonalReadGuard } => {
    const result = assistants.run<Result>(bot, `groups/${method}`, params);
    // The guard is taken after the result because for `list` the group ids come out of it; for the
    // other methods the id comes from the parameters. `run` takes the short method name,
    // `groupGuard` the full one.
    const guard = registry.groupGuard(bot, `quillmoor/personal-assistant/groups/${method}`, params, result)!;
    return { result, guard };
  };
  return { assistants, fixture, registry, channels, ann, ben, bot, channelId, read };
}

test("an assistant reads the groups in which its owner can write, and every read is on record", () => {
  const { fixture, registry, bot, channelId, read } = openGroup();
  const listed = read<unknown>("list");
  assert.deepEqual(listed.result, { groups: [{ id: channelId, title: "Garden", kind: "group" }] });
  assert.equal(registry.checkGroups(bot, listed.guard), null);
  assert.equal(read<MessagePage>("history", { channelId }).result.messages[0]!.text, "The roses are out");
  assert.equal(read<MessagePage>("search", { channelId, query: "ROSES" }).result.messages.length, 1);
  // The smallest `before` that counts is 1. The refusal comes before the audit, so this call
  // leaves no fourth record below.
  assert.throws(() => read("history", { channelId, before: 0 }), invalid);

  const records = fixture.database
    .prepare<{ action: string; detail: string }>(
      "SELECT action, detail FROM actor_collaboration_audit WHERE actor_id = ? ORDER BY rowid",
    )
    .all(bot.actorId);
  // A list concerns no single group, so its source is null, while the other two name the channel.
  assert.deepEqual(
    records.map(({ action, detail }) => [action, JSON.parse(detail).source]),
    [
      ["personal-assistant.groups/list", null],
      ["personal-assistant.groups/history", channelId],
      ["personal-assistant.groups/search", channelId],
    ],
  );
});

test("an assistant reads neither its owner's direct channels nor groups that its owner can't write in", () => {
  const { assistants, channels, ann, ben, channelId, read } = openGroup();
  const direct = assistants.run(ann, "open") as unknown as { channel: { id: string } };
  // Ann can write in this channel herself, so it is the check for a peer that refuses here. The
  // two groups below already fail the check for writing, hence the different messages.
  assert.throws(() => read("history", { channelId: direct.channel.id }), denied);
  const { id: foreign } = channels.createGroup(ben, "Foreign", [], "foreign");
  assert.throws(() => read("history", { channelId: foreign }), { message: "channel_denied" });
  channels.dissolve(ben, channelId, 1, 0);
  assert.throws(() => read("history", { channelId }), { message: "channel_dissolved" });
});

test("what an assistant read is void once its owner has left the group or its epoch has ended", () => {
  const { assistants, registry, channels, ann, ben, bot, channelId, read } = openGroup();
  const { guard } = read("list");
  channels.setMember(ben, channelId, ann.actorId, false);
  assert.throws(() => registry.checkGroups(bot, guard), denied);
  channels.setMember(ben, channelId, ann.actorId, true);
  // Joining again doesn't revive the old guard: it holds the epoch of the earlier membership, and
  // the new one has another.
  assert.throws(() => registry.checkGroups(bot, guard), denied);

  // Taken after Ann is back, so this guard holds until the assistant's own epoch changes.
  const later = read("history", { channelId }).guard;
  registry.checkGroups(bot, later);
  assistants.run(ann, "revoke");
  const resumed = assistants.provision(ann, assistants.run(ann, "claim").assistant!);
  // Ann's membership is untouched and `resumed` carries the current credential, so only the
  // assistant's new epoch can void the guard.
  assert.throws(() => registry.checkGroups(resumed, later), denied);
});

test("a conversation read is recorded in the epoch in which it began", () => {
  const { registry, bot } = openGroup();
  const { epoch } = registry.readAuthority(bot);
  const finish = (change: object) => registry.finish(bot, { epoch, operation: "conversations.list", ...change });
  assert.equal(finish({}), null);
  assert.throws(() => finish({ epoch: "older" }), denied);
  // Only the two conversation operations can be recorded this way; the group reads write their own
  // audit records.
  assert.throws(() => finish({ operation: "groups/list" }), invalid);
});
