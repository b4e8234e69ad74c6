/*
 * Checks the life of an assistant from its owner's side and its host's: claiming, creating,
 * updating, pausing, revoking, listing for the host and choosing a model. Each test opens its own
 * store, runs owners' commands through `assistants.run` and calls the registry directly for what
 * the host does. Two counters recur: a revision that a change must name as it was last seen, and
 * an epoch that is replaced when the assistant's life changes. People are disabled and enabled
 * again to show that rights don't carry over to the person's new context.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorRecord } from "@quillmoor/identity-core/types";
import { openTestAssistants } from "../testing/test-assistants.ts";
import type { PersonalAssistantStatus, RetiringStatus } from "./assistant-records.ts";

const denied = { message: "personal_assistant_denied", code: "personal_assistant_denied", status: 403 };
const invalid = { code: "invalid_input", status: 400 };

/**
 * A complete, valid request; the tests override single fields, so a refusal can only come from the
 * field that was changed.
 */
const desk = { name: "Desk", duties: "Keeps the desk.\n", environment: { kind: "local" }, clientRequestId: "desk" };

test("a person has one default assistant, whether they claim it or ask for the preset", () => {
  const assistants = openTestAssistants();
  const ann = assistants.fixture.human("Ann");
  assert.deepEqual(assistants.run(ann, "get"), { assistant: null, channelId: null });

  const created: ActorRecord[] = [];
  const claimed = assistants.run(ann, "claim", {}, created);
  // The binding holds a generated bot id, so only its predictable parts are compared, apart from
  // the rest.
  const { binding, ...assistant } = claimed.assistant!;
  assert.deepEqual(
    [binding.serverId, binding.owner],
    [assistants.fixture.actors.authority, { kind: "human", id: ann.actorId }],
  );
  assert.deepEqual(assistant, {
    name: "Personal assistant",
    duties: "",
    isDefault: true,
    presetId: "personal-assistant",
    cardinality: "singleton-per-human",
    paused: false,
    configRevision: 0,
    environment: { kind: "local" },
    actorId: created[0]!.id,
    state: "claimed",
    createdAt: assistants.fixture.clock.time,
    model: null,
    modelRevision: 0,
  });

  assert.deepEqual(assistants.run(ann, "claim", {}, created), claimed);
  const preset = { presetId: "personal-assistant", name: "Another name" };
  assert.deepEqual(assistants.run(ann, "bots/create", { ...preset, clientRequestId: "k" }, created), claimed);
  // Two claims and one request for the preset made a single actor. The preset's other name changed
  // nothing, since the answer equals the first claim.
  assert.equal(created.length, 1);
  assert.throws(() => assistants.run(ann, "bots/create", preset), invalid);
});

test("a repeated creation answers the first assistant, and its key serves no other one", () => {
  const assistants = openTestAssistants();
  const { actors } = assistants.fixture;
  const ann = assistants.fixture.human("Ann");
  const first = assistants.run(ann, "bots/create", desk);
  // The name is trimmed before the two requests are compared, so the spaces don't make this a
  // different request.
  assert.deepEqual(assistants.run(ann, "bots/create", { ...desk, name: " Desk " }), first);
  const reused = { code: "idempotency_key_reused", status: 409 };
  assert.throws(() => assistants.run(ann, "bots/create", { ...desk, name: "Door" }), reused);
  // Disabling and enabling Ann ends her earlier context. The key stays taken, so even an identical
  // request from her new context is refused instead of answering the old assistant.
  actors.setEnabled(ann.actorId, false, "test");
  actors.setEnabled(ann.actorId, true, "test");
  assert.throws(() => assistants.run(assistants.fixture.human("Ann"), "bots/create", desk), reused);
});

test("a person creates 32 assistants, revoked ones included, and can claim the default one all the same", () => {
  const assistants = openTestAssistants();
  const ann = assistants.fixture.human("Ann");
  const bots = Array.from({ length: 32 }, (_, index) => assistants.create(ann, `Bot ${index}`));
  // Revoking frees no place: the next creation would be the 33rd and is still refused.
  assistants.run(ann, "revoke", { botId: bots[0]!.binding.botId });
  assert.throws(() => assistants.create(ann, "One more"), { code: "assistant_limit", status: 409 });
  assistants.run(ann, "claim");
  const listed = assistants.run<{ bots: PersonalAssistantStatus[] }>(ann, "bots/list").bots;
  // 32 created assistants and the default one make 33; the default is listed first although it was
  // claimed last.
  assert.deepEqual([listed.length, listed[0]!.assistant!.isDefault], [33, true]);
});

