import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { PersonalAssistantStatus, ProvisionedAssistant } from "../../assistants/assistant-records.ts";
import { openTwoSides } from "../../testing/test-collaboration.ts";
import type { AssistantThreads, PersonalAssistantHost } from "../core/attached-parts.ts";

type Status = PersonalAssistantStatus & { readonly runtime: unknown };

const changed = { status: 409, code: "assistant_changed" };

function openAssistants(context: Parameters<typeof openTwoSides>[0]) {
  const sides = openTwoSides(context);
  // By which the storage goes.
  sides.clock.time = Date.now();
  const ann = sides.human("Ann");
  const run = <Result = Status>(method: string, params: unknown = {}, caller: ActorContext = ann) =>
    sides.service.personalAssistant(caller, `quillmoor/personal-assistant/${method}`, params) as Promise<Result>;
  return { sides, ann, run };
}

test("an owner's assistant is claimed, run and given up, and its host hears of it", async (context) => {
  const { sides, ann, run } = openAssistants(context);
  assert.deepEqual(await run("get"), { assistant: null, channelId: null, runtime: { phase: "stopped" } });
  const woken: (string | undefined)[] = [];
  const host: PersonalAssistantHost = {
    state: (botId) => ({ phase: "running", botId }),
    wake: (botId) => woken.push(botId),
  };
  const invalidated: unknown[] = [];
  const threads = { invalidate: (...args: unknown[]) => invalidated.push(args), command: () => "done" };
  const detach = sides.service.attachPersonalAssistantHost(host);
  sides.service.attachAssistantThreads(threads as unknown as AssistantThreads);

  await run("retry");
  const claimed = await run("claim");
  const { botId } = claimed.assistant!.binding;
  assert.deepEqual(claimed.runtime, { phase: "running", botId });
  await run("get");
  const revoked = await run("revoke");
  assert.deepEqual([revoked.runtime, woken], [{ phase: "stopped" }, [undefined, botId, botId]]);
  assert.deepEqual(invalidated, [[undefined, ann.actorId, botId]]);
  assert.equal(await run("threads/profiles"), "done");

  await run("claim");
  detach();
  const { bots } = await run<{ bots: Status[] }>("bots/list");
  assert.deepEqual(
    bots.map(({ runtime }) => runtime),
    [{ phase: "unavailable" }],
  );
  await assert.rejects(run("provision"), { status: 404, code: "method_not_found" });
});

test("an assistant gets only an environment that its host has", async (context) => {
  const { sides, run } = openAssistants(context);
  const bot = { name: "Scout", duties: "", clientRequestId: "r1" };
  const sandbox = { kind: "sandbox", backendId: "box", templateId: "t" };
  await assert.rejects(run("bots/create", bot), { status: 400, code: "invalid_input" });
  await assert.rejects(run("bots/create", { ...bot, environment: sandbox }), {
    status: 503,
    code: "assistant_environment_unavailable",
  });
  assert.deepEqual(await run("environments"), { local: true, templates: [] });

  const asked: unknown[] = [];
  const detach = sides.service.attachPersonalAssistantHost({
    validateEnvironment: (environment) => {
      asked.push(environment);
    },
  });
  await run("bots/create", { presetId: "personal-assistant", clientRequestId: "r0" });
  const { assistant } = await run("bots/create", { ...bot, environment: sandbox });
  assert.deepEqual([asked, assistant!.environment], [[{ kind: "local" }, sandbox], sandbox]);

  detach();
  const detachNext = sides.service.attachPersonalAssistantHost({
    validateEnvironment: () => detachNext(),
  });
  await assert.rejects(run("bots/create", { ...bot, environment: sandbox, clientRequestId: "r2" }), changed);
  assert.equal((await run<{ bots: unknown[] }>("bots/list")).bots.length, 2);
});

test("what a host answers about an assistant counts only for the life that it was asked about", async (context) => {
  const { sides, run } = openAssistants(context);
  const { assistant } = await run("claim");
  const { botId, assignmentId } = assistant!.binding;
  const request = { botId, assignmentId, action: "search", query: "tea" };
  const selection = { model: { providerId: "p", modelId: "m" }, expectedRevision: 0 };
  await assert.rejects(run("memory", request), { status: 503, code: "assistant_memory_unavailable" });
  await assert.rejects(run("model/set", selection), { status: 503, code: "assistant_models_unavailable" });
  assert.deepEqual(await run("models"), { models: [], available: false });

  let meanwhile = async (): Promise<unknown> => undefined;
  sides.service.attachPersonalAssistantHost({
    memory: async (_botId, _epoch, params) => {
      await meanwhile();
      return params;
    },
    validateModel: () => meanwhile(),
  });
  assert.deepEqual(await run("memory", request), { action: "search", query: "tea" });
  await assert.rejects(run("memory", { ...request, assignmentId: "another" }), changed);
  await assert.rejects(run("memory", { ...request, botId: "another" }), changed);
  assert.deepEqual((await run("model/set", selection)).runtime, { phase: "starting" });

  meanwhile = async () => {
    await run("revoke");
    await run("claim");
  };
  await assert.rejects(run("memory", request), changed);
  await assert.rejects(run("model/set", { ...selection, expectedRevision: 1 }), { status: 403 });
});

test("the host learns which assistants to run, and gets their credentials", async (context) => {
  const { sides, ann, run } = openAssistants(context);
  const { assistant } = await run("claim");
  const page = (await sides.service.personalAssistantAssignments()) as { items: { assistant: unknown }[] };
  assert.equal(page.items.length, 1);
  const provisioned = (await sides.service.provisionPersonalAssistant(ann)) as ProvisionedAssistant;
  const bot = sides.actors.authenticateSession(provisioned.credential.token)!;
  assert.equal(bot.actorId, assistant!.actorId);
  assert.deepEqual(await run("groups/list", {}, bot), { groups: [] });
  assert.deepEqual(await sides.service.assistantAdmissions(), []);
  await sides.service.close();
  await assert.rejects(sides.service.personalAssistantAssignments(), { message: "Personal assistant Host closed" });
});
