import assert from "node:assert/strict";
import { test } from "node:test";
import { SpaceCore } from "../../spaces/space-core.ts";
import { TestAssistants } from "../../testing/test-assistants.ts";
import { openTwoSides } from "../../testing/test-collaboration.ts";
import type { PersonalAssistantHost } from "../core/attached-parts.ts";

type DeskCall = Parameters<NonNullable<PersonalAssistantHost["desk"]>>;

/** Ann's bot in a space with Ben. The host answers `desk`, and `during` runs inside its call. */
async function openDesk(context: Parameters<typeof openTwoSides>[0]) {
  const sides = openTwoSides(context);
  const [ann, ben] = [sides.human("Ann"), sides.human("Ben")];
  const assistants = new TestAssistants(sides);
  const scout = assistants.create(ann, "Scout");
  const spaces = new SpaceCore(sides.database, sides.clock.now);
  spaces.addSpace("office", "Office", ann.actorId, true);
  // Ann owns the space, and Ben and the bot join it. The id `gone`, used in the tests, belongs to
  // none of them and stands for a person the view can't name.
  for (const actorId of [ben.actorId, scout.actorId]) spaces.addMember("office", actorId, "member");

  const calls: DeskCall[] = [];
  // Read anew on each call, so a test can change the answer or the hook after the host is
  // attached.
  const state = { desk: {} as unknown, during: () => {} };
  const host: PersonalAssistantHost = {
    desk: async (...call) => {
      calls.push(call);
      // Runs while the service is waiting for the host, after it has read the bot's authority.
      state.during();
      return state.desk;
    },
  };
  const detach = sides.service.attachPersonalAssistantHost(host);
  // The bot is named by its actor id here, although the host is later called with the `botId` of
  // its binding.
  const open = (caller = ben, actorId?: string) => sides.service.crewDesk(caller, { botId: scout.actorId, actorId });
  return { sides, assistants, ann, ben, scout, calls, state, detach, open };
}

test("a desk shows a member what the bot does, and operations only to who may audit it", async (context) => {
  const { ann, ben, scout, calls, state, open } = await openDesk(context);
  const operation = { id: "o1", tool: "crew_dispatch", summary: "Asked Tester", at: 4, actorId: "gone" };
  // Of the three conversations only Ben's can be shown: `gone` isn't a member, and Ann's has a
  // time that isn't a number. They are dropped without failing the desk.
  state.desk = {
    conversations: [
      { actorId: ben.actorId, updatedAt: 3 },
      { actorId: "gone", updatedAt: 3 },
      { actorId: ann.actorId, updatedAt: "yesterday" },
    ],
    selected: {
      actorId: ben.actorId,
      messages: [
        { id: "m1", role: "user", text: "Hi", at: 1, authorId: "gone", secret: "x" },
        { id: "m2", role: "assistant", text: "", at: 2 },
      ],
      works: [{ id: "w1", title: "Report", status: "open", updatedAt: 2 }],
    },
    operations: [operation],
  };
  const person = { actorId: ben.actorId, displayName: "Ben", kind: "human" };
  // The unknown author `gone` gives way to Ben, whose conversation is selected, and the extra
  // `secret` field disappears. The assistant's message has no author, and its empty text is
  // allowed.
  const seen = {
    environment: { kind: "local" },
    model: null,
    contacts: 0,
    conversations: [{ actor: person, updatedAt: 3 }],
    selected: {
      actor: person,
      messages: [
        { id: "m1", role: "user", text: "Hi", at: 1, author: person },
        { id: "m2", role: "assistant", text: "", at: 2 },
      ],
      works: [{ id: "w1", title: "Report", status: "open", updatedAt: 2 }],
    },
  };
  // Strict equality compares prototypes as well, so the view is first copied into plain objects.
  assert.deepEqual(structuredClone(await open(ben, ben.actorId)), seen);
  const { actorId: _, ...shown } = operation;
  // Ann may audit the bot. The operation's unknown actor becomes null and isn't dropped like a
  // conversation, and `to` is absent because the operation names no target.
  assert.deepEqual(structuredClone(await open(ann)), { ...seen, operations: [{ ...shown, onBehalfOf: null }] });
  // Ben's call doesn't even ask the host for operations, though the answer contained some.
  assert.deepEqual(
    calls.map(([botId, , options]) => [botId, options]),
    [
      [scout.binding.botId, { actorId: ben.actorId }],
      [scout.binding.botId, { operations: true }],
    ],
  );
});

test("a desk that breaks a bound is not shown", async (context) => {
  const { ann, state, open } = await openDesk(context);
  const operation = { id: "o1", tool: "crew_dispatch", summary: "", at: 4, actorId: "a" };
  const message = { id: "m1", role: "user", text: "Hi", at: 1 };
  // Each desk has a single fault, such as 201 conversations where 200 are allowed or a text one
  // character over 16,384. Ann opens them, since operations are examined only for an auditor.
  for (const desk of [
    null,
    { conversations: Array(201).fill({ actorId: "a", updatedAt: 1 }) },
    { conversations: {} },
    { operations: [{ ...operation, tool: "shell" }] },
    { selected: { actorId: "a", messages: [{ ...message, text: "x".repeat(16_385) }] } },
    { selected: { actorId: "a", works: [{ id: "w", title: "t", status: "s", updatedAt: -1 }] } },
  ]) {
    state.desk = desk;
    // The label is cut short because some of these desks are very long.
    await assert.rejects(open(ann), { status: 502, code: "crew_desk_invalid" }, JSON.stringify(desk)?.slice(0, 80));
  }
});

test("a desk is shown only if the bot and its host stay the same meanwhile", async (context) => {
  const { sides, assistants, ann, scout, state, detach, open } = await openDesk(context);
  const { botId } = scout.binding;
  const duties = { botId, name: "Scout", duties: "More", environment: { kind: "local" }, expectedRevision: 0 };
  // The bot is updated while its desk is being fetched, so the answer belongs to an earlier
  // revision and is refused.
  state.during = () => assistants.run(ann, "bots/update", duties);
  await assert.rejects(open(), { status: 409, code: "assistant_changed" });
  // Swaps in a host that has no `desk`. The call under way ends in a conflict; the next one finds
  // the new host from the start and is told that the desk is unavailable.
  state.during = () => {
    detach();
    sides.service.attachPersonalAssistantHost({});
  };
  await assert.rejects(open(), { status: 409, code: "assistant_changed" });
  await assert.rejects(open(), { status: 503, code: "crew_desk_unavailable" });
  // Eve is turned away for not belonging to the space, although the attached host couldn't show a
  // desk anyway: authority comes before availability.
  await assert.rejects(open(sides.human("Eve")), { status: 403, code: "crew_work_denied" });
});