// Each case replaces one field of `desk`. An explicit `undefined` overrides the spread value too,
// which is how the duties go missing.
for (const [why, change] of [
  ["a blank name", { name: "  " }],
  ["a name over 80 characters", { name: "x".repeat(81) }],
  ["a name of two lines", { name: "a\nb" }],
  ["a control character in the duties", { duties: "\u0000" }],
  ["no duties", { duties: undefined }],
  ["an unknown preset", { presetId: "other" }],
  ["an unknown field", { owner: "x" }],
  ["a local environment with a backend", { environment: { kind: "local", backendId: "b" } }],
  ["a backend that begins with a hyphen", { environment: { kind: "sandbox", backendId: "-b", templateId: "t" } }],
  ["a sandbox without a template", { environment: { kind: "sandbox", backendId: "b" } }],
] as const) {
  test(`an assistant is refused for ${why}`, () => {
    const assistants = openTestAssistants();
    const ann = assistants.fixture.human("Ann");
    assert.throws(() => assistants.run(ann, "bots/create", { ...desk, ...change }), invalid);
  });
}

test("an update counts for one revision, shows at once and retires every credential", () => {
  const assistants = openTestAssistants();
  const { fixture } = assistants;
  const ann = fixture.human("Ann");
  const bot = assistants.create(ann, "Desk");
  // Two credentials are handed out, so that the update must retire the earlier one as well as the
  // latest.
  const credentials = [assistants.provision(ann, bot), assistants.provision(ann, bot)];
  // Opening creates the channel whose change the update is expected to announce.
  assistants.run(ann, "open", { botId: bot.binding.botId });
  const { channelId } = assistants.run(ann, "get", { botId: bot.binding.botId });
  const announced: string[] = [];
  fixture.service.channels.onChange((change) => announced.push(change.channelId));

  const environment = { kind: "sandbox", backendId: "b-1", templateId: "T_1" };
  const params = { botId: bot.binding.botId, name: "Door", duties: "", environment, expectedRevision: 0 };
  const updated = assistants.run<RetiringStatus>(ann, "bots/update", params);
  assert.deepEqual(
    [updated.assistant!.name, updated.assistant!.configRevision, updated.assistant!.environment],
    ["Door", 1, environment],
  );
  assert.deepEqual(new Set(updated.retiredCredentials), new Set(credentials.map((context) => context.credentialId)));
  assert.deepEqual(
    credentials.map((context) => fixture.actors.isCurrent(context)),
    [false, false],
  );
  assert.deepEqual(announced, [channelId]);
  // The same request still names revision 0, but the first update moved it to 1, so a blind repeat
  // conflicts.
  assert.throws(() => assistants.run(ann, "bots/update", params), { code: "assistant_config_conflict", status: 409 });
  // Ben's request is just as outdated, yet he is denied instead of told of a conflict, so he
  // learns nothing about the revision.
  assert.throws(() => assistants.run(fixture.human("Ben"), "bots/update", params), denied);
});

test("every change of an assistant's life begins a new epoch without a credential", () => {
  const assistants = openTestAssistants();
  const ann = assistants.fixture.human("Ann");
  const { botId } = assistants.run(ann, "claim").assistant!.binding;
  const stored = () => assistants.registry.owned(ann, botId)!;
  const pause = (paused: boolean, expectedRevision: number) =>
    assistants.run<RetiringStatus>(ann, "bots/pause", { botId, paused, expectedRevision });

  const epochs = new Set([stored().epoch]);
  // Only the pauses move the revision: 0 to 1, then 1 to 2. Revoking and claiming leave it at 2,
  // which the last step therefore names, ending at 3.
  for (const change of [
    () => pause(true, 0),
    () => pause(false, 1),
    () => assistants.run(ann, "revoke"),
    () => assistants.run(ann, "claim"),
    () => assistants.run(ann, "revoke", { botId }),
    // Whoever ends a pause takes a revoked assistant back.
    () => pause(false, 2),
  ]) {
    // Gives the assistant a credential where it can have one, so that the null below is the work
    // of the change. A paused one is skipped.
    if (!assistants.registry.value(stored()).paused) assistants.registry.provision(ann, botId);
    change();
    assert.equal(stored().credentialId, null);
    epochs.add(stored().epoch);
  }
  // The first epoch and one for each of the six changes, none of them repeated.
  assert.equal(epochs.size, 7);

  assistants.registry.provision(ann, botId);
  const serving = stored();
  // Ending a pause that isn't there changes nothing: no credential is retired, and the stored row,
  // with its epoch and credential, stays equal.
  assert.equal(pause(false, 3).retiredCredentials, undefined);
  assert.deepEqual(stored(), serving);
});

