/*
 * Runs crew work against a test database with people, bots and a clock that the tests move by
 * hand. Most tests start from the same office, let people and bots write through the crew helpers,
 * and then compare what each of them sees in lists, views, replies and the inbox. Refusals are
 * checked by code, and in places by status. Since the clock is shared by the whole fixture, the
 * moment at which a test moves it is part of the case.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { TestAssistants } from "../testing/test-assistants.ts";
import { openTestCrew } from "../testing/test-crew.ts";

/**
 * With an object like this, assert.throws compares just the listed properties, so the error's
 * message stays free to change.
 */
const denied = { code: "crew_work_denied", status: 403 };
const invalid = { code: "invalid_input", status: 400 };
const DAY = 86_400_000;

/** Ann's space with Ben and Cleo, and three bots that may all write to each other. */
function openOffice() {
  const crew = openTestCrew();
  const { fixture } = crew;
  const [ann, ben, cleo] = [fixture.human("Ann"), fixture.human("Ben"), fixture.human("Cleo")];
  const [writer, tester, editor] = [fixture.bot("Writer"), fixture.bot("Tester"), fixture.bot("Editor")];
  const space = crew.space("Office", ann, [ben, cleo, writer, tester, editor]);
  const bots = [writer, tester, editor];
  // Grants run one way, from bot to other, so three bots need six of them.
  for (const bot of bots) {
    for (const other of bots) if (other !== bot) fixture.grant(bot, other.actorId, "message.send");
  }
  // A table name can't be a bound parameter, so it goes into the text; the callers pass fixed
  // names.
  const count = (table: string) => fixture.database.prepare(`SELECT count(*) AS n FROM ${table}`).get()!.n;
  return { crew, fixture, work: crew.work, space, ann, ben, cleo, writer, tester, editor, count };
}

test("what a member writes to a bot is work for it, and starts a tree of its own", () => {
  const { crew, work, ann, ben, writer, cleo } = openOffice();
  const messageId = crew.say(ben, writer, "Write the report");
  const [item] = work.list(writer);
  // The comparison is strict, so a new field in the view must be added here too. A root names
  // itself as rootId, and its chain runs from Ben, who asked, to Ann, who owns the space.
  assert.deepEqual(item, {
    id: item!.id,
    state: "open",
    origin: "member",
    assigneeId: writer.actorId,
    requesterId: ben.actorId,
    parentId: null,
    rootId: item!.id,
    messageId,
    chain: [
      { actorId: ben.actorId, displayName: "Ben", kind: "human" },
      { actorId: ann.actorId, displayName: "Ann", kind: "human" },
    ],
    budget: { used: 0, limit: 8 },
    assignee: { actorId: writer.actorId, displayName: "Writer", kind: "session" },
    request: "Write the report",
    attachment: null,
    openChildren: 0,
  });
  // Ann may see the work because it answers to her, but not the words, which passed between Ben
  // and the bot. Cleo is a member of the space too, yet stands outside the chain.
  assert.equal(work.view(ann, item!.id).request, null);
  assert.throws(() => work.view(cleo, item!.id), denied);
  assert.throws(() => work.view(cleo, "no-such-work"), { code: "crew_work_not_found", status: 404 });
  assert.equal(work.ownsMessage(messageId), true);
});

test("a tree of work allows eight hand-offs, whichever of its bots makes them", () => {
  const { crew, work, ben, writer, tester, editor, count } = openOffice();
  const { workId: root } = crew.dispatch(ben, writer);
  const { workId: child } = crew.dispatch(writer, tester, root);
  // The writer's dispatch to the tester was hand-off 1 and the loop makes 2 to 8, so the root has
  // counted 1 + 7 = 8. Ben's own dispatch isn't counted.
  for (let handOff = 2; handOff <= 8; handOff += 1) crew.dispatch(tester, editor, child);
  assert.deepEqual(work.view(ben, root).budget, { used: 8, limit: 8 });
  assert.equal(work.view(tester, child).openChildren, 7);

  // Taken before the refusal, to show that the refused dispatch leaves behind neither its message
  // nor a row of work.
  const sent = [count("actor_messages"), count("crew_work")];
  assert.throws(() => crew.dispatch(writer, editor, root), { code: "crew_budget_exhausted", status: 409 });
  assert.deepEqual([count("actor_messages"), count("crew_work")], sent);
  // A new dispatch by Ben starts another root, whose budget is untouched by the spent one.
  assert.deepEqual(work.view(ben, crew.dispatch(ben, writer).workId).budget, { used: 0, limit: 8 });
});

