import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import type { ChannelImage, ChannelMessageView } from "../channels/channel-records.ts";
import { installCommunicationExtension } from "../channels/communication-extension.ts";
import type { InboxSyncPage } from "../channels/inbox/actor-inbox-projection.ts";
import { actorChannelId } from "../ledger/ledger-writes.ts";
import { TestAssistants } from "../testing/test-assistants.ts";
import { openTestCollaboration, TestCollaboration } from "../testing/test-collaboration.ts";
import { TestCrew } from "../testing/test-crew.ts";
import { communicationCommand } from "./communication-command.ts";

type Message = Pick<ChannelMessageView, "messageId" | "sequence" | "text">;

function openCommunication() {
  const server = openTestCollaboration();
  const [ann, ben] = [server.human("Ann"), server.human("Ben")];
  server.grant(ann, ben.actorId, "message.send");
  const communicate = (context: ActorContext, method: string, params: unknown = {}) =>
    communicationCommand(server.service, server.database, { context, method, params });
  return { ...server, server, ann, ben, communicate };
}

test("a message reaches its receiver's inbox, and its channel is announced with the answer", () => {
  const { ann, ben, communicate } = openCommunication();
  const message = { targetActorId: ben.actorId, content: "Hello", idempotencyKey: "1" };
  const sent = communicate(ann, "send", message);
  const channelId = actorChannelId(ann.actorId, ben.actorId);
  assert.deepEqual(sent.changes, [{ channelId, directory: true }]);
  assert.deepEqual(communicate(ann, "send", message).changes, []);
  const inbox = communicate(ben, "inbox", { after: 0, limit: 10 }).result as { id: string; content: string }[];
  assert.deepEqual(
    inbox.map(({ content }) => content),
    ["Hello"],
  );
  assert.equal(communicate(ben, "read", { messageId: inbox[0]!.id }).result, null);
  // A first sync arrives without a cursor, but with the key.
  const page = communicate(ben, "inbox/sync", { cursor: undefined }).result as InboxSyncPage;
  assert.deepEqual(
    page.changes.map((change) => change.channelId),
    [channelId],
  );
});

test("only current and admitted actors are served, and only by methods that exist", () => {
  const { server, ann, communicate } = openCommunication();
  const refusal = (context: ActorContext, method: string, params?: unknown) => {
    try {
      return communicate(context, method, params);
    } catch (error) {
      const { message, status } = error as { message: string; status?: number };
      return [status, message];
    }
  };
  const inbox = { after: 0, limit: 1 };
  assert.deepEqual(refusal(ann, "constructor"), [undefined, "method_not_found"]);
  assert.deepEqual(refusal(ann, "inbox", { ...inbox, more: 1 }), [400, "invalid_input"]);
  assert.deepEqual(refusal({ ...ann, generation: 7 }, "inbox", inbox), [401, "actor_authentication_required"]);
  server.refused.add(ann.actorId);
  assert.deepEqual(refusal(ann, "inbox", inbox), [403, "channel_denied"]);
});

