import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { attachServerDatabase } from "@quillmoor/storage-node/attach";
import { openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import type { ChannelChange } from "../../channels/channel-records.ts";
import { installCommunicationExtension } from "../../channels/communication-extension.ts";
import type { CommunicationPacket } from "../../commands/communication-packet.ts";
import { ActorStore } from "../../identity/actors/actor-store.ts";
import { actorChannelId, insertActorMessage } from "../../ledger/ledger-writes.ts";
import { SpaceCore } from "../../spaces/space-core.ts";
import { ScriptedEngineHost } from "../../testing/scripted-engine-host.ts";
import { openTwoSides, TestCollaboration } from "../../testing/test-collaboration.ts";
import { Collaboration } from "../collaboration.ts";
import { createRequest } from "../core/execution-requests.ts";

const NOTHING: CommunicationPacket = { result: null, changes: [], createdActors: [] };

test("a command runs in the storage, and its changes are announced here once it has committed", async (t) => {
  const { service, database, ann, ben, changes } = openPostOffice(t);
  const message = { targetActorId: ben.actorId, content: "Hello", idempotencyKey: "k1" };
  const stored: unknown[] = [];
  service.channels.onChange(() => stored.push(database.prepare("SELECT content FROM actor_messages").get()?.content));
  const { messageId } = (await service.communicate(ann, "send", message)) as { messageId: string };
  assert.equal(service.inbox(ben, 0, 10)[0]?.id, messageId);
  assert.deepEqual(changes, [{ channelId: actorChannelId(ann.actorId, ben.actorId), directory: true }]);
  assert.deepEqual(stored, ["Hello"]);
});

test("a caller who is signed out meanwhile is refused, though the command has done its work", async (t) => {
  const { service, storage, clock, ann, ben, changes } = openPostOffice(t);
  const message = { targetActorId: ben.actorId, content: "Hello", idempotencyKey: "k1" };
  const { communicate } = storage;
  t.mock.method(storage, "communicate", async (...request: Parameters<typeof communicate>) => {
    const packet = await communicate.apply(storage, request);
    clock.time = ann.expiresAt;
    return packet;
  });
  await assert.rejects(service.communicate(ann, "send", message), {
    status: 401,
    code: "actor_authentication_required",
  });
  assert.equal(changes.length, 1);
});

test("however many commands come at once, none is refused, and there is room for what the service itself asks", async (t) => {
  const { service, storage, ann, ben } = openPostOffice(t);
  const looks = Array.from({ length: 400 }, (_, index) => service.communicate(index % 2 ? ann : ben, "inbox/sync"));
  await storage.pendingAcks();
  await Promise.all(looks);
});

test("what still waits when the service closes isn't done any more", async (t) => {
  const { service, storage, ann } = openPostOffice(t);
  const communicate = t.mock.method(storage, "communicate");
  const looks = Promise.allSettled(Array.from({ length: 20 }, () => service.communicate(ann, "inbox/sync")));
  await service.close();
  const refusals = (await looks).map((look) => look.status === "rejected" && look.reason.code);
  assert.deepEqual(refusals, new Array(20).fill("actor_authentication_required"));
  assert.ok(communicate.mock.callCount() < 20);
});

for (const [what, failure, expected] of [
  ["a coded refusal", { status: 409, code: "crew_budget_exhausted" }, { status: 409, code: "crew_budget_exhausted" }],
  ["unusable input", { message: "invalid_input" }, { status: 400, code: "invalid_input" }],
  ["an unusable cursor", { message: "x", code: "invalid_inbox_cursor" }, { status: 400, code: "invalid_inbox_cursor" }],
  ["a plain code", { message: "channel_denied" }, { message: "channel_denied" }],
] as const) {
  test(`the storage's failure reaches the caller as ${what}`, async (t) => {
    const { service, storage, ann } = openPostOffice(t);
    t.mock.method(storage, "communicate", () => Promise.reject(Object.assign(new Error(), failure)));
    await assert.rejects(service.communicate(ann, "inbox"), expected);
  });
}

test("what a command does to actors counts here at once", async (t) => {
  const sides = openPostOffice(t);
  const { service, database, actors, clock, ann, ben } = sides;
  // The storage, which issues the credential, goes by the wall clock.
  clock.time = Date.now();
  const run = (method: string, params?: unknown) => service.communicate(ann, method, params);
  type Assistant = { actorId: string; configRevision: number; binding: { botId: string } };
  const { assistant } = (await run("quillmoor/personal-assistant/claim")) as { assistant: Assistant };
  const { actorId, configRevision, binding } = assistant;
  assert.equal(actors.get(actorId)?.displayName, "Personal assistant");

  const { credential } = (await run("personal-assistant/provision", {})) as { credential: { token: string } };
  const bot = actors.authenticateSession(credential.token)!;
  assert.equal(bot.actorId, actorId);
  const update = { botId: binding.botId, name: "Desk", duties: "", environment: { kind: "local" } };
  await run("quillmoor/personal-assistant/bots/update", { ...update, expectedRevision: configRevision });
  assert.equal(actors.get(actorId)?.displayName, "Desk");
  assert.equal(actors.isCurrent(bot), false);

  // An entry in a phonebook is a grant.
  const scout = sides.bot("Scout");
  const spaces = new SpaceCore(database, clock.now);
  spaces.addSpace("team", "Team", ann.actorId, true);
  for (const member of [scout, ben]) spaces.addMember("team", member.actorId, "member");
  assert.equal(actors.can(scout, ben.actorId, "message.send"), false);
  await run("quillmoor/crew/phonebook/set", { botId: scout.actorId, actorId: ben.actorId, present: true });
  assert.equal(actors.can(scout, ben.actorId, "message.send"), true);
});

test("the answer to a read of an owner's groups counts only while the owner is in them", async (t) => {
  const { service, storage, ann } = openPostOffice(t);
  const personalReadGuard = { epoch: "e1", groups: [] };
  const asked: unknown[] = [];
  t.mock.method(storage, "communicate", async ({ method, params }: { method: string; params: unknown }) => {
    asked.push([method, params]);
    if (method === "personal-assistant/check-groups") throw new Error("personal_assistant_denied");
    return { ...NOTHING, personalReadGuard };
  });
  const reading = service.communicate(ann, "quillmoor/personal-assistant/groups/list");
  await assert.rejects(reading, { message: "personal_assistant_denied" });
  assert.deepEqual(asked.at(-1), ["personal-assistant/check-groups", personalReadGuard]);
});

test("only commands on an assistant's threads say for which engine host they run", async (t) => {
  const { service, storage, ann } = openPostOffice(t);
  const communicate = t.mock.method(storage, "communicate", async () => NOTHING);
  await service.communicate(ann, "assistant-thread/list");
  await service.communicate(ann, "quillmoor/channels/list");
  assert.deepEqual(
    communicate.mock.calls.map((call) => (call.arguments as unknown[])[0]),
    [
      {
        context: ann,
        method: "assistant-thread/list",
        params: {},
        executionScope: { serverId: "server-1", hostId: "engine-host" },
      },
      { context: ann, method: "quillmoor/channels/list", params: {} },
    ],
  );
});

test("who leaves a group takes back at once what they asked for there", async (t) => {
  const sides = openPostOffice(t);
  const { service, host, ann, ben } = sides;
  const helper = await sides.boundBot("Helper");
  sides.grant(ann, helper.actorId, "execution.queue");
  const group = service.channels.createGroup(ben, "Group", [ann.actorId, helper.actorId], "k").id;
  const message = { channelId: group, targetId: group, targetKind: "channel", content: "Hello", createdAt: 1 } as const;
  const messageId = insertActorMessage(sides.database, { ...message, authorId: ann.actorId });
  const id = createRequest(sides.openCore(), ann, helper.actorId, [messageId], { mode: "queue" });
  await service.pump();
  const withdrawn = Promise.withResolvers<void>();
  host.during("cancel", withdrawn.resolve);
  await service.communicate(ann, "quillmoor/channels/group/leave", { channelId: group, clientRequestId: "k1" });
  await withdrawn.promise;
  await service.pump();
  assert.equal(service.getRequest(helper, id).state, "rejected");
});

test("the outside messaging connection reaches the storage, unless the extension takes its command", async (t) => {
  const { service, storage, actors, ann, changes } = openPostOffice(t);
  const reserved = { ...actors.get(ann.actorId)!, id: `${ann.actorId}-reserved`, enabled: false };
  const synchronize = t.mock.method(storage, "synchronizeChannels", async () => ({
    result: reserved,
    changes: [{ channelId: "group:1" }],
  }));
  installCommunicationExtension({
    synchronizeOwner: (_service, { method }) => (method === "mine" ? { result: "taken" } : undefined),
  });
  assert.equal(await service.synchronizeChannels({ method: "mine", params: {} }), "taken");
  assert.equal(synchronize.mock.callCount(), 0);
  assert.equal(await service.synchronizeChannels({ method: "reserveHuman", params: {} }), reserved);
  assert.deepEqual(actors.get(reserved.id), reserved);
  assert.deepEqual(changes, [{ channelId: "group:1" }]);
  await service.close();
  await assert.rejects(service.synchronizeChannels({ method: "mine", params: {} }), { message: "channel_sync_closed" });
});

test("a service that was given no storage opens one for itself", async (t) => {
  const server = openTestServerFile(t);
  const network = attachServerDatabase(server.location);
  const side = new TestCollaboration(network, server.clock);
  t.after(async () => {
    await side.service.close();
    side.actors.close();
    network.close();
  });
  const ann = side.human("Ann");
  const helper = await side.boundBot("Helper");
  side.grant(ann, helper.actorId, "message.send", "execution.queue");
  const message = {
    targetActorId: helper.actorId,
    content: "Hello",
    idempotencyKey: "k1",
    execution: { mode: "queue" },
  };
  const { requestId } = (await side.service.communicate(ann, "send", message)) as { requestId: string };
  await side.service.pump();
  assert.equal(side.service.getRequest(ann, requestId).state, "queued");
});

test("a service over a file of its own runs commands itself, and has nobody to deliver", async () => {
  const actors = new ActorStore(":memory:");
  const service = new Collaboration(":memory:", actors, new ScriptedEngineHost());
  const principal = { provider: "directory", subject: "ann", displayName: "Ann", expiresAt: Date.now() + 60_000 };
  const ann = actors.resolveHuman(principal)!;
  assert.deepEqual(await service.communicate(ann, "inbox", { after: 0, limit: 10 }), []);
  await assert.rejects(service.communicate(ann, "constructor"), { message: "method_not_found" });
  await assert.rejects(service.synchronizeChannels({ method: "constructor", params: {} }), {
    message: "unsupported_channel_sync_command",
  });
  await assert.rejects(service.pump(), { message: "Execution polling requires file-backed Worker storage" });
  await service.close();
});

/** Ann may write to Ben, and hears of every channel change on the network side. */
function openPostOffice(t: TestContext) {
  const sides = openTwoSides(t);
  const [ann, ben] = [sides.human("Ann"), sides.human("Ben")];
  sides.grant(ann, ben.actorId, "message.send");
  const changes: ChannelChange[] = [];
  sides.service.channels.onChange((change) => {
    changes.push(change);
  });
  return Object.assign(sides, { ann, ben, changes });
}
