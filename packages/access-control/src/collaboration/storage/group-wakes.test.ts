/*
 * Leads one assistant in a group past the obstacles to waking it, clearing one at a time and
 * checking which hint comes next. The order of the steps matters, because a hint shows only once
 * those ranked before it are gone.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { CrewContact } from "../../crews/crew-contact.ts";
import type { CrewWork } from "../../crews/crew-work.ts";
import { openTestAssistants } from "../../testing/test-assistants.ts";

test("a group wakes a person's assistant as work of its crew, once nothing stands in the way", () => {
  const assistants = openTestAssistants();
  const { fixture, registry } = assistants;
  const { service } = fixture;
  const [ann, ben] = [fixture.human("Ann"), fixture.human("Ben")];
  const scout = assistants.create(ann, "Scout");
  const { botId } = scout.binding;
  const group = service.createChannelGroup(ann, "Team", [ben.actorId, scout.actorId], "g1").id;
  const hint = (reader = ann) => {
    const member = service.channelMembers(reader, group).find(({ actorId }) => actorId === scout.actorId)!;
    return member.canWake || member.wakeHint;
  };
  const wake = (key: string) => service.sendChannel(ann, group, key, "Go", undefined, [scout.actorId]);

  // No crew is attached yet, so the assistant has no crew space.
  assert.equal(hint(), "private_dm_only");
  const opened: string[] = [];
  const contact = { hasSpaces: true, decide: () => null, botSpace: () => "space" };
  const work = {
    // `push` returns the new length, so this records the actor and answers true.
    openForGroupMention: (_context: unknown, actorId: string) => opened.push(actorId) > 0,
    ownsMessage: () => false,
  };
  service.attachCrew(contact as unknown as CrewContact, work as unknown as CrewWork);
  assert.equal(hint(), "no_model");
  const { epoch } = registry.modelAuthority(ann, botId);
  registry.setModel(ann, { botId, model: { providerId: "p", modelId: "m" }, expectedRevision: 0, epoch });
  // Ben's missing permission shows only now, since a missing model is named first.
  assert.equal(hint(ben), "no_permission");
  assert.equal(hint(), "host_offline");
  assert.throws(() => wake("k1"), { status: 409, code: "channel_wake_unavailable" });

  assistants.provision(ann, scout);
  assert.equal(hint(), true);
  wake("k1");
  // One entry: the refused wake never reached the crew, and its key worked again.
  assert.deepEqual(opened, [scout.actorId]);
  assistants.run(ann, "bots/pause", { botId, paused: true, expectedRevision: 0 });
  assert.equal(hint(), "paused");
});