test("an assistant serves its owner as they were when they claimed it", () => {
  const assistants = openTestAssistants();
  const { fixture, registry } = assistants;
  const before = fixture.human("Ann");
  const { botId } = assistants.run(before, "claim").assistant!.binding;
  assert.equal(registry.assignments().items.length, 1);
  // Nobody revokes the assistant here. Disabling and enabling its owner is enough for it to be
  // reported as revoked and paused, and to drop out of the host's list.
  fixture.actors.setEnabled(before.actorId, false, "test");
  fixture.actors.setEnabled(before.actorId, true, "test");
  const ann = fixture.human("Ann");

  assert.throws(() => assistants.run(before, "get"), denied);
  const { state, paused } = assistants.run(ann, "get").assistant!;
  assert.deepEqual([state, paused], ["revoked", true]);
  assert.deepEqual(registry.assignments(), { items: [], next: null });
  assert.throws(() => registry.provision(ann), denied);
  assert.throws(() => assistants.run(ann, "open", { botId }), denied);
  // Claiming again binds the assistant to Ann as she is now; the provisioning below must then
  // succeed where it was denied before.
  assert.equal(assistants.run(ann, "claim").assistant!.state, "claimed");
  registry.provision(ann);
});

test("the host hears page by page of the assistants that should run, with a minute's authority for their owners", () => {
  const assistants = openTestAssistants();
  const { fixture, registry } = assistants;
  // One owner more than a page of 100 holds, so that a second page is needed.
  const owners = Array.from({ length: 101 }, (_, index) => fixture.human(`Owner ${index}`));
  for (const owner of owners) assistants.run(owner, "claim");
  const all = registry.assignments().items;
  // Refuses the last assistant of the first page, the hardest place for paging.
  fixture.refused.add(all[99]!.context.actorId);

  const first = registry.assignments();
  // The page shrinks to 99 items, but `next` still names the refused assistant. Going by the last
  // item shown, or taking a short page for the end, would break the paging here.
  assert.deepEqual([first.items.length, first.next], [99, all[99]!.assistant.binding.botId]);
  const second = registry.assignments(first.next!);
  assert.deepEqual([second.items.length, second.next], [1, null]);
  const { context, assistant, epoch } = second.items[0]!;
  assert.equal(context.expiresAt, fixture.clock.time + 60_000);
  // The context handed to the host works as the owner's own for asking after the model.
  assert.deepEqual(registry.modelAuthority(context), { assistant, epoch });
});

test("a model is chosen on the revision and in the epoch that its chooser saw", () => {
  const assistants = openTestAssistants();
  const ann = assistants.fixture.human("Ann");
  assistants.run(ann, "claim");
  const { epoch } = assistants.registry.modelAuthority(ann);
  const model = { providerId: "p", modelId: "m" };
  // The defaults form a valid choice, and each call below spoils one part of it.
  const choose = (change: object) =>
    assistants.registry.setModel(ann, { model, expectedRevision: 0, epoch, ...change }).assistant;
  assert.throws(() => choose({ epoch: "older" }), denied);
  assert.throws(() => choose({ model: { ...model, more: 1 } }), invalid);
  assert.throws(() => choose({ expectedRevision: -1 }), invalid);
  // Still succeeds on revision 0, so the refused choices before it left no trace. The same choice
  // then conflicts, as the revision is now 1.
  const chosen = choose({});
  assert.deepEqual([chosen.model, chosen.modelRevision], [model, 1]);
  assert.throws(() => choose({}), { code: "assistant_model_conflict", status: 409 });
});