test("a group is created, written to and read by the methods that clients name", () => {
  const { ann, ben, communicate } = openCommunication();
  const run = <Result>(context: ActorContext, method: string, params: Record<string, unknown> = {}) =>
    communicate(context, `quillmoor/channels/${method}`, params).result as Result;
  const members = { memberActorIds: [ben.actorId], options: {} };
  const { id: channelId } = run<{ id: string }>(ann, "group/create", {
    title: "Plans",
    clientRequestId: "1",
    ...members,
  });
  const parts = [{ type: "text", text: "Hello" }];
  const { receipt } = run<{ receipt: Message }>(ann, "messages/send", { channelId, clientMessageId: "2", parts });
  const { messages } = run<{ messages: Message[] }>(ben, "messages/list", { channelId });
  assert.deepEqual(
    messages.map(({ messageId, text }) => [messageId, text]),
    [[receipt.messageId, "Hello"]],
  );
  assert.equal(run(ben, "read", { channelId, throughSequence: 1 }), null);
  assert.equal(run(ben, "group/sync/status", { channelId }), null);
  assert.equal(typeof communicate(ben, "channel/readable", { channelId }).result, "string");
  const { groups } = run<{ groups: { title: string }[] }>(ben, "list");
  assert.deepEqual(
    groups.map(({ title }) => title),
    ["Plans"],
  );
  for (const [method, params] of [
    ["list", { more: 1 }],
    ["list", null],
    ["list", []],
    ["people/list", { query: "" }],
    ["group/candidates/search", {}],
    ["group/create", { title: "Plans", clientRequestId: "3", memberActorIds: [], options: { unknown: true } }],
    ["messages/send", { channelId, clientMessageId: "3", parts: [...parts, ...parts] }],
    ["messages/send", { channelId, clientMessageId: "3", parts: [{ type: "image", text: "Hello" }] }],
    ["messages/send", { channelId, clientMessageId: "3", parts: [{ ...parts[0], more: 1 }] }],
    ["attachments/send", { channelId, clientMessageId: "3", name: "a", type: "text/plain", base64: "YQ" }],
  ] as const) {
    assert.throws(() => communicate(ann, `quillmoor/channels/${method}`, params), {
      status: 400,
      code: "invalid_input",
    });
  }
});

test("a picture and a file come back as they were sent", () => {
  const { ann, ben, communicate } = openCommunication();
  const run = <Result>(method: string, params: unknown) => communicate(ann, method, params).result as Result;
  const group = { title: "Files", clientRequestId: "1", memberActorIds: [ben.actorId] };
  const { id: channelId } = run<{ id: string }>("quillmoor/channels/group/create", group);
  const bytes = Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a);
  const picture = { channelId, clientMessageId: "2", type: "image/png", bytes };
  const send = (name: string, params: object) => run<{ receipt: Message }>(name, params).receipt;
  const image = { channelId, sequence: send("channel/image/send", picture).sequence };
  assert.deepEqual(run<ChannelImage>("channel/image", image).bytes, bytes);
  const base64 = Buffer.from(bytes).toString("base64");
  assert.deepEqual(run("quillmoor/channels/attachments/get", image), { name: "image", type: "image/png", base64 });
  const file = { name: "a.txt", type: "text/plain", base64: "" };
  const sent = send("quillmoor/channels/attachments/send", { channelId, clientMessageId: "3", ...file });
  const stored = run("quillmoor/channels/attachments/get", { channelId, sequence: sent.sequence });
  assert.deepEqual(stored, file);
  for (const wrong of [{ type: "image/jpeg" }, { type: undefined, bytes: "no bytes" }]) {
    assert.throws(() => run("channel/image/send", { ...picture, ...wrong, clientMessageId: "4" }), {
      message: "invalid_input",
    });
  }
});

test("what the network side has to publish travels beside the result", () => {
  const { ann, communicate } = openCommunication();
  const assistant = (name: string, params = {}) => communicate(ann, `quillmoor/personal-assistant/${name}`, params);
  const claimed = assistant("claim");
  const [actor] = claimed.createdActors;
  assert.ok(actor);
  const provisioned = communicate(ann, "personal-assistant/provision");
  const { token, credentialId } = (provisioned.result as { credential: { token: string; credentialId: string } })
    .credential;
  const { createdCredential } = provisioned;
  assert.deepEqual([createdCredential?.id, createdCredential?.actor_id], [credentialId, actor.id]);
  assert.ok(!JSON.stringify(createdCredential).includes(token));
  const { binding } = (claimed.result as { assistant: { binding: { botId: string } } }).assistant;
  const pause = { botId: binding.botId, paused: true, expectedRevision: 0 };
  const paused = assistant("bots/pause", pause);
  assert.deepEqual(paused.retiredCredentials, [credentialId]);
  assert.ok(!Object.hasOwn(paused.result as object, "retiredCredentials"));
  assert.ok(!Object.hasOwn(assistant("bots/pause", { ...pause, expectedRevision: 1 }), "retiredCredentials"));
});