test("work is handed on only by the bot that holds it", () => {
  const { crew, fixture, work, space, ben, writer, tester, editor } = openOffice();
  const { workId } = crew.dispatch(ben, writer);
  // A bot must name the work it hands on, whereas Ben could dispatch without a parent.
  assert.throws(() => crew.dispatch(writer, tester), { code: "crew_parent_required", status: 400 });
  assert.throws(() => crew.dispatch(editor, tester, workId), denied);
  // Having asked for the work doesn't let Ben hand it on: he isn't its assignee.
  assert.throws(() => crew.dispatch(ben, tester, workId), denied);
  assert.throws(() => crew.dispatch(writer, tester, ""), invalid);
  assert.throws(() => crew.dispatch(writer, tester, "no-such-work"), { code: "crew_work_not_found" });
  const outside = fixture.bot("Outside");
  // With the grant in place, a missing permission can't be the reason for the refusal below.
  fixture.grant(ben, outside.actorId, "message.send");
  assert.throws(() => crew.dispatch(ben, outside), { code: "crew_assignee_not_bot", status: 400 });

  // The work is still open, but its assignee no longer counts as a member, so it can neither
  // finish nor list it.
  crew.leave(space, writer);
  assert.throws(() => work.finish(writer, workId), denied);
  assert.deepEqual(work.list(writer), []);
});

test("a dispatch repeated under its key returns the same work", () => {
  const { crew, ben, writer, tester } = openOffice();
  const first = crew.dispatch(ben, writer, undefined, "key");
  assert.deepEqual(crew.dispatch(ben, writer, undefined, "key"), first);
  // The writer uses the same key text as Ben did; its repeat has to find the writer's own
  // hand-off.
  const handedOn = crew.dispatch(writer, tester, first.workId, "key");
  assert.equal(crew.dispatch(writer, tester, first.workId, "key").workId, handedOn.workId);
});

test("the line between an owner and their bot stays private until the owner dispatches", () => {
  const { crew, fixture, work, ben } = openOffice();
  const assistants = new TestAssistants(fixture);
  const own = assistants.provision(ben, assistants.create(ben, "Ben's bot"));
  const cleo = fixture.human("Cleo");
  crew.space("Workshop", ben, [cleo, own]);
  // Ben owns this bot, so his plain message stays between them, while Cleo's plain message opens
  // work.
  crew.say(ben, own, "Between us");
  assert.deepEqual(work.list(own), []);
  crew.say(cleo, own, "For the crew");
  // Sets the two pieces of work apart in time, so that the order expected below doesn't hang on a
  // tie.
  fixture.clock.time += 1;
  crew.dispatch(ben, own);
  assert.deepEqual(
    work.list(own).map(({ requesterId }) => requesterId),
    [cleo.actorId, ben.actorId],
  );
  // Cleo's message is absent because this line is the owner's. Of Ben's two, the dispatched one is
  // marked as crew work.
  const line = assistants.registry.ownMessages(own, { after: 0 });
  assert.deepEqual(
    line.map(({ content, crewWork }) => [content, crewWork]),
    [
      ["Between us", false],
      ["Do it", true],
    ],
  );
});

test("work answers to everybody above it, the nearest first", () => {
  const { crew, work, space, ann, ben, writer, tester, editor } = openOffice();
  const { workId: root } = crew.dispatch(ben, writer);
  const { workId: child } = crew.dispatch(writer, tester, root);
  // The work comes back to the writer, two levels below its own root.
  const { workId: grandchild } = crew.dispatch(tester, writer, child);
  const names = (viewer: ActorContext, id: string) => work.view(viewer, id).chain.map(({ displayName }) => displayName);
  assert.deepEqual(names(tester, child), ["Writer", "Ben", "Ann"]);
  // The writer is also the assignee of the root, but is left out of the chain above its own work.
  assert.deepEqual(names(writer, grandchild), ["Tester", "Ben", "Ann"]);
  // Routine work has its assignee as requester, which leaves just the owner of the space.
  assert.deepEqual(names(editor, work.start(editor).id), ["Ann"]);
  crew.leave(space, ben);
  // Having left, Ben is dropped from the chain but can still view the root, which he requested
  // himself. The child was requested by the writer, so he loses sight of it.
  assert.deepEqual(names(ben, root), ["Ann"]);
  assert.throws(() => work.view(ben, child), denied);
  // The root, the child, the grandchild and the editor's routine work all answer to Ann.
  assert.deepEqual(work.inbox(ann).length, 4);
});

