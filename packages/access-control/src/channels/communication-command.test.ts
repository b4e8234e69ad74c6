import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { actorChannelId } from "../collaboration/core/ledger-writes.ts";
import { openTestCollaboration } from "../testing/test-collaboration.ts";
import { communicationCommand } from "./communication-command.ts";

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