test("whoever only reads doesn't wait for another connection that writes", (t) => {
  const file = openTestServerFile(t);
  const crew = new TestCrew(new TestCollaboration(file, file.clock));
  const { fixture } = crew;
  const [ann, ben] = [fixture.human("Ann"), fixture.human("Ben")];
  const assistants = new TestAssistants(fixture);
  const assistant = assistants.create(ann, "Scout");
  const { botId } = assistant.binding;
  const bot = assistants.provision(ann, assistant);
  crew.space("Office", ann, [ben, bot]);
  const { workId } = crew.dispatch(ann, bot);
  const channelId = fixture.service.createChannelGroup(ann, "Plans", [ben.actorId], "1").id;
  const attachment = { name: "a.txt", type: "text/plain", bytes: new Uint8Array([1]) };
  const { sequence } = fixture.service.sendAttachment(ann, channelId, "2", attachment);
  const [own] = fixture.service.messages(bot, ann.actorId, 0, 1);

  file.connect().database.exec("BEGIN IMMEDIATE");
  const page = { query: "a", limit: 5 };
  for (const [context, method, params] of [
    [ann, "inbox", { after: 0, limit: 5 }],
    [ann, "messages", { peerActorId: bot.actorId, after: 0, limit: 5 }],
    [ann, "quillmoor/channels/list", {}],
    [ann, "quillmoor/channels/people/list", {}],
    [ann, "quillmoor/channels/group/get", { channelId }],
    [ann, "quillmoor/channels/group/members/list", { channelId }],
    [ann, "quillmoor/channels/group/candidates/search", { query: "", channelId }],
    [ann, "quillmoor/channels/group/sync/status", { channelId }],
    [ann, "channel/readable", { channelId }],
    [ann, "quillmoor/channels/delivery/get", { channelId, clientMessageId: "2" }],
    [ann, "quillmoor/channels/messages/list", { channelId }],
    [ann, "quillmoor/channels/messages/around", { channelId, sequence }],
    [ann, "quillmoor/channels/messages/search", { channelId, ...page }],
    [ann, "quillmoor/channels/search", page],
    [ann, "quillmoor/channels/sync", { channelId }],
    [ann, "quillmoor/channels/attachments/read", { channelId, sequence, offset: 0 }],
    [ann, "quillmoor/channels/attachments/get", { channelId, sequence }],
    [ann, "channel/image", { channelId, sequence }],
    [ann, "quillmoor/crew/teams", {}],
    [ann, "quillmoor/crew/phonebook/list", { botId: bot.actorId }],
    [ann, "quillmoor/crew/work/get", { workId }],
    [bot, "quillmoor/crew/work/list", {}],
    [bot, "quillmoor/crew/work/replies", { after: 0 }],
    [bot, "quillmoor/crew/work/attachment", { workId }],
    [ann, "quillmoor/crew/work/inbox", {}],
    [ann, "crew/desk-authority", { actorId: bot.actorId }],
    [ann, "personal-assistant/model-authority", { botId }],
    [bot, "personal-assistant/read-authority", {}],
    [bot, "personal-assistant/own-messages", { after: 0 }],
    [bot, "personal-assistant/attachment", { messageId: own!.id }],
  ] as const) {
    const read = () => communicationCommand(fixture.service, fixture.database, { context, method, params });
    assert.doesNotThrow(read, method);
  }
});

test("an extension may take any command over but those of assistant threads", () => {
  const { ann, ben, communicate } = openCommunication();
  const asked: string[] = [];
  const guard = { epoch: "1", groups: [] };
  installCommunicationExtension({
    command: (_service, _database, _assistants, _context, method) => {
      asked.push(method);
      return method === "quillmoor/extra" && { result: null, personalReadGuard: guard };
    },
  });
  assert.deepEqual(communicate(ann, "quillmoor/extra"), {
    result: null,
    changes: [],
    createdActors: [],
    personalReadGuard: guard,
  });
  communicate(ben, "quillmoor/channels/list");
  assert.throws(() => communicate(ann, "assistant-thread/unknown"), {
    message: "unknown_assistant_thread_storage_operation",
  });
  assert.deepEqual(asked, ["quillmoor/extra", "quillmoor/channels/list"]);
});