test("under open work a bot writes to whom the work answers to, and they to it", () => {
  const { crew, work, ben, cleo, writer, tester } = openOffice();
  const { workId: root } = crew.dispatch(ben, writer);
  const { workId: child } = crew.dispatch(writer, tester, root);
  crew.reply(tester, writer, child, "Which style?", true);
  crew.reply(writer, tester, child, "The usual one");
  assert.throws(() => crew.reply(tester, cleo, child, "Hello"), denied);
  assert.throws(() => crew.reply(cleo, tester, child, "Hello"), denied);
  assert.throws(() => work.replies(writer, -1), invalid);

  // The question is filed under the reader's own work, the root, while fromWorkId keeps the child
  // in which it was asked.
  const [question] = work.replies(writer, 0);
  assert.deepEqual(
    [question!.workId, question!.fromWorkId, question!.content, question!.from.displayName],
    [root, child, "Which style?", "Tester"],
  );
  // The place given is exclusive: continuing after the question's own seq doesn't return it again.
  assert.deepEqual(work.replies(writer, question!.seq), []);
  assert.deepEqual(
    work.replies(tester, 0).map(({ workId, content }) => [workId, content]),
    [[child, "The usual one"]],
  );

  // Once the root is closed, the writer has no open work to file under. "Done" is accepted but not
  // added to its replies, and the child stays open for the tester.
  work.finish(writer, root);
  crew.reply(tester, writer, child, "Done");
  assert.equal(work.replies(writer, 0).length, 1);
  assert.equal(work.list(tester).length, 1);
});

test("a person's next message answers the bot's question and opens no work", () => {
  const { crew, fixture, work, ben, writer } = openOffice();
  const past = crew.dispatch(ben, writer).workId;
  crew.reply(writer, ben, past, "Was that it?", true);
  work.finish(writer, past);
  const { workId } = crew.dispatch(ben, writer);
  // Going back 30 days makes the question under the closed work the latest by date. The answers
  // must still go to the questions under the open work.
  fixture.clock.time -= 30 * DAY;
  const older = crew.reply(writer, ben, workId, "How long?", true);
  crew.reply(writer, ben, workId, "In which language?", true);
  const waiting = () => work.inbox(ben)[0]!.waiting?.content;
  assert.equal(waiting(), "In which language?");
  // This names the older question, so the newer one goes on waiting. The next message names none
  // and settles that one.
  const answer = crew.say(ben, writer, "Two pages", older);
  assert.equal(waiting(), "In which language?");
  crew.say(ben, writer, "English");
  assert.equal(waiting(), undefined);

  assert.deepEqual(
    work.replies(writer, 0).map(({ content, fromWorkId }) => [content, fromWorkId]),
    [
      ["Two pages", workId],
      ["English", workId],
    ],
  );
  assert.equal(work.ownsMessage(answer), true);
  assert.equal(work.list(writer).length, 1);
  // No question is waiting any more, so the same kind of message opens work again.
  crew.say(ben, writer, "Something else");
  assert.equal(work.list(writer).length, 2);
});

test("an answer reaches the bot that asked, though another one has repeated an old message since", () => {
  const { crew, fixture, work, ben, writer, tester } = openOffice();
  const { service } = fixture;
  fixture.grant(writer, ben.actorId, "message.send");
  const old = { targetActorId: ben.actorId, content: "Hello", idempotencyKey: "k" };
  service.send(writer, old);
  const { workId } = crew.dispatch(ben, tester);
  crew.reply(tester, ben, workId, "How long?", true);
  // Same target, content and key as the first send, but repeated after the tester's question and
  // under newer work. Ben's answer must still be filed for the tester.
  service.crewMessage(writer, { ...old, workId: crew.dispatch(ben, writer).workId });
  crew.say(ben, tester, "Two pages");
  assert.deepEqual(
    work.replies(tester, 0).map(({ content }) => content),
    ["Two pages"],
  );
});

test("the owner of the space answers what a bot asks in routine work", () => {
  const { crew, fixture, work, ann, ben, writer } = openOffice();
  work.finish(writer, crew.dispatch(ben, writer).workId);
  const { id } = work.start(writer);
  // The question is now dated 30 days before the work it belongs to, and Ann's answer has to find
  // it all the same.
  fixture.clock.time -= 30 * DAY;
  crew.reply(writer, ann, id, "Shall I go on?", true);
  crew.say(ann, writer, "Yes");
  assert.deepEqual(
    work.replies(writer, 0).map(({ content, fromWorkId }) => [content, fromWorkId]),
    [["Yes", id]],
  );
});

