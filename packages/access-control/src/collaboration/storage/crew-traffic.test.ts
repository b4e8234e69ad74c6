/*
 * Runs crew work through a test collaboration: how bots woken in a group get their work, where
 * their replies land, which fields are refused, and how a work tree's budget fares under parallel
 * writers. The first three tests share the setup of `openWorkshop`, in which one message by Ben
 * can wake both bots. The last one builds its crew on a database file instead, because its worker
 * threads open that file themselves.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Worker } from "node:worker_threads";
import { openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import { TestAssistants } from "../../testing/test-assistants.ts";
import { TestCollaboration } from "../../testing/test-collaboration.ts";
import { openTestCrew, TestCrew } from "../../testing/test-crew.ts";
import { crewMessage } from "./crew-traffic.ts";
import type { DispatchRace } from "./racing-dispatches.fixture.ts";

/** Ann's space with Ben, and two assistants of hers that are ready to work. */
function openWorkshop() {
  const crew = openTestCrew();
  const { fixture } = crew;
  const assistants = new TestAssistants(fixture);
  const [ann, ben] = [fixture.human("Ann"), fixture.human("Ben")];
  // The order counts: setting a model takes the epoch read just before, and revision 0 as the
  // expected one because none has been set yet. Provisioning comes last.
  const ready = (name: string) => {
    const assistant = assistants.create(ann, name);
    const { botId } = assistant.binding;
    const { epoch } = assistants.registry.modelAuthority(ann, botId);
    const model = { providerId: "p", modelId: "m" };
    assistants.registry.setModel(ann, { botId, model, expectedRevision: 0, epoch });
    return assistants.provision(ann, assistant);
  };
  const bots = [ready("Scout"), ready("Scribe")] as const;
  crew.space("Workshop", ann, [ben, ...bots]);
  const memberIds = [ben, ...bots].map(({ actorId }) => actorId);
  // Ann isn't in the list of members; she creates the group and can read its history below all the
  // same.
  const group = fixture.service.createChannelGroup(ann, "Team", memberIds, "g1").id;
  const botIds = bots.map(({ actorId }) => actorId);
  const wake = (key: string) =>
    fixture.service.sendChannel(ben, group, key, "Look at this", undefined, botIds).messageId;
  return { crew, fixture, ann, ben, bots, group, wake };
}

test("two bots woken by one message both get their work", () => {
  const { crew, bots, wake } = openWorkshop();
  const messageId = wake("k1");
  // A repeat under the same key returns the first message, and the next assertion shows that it
  // opened no second work for either bot.
  assert.equal(wake("k1"), messageId);
  const opened = bots.map((bot) => crew.work.list(bot).map((work) => work.messageId));
  assert.deepEqual(opened, [[messageId], [messageId]]);
  assert.equal(crew.work.ownsMessage(messageId), true);
});

test("a bot replies where its work began, as long as both sides are there", () => {
  const { crew, fixture, ann, ben, bots, group, wake } = openWorkshop();
  const [scout] = bots;
  const origin = wake("k1");
  const [work] = crew.work.list(scout);
  // The final `true` marks the message as a question, which is why Ben's inbox shows it as waiting
  // further down.
  crew.reply(scout, ben, work!.id, "Which part?", true);
  const inGroup = fixture.service.channels.history(ann, group).messages;
  // Ben and Scout are both in the group, so the question is placed there as a reply to the message
  // that opened the work.
  assert.deepEqual(
    inGroup.map(({ text, replyToMessageId }) => [text, replyToMessageId]),
    [
      ["Look at this", undefined],
      ["Which part?", origin],
    ],
  );
  assert.equal(crew.work.inbox(ben)[0]!.waiting?.content, "Which part?");

  // With Ben gone from the group, the same work no longer has a place both can see. The next reply
  // goes to their direct channel, and the group stays at two messages.
  fixture.service.setChannelMember(ann, group, ben.actorId, false, "k2");
  crew.reply(scout, ben, work!.id, "I see");
  assert.equal(fixture.service.channels.history(ann, group).messages.length, 2);
  assert.deepEqual(
    fixture.service.messages(ben, scout.actorId, 0, 10).map(({ content }) => content),
    ["I see"],
  );
});

test("crew traffic is refused when its fields don't hold", () => {
  const { crew, fixture, ben, bots } = openWorkshop();
  const targetActorId = bots[0].actorId;
  // Valid as it stands, with real open work, so each row below fails by its one changed field.
  const message = { workId: crew.dispatch(ben, bots[0]).workId, targetActorId, content: "Hi", idempotencyKey: "k" };
  for (const [change, code] of [
    [{ asks: "yes" }, "invalid_input"],
    [{ workId: 7 }, "invalid_input"],
    [{ targetActorId: "" }, "invalid_field"],
    [{ mentions: [] }, "unexpected_field"],
  ] as const) {
    assert.throws(() => fixture.service.crewMessage(ben, { ...message, ...change }), { status: 400, code });
  }
  // This core has no crew rules attached, so the otherwise valid message is turned away as
  // unavailable and not as bad input.
  const withoutRules = fixture.openCore();
  assert.throws(() => crewMessage(withoutRules, ben, message), { status: 503, code: "crew_unavailable" });
});

test("a tree's budget holds when several connections hand work on at once", async (context) => {
  const file = openTestServerFile(context);
  const crew = new TestCrew(new TestCollaboration(file, file.clock));
  const { fixture } = crew;
  const [ann, writer, tester] = [fixture.human("Ann"), fixture.bot("Writer"), fixture.bot("Tester")];
  crew.space("Office", ann, [writer, tester]);
  fixture.grant(writer, tester.actorId, "message.send");
  const { workId } = crew.dispatch(ann, writer);

  // Starts a thread that gets plain data instead of the crew object, since it must open its own
  // connection to the file. It resolves with the list of that thread's outcomes.
  const race = (name: string): Promise<string[]> => {
    const workerData: DispatchRace = {
      location: file.location,
      now: file.clock.time,
      name,
      caller: writer,
      targetActorId: tester.actorId,
      parentWorkId: workId,
    };
    const worker = new Worker(new URL("./racing-dispatches.fixture.ts", import.meta.url), { workerData });
    return new Promise((resolve, reject) => worker.once("message", resolve).once("error", reject));
  };
  const outcomes = (await Promise.all(["a", "b", "c", "d"].map(race))).flat();
  // The count covers all four threads together: eight got through. The set demands at least one
  // refusal for the budget and rules out other outcomes, such as a database error.
  assert.deepEqual(
    [outcomes.filter((outcome) => outcome === "sent").length, new Set(outcomes)],
    [8, new Set(["sent", "crew_budget_exhausted"])],
  );
  // Eight dispatches by the writer use up eight; Ann's own, which opened the tree, isn't counted.
  assert.equal(crew.work.view(ann, workId).budget.used, 8);
  assert.equal(crew.work.list(tester).length, 8);
  // A refused dispatch leaves no message behind, so there are as many messages as works.
  assert.equal(fixture.service.messages(tester, writer.actorId, 0, 50).length, 8);
});