test("an open question comes before everything else in the inbox, however old it is", () => {
  const { crew, fixture, work, ben, writer } = openOffice();
  const { clock } = fixture;
  const closeOne = () => work.finish(writer, crew.dispatch(ben, writer).workId).id;
  closeOne();
  const { workId: asking } = crew.dispatch(ben, writer);
  crew.reply(writer, ben, asking, "Really?", true);
  clock.time += 2 * DAY;
  // Copies the asking work as closed rows. ?1 serves as both id and root_id, which makes each copy
  // a root of its own.
  const insert = fixture.database.prepare(`
    INSERT INTO crew_work (id, space_id, assignee_id, requester_id, root_id, origin, state, created_at, closed_at)
    SELECT ?1, space_id, assignee_id, requester_id, ?1, origin, 'closed', created_at, ?2 FROM crew_work WHERE id = ?3`);
  // Closing times rise by a millisecond per row, so closed-99 is the most recent.
  for (let index = 0; index < 100; index += 1) insert.run(`closed-${index}`, clock.time + index, asking);
  clock.time += 6 * DAY;
  const inbox = work.inbox(ben);
  // There are 102 pieces of work by now, so the inbox stops at 100. The open question takes the
  // first place, although the copies closed two days after it.
  assert.equal(inbox.length, 100);
  assert.deepEqual(
    inbox.slice(0, 2).map((item) => [item.work.id, item.waiting?.content]),
    [
      [asking, "Really?"],
      ["closed-99", undefined],
    ],
  );
  // The copies were still listed after 6 days and are gone after 13, while open work stays.
  clock.time += 7 * DAY;
  assert.deepEqual(
    work.inbox(ben).map((item) => item.work.id),
    [asking],
  );
  assert.throws(() => work.inbox(writer), denied);
});

test("a bot reads the file that came with its work to the end", () => {
  const { fixture, work, ben, writer, crew } = openOffice();
  // Larger than one piece, so that reading takes two: 65,536 bytes, then the remaining 34,464.
  const bytes = new Uint8Array(100_000).fill(7);
  const body = { targetActorId: writer.actorId, content: "See the file", idempotencyKey: "k" };
  fixture.service.send(ben, body, { name: "data.bin", type: "application/octet-stream", bytes });
  const [{ id, attachment }] = work.list(writer) as [ReturnType<typeof work.view>];
  // Spreading yields a plain object, as the strict comparison looks at prototypes too.
  assert.deepEqual({ ...attachment }, { name: "data.bin", type: "application/octet-stream", size: 100_000 });
  const first = work.attachmentChunk(writer, id)!;
  const last = work.attachmentChunk(writer, id, first.next)!;
  assert.deepEqual([first.next, last.next], [65_536, null]);
  assert.ok(Buffer.concat([first, last].map(({ base64 }) => Buffer.from(base64, "base64"))).equals(bytes));
  // One past the size is refused as input. Ben is refused although he sent the file, since he
  // isn't the assignee; work without a file gives null, not an error.
  assert.throws(() => work.attachmentChunk(writer, id, 100_001), invalid);
  assert.throws(() => work.attachmentChunk(ben, id), denied);
  assert.equal(work.attachmentChunk(writer, crew.dispatch(ben, writer).workId), null);
});

test("members see what a bot of their space runs on", () => {
  const { crew, fixture, work, ann, ben, cleo } = openOffice();
  const assistants = new TestAssistants(fixture);
  const assistant = assistants.create(ben, "Ben's bot");
  crew.space("Workshop", ann, [ben, cleo, assistants.provision(ben, assistant)]);
  // The epoch is taken out because its value isn't fixed here; below, its type is enough.
  const { epoch, members, ...authority } = work.deskAuthority(cleo, assistant.actorId);
  assert.deepEqual(authority, {
    botId: assistant.binding.botId,
    environment: { kind: "local" },
    model: null,
    contacts: 0,
    audit: false,
  });
  // Four members: Ann, Ben, Cleo and the bot itself.
  assert.deepEqual([typeof epoch, members.length], ["string", 4]);
  // Ann qualifies as owner of the space, Ben as owner of the bot.
  for (const owner of [ann, ben]) assert.equal(work.deskAuthority(owner, assistant.actorId).audit, true);
  assert.throws(() => work.deskAuthority(fixture.human("Eve"), assistant.actorId), denied);
  // Cleo is still a member, so she gets past the 403 and meets the 409 of a paused bot.
  assistants.run(ben, "bots/pause", { botId: assistant.binding.botId, paused: true, expectedRevision: 0 });
  assert.throws(() => work.deskAuthority(cleo, assistant.actorId), { code: "crew_desk_unavailable", status: 409 });
});
