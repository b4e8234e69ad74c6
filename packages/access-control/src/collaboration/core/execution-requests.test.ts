/*
 * Checks the way from an execution intent to a stored request and on to the binding for the engine
 * host. Most tests start from `openOffice`, where Ann holds `execution.queue` for the bound bot
 * Helper, and call `createRequest` directly on a core. Messages are written straight into the
 * ledger, so a test can choose author and target freely.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { actorChannelId, insertActorMessage } from "../../ledger/ledger-writes.ts";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";
import { createRequest, executionBinding, executionIntent } from "./execution-requests.ts";
import { request } from "./request-lookups.ts";

test("an intent is to queue, or to steer into a named turn", () => {
  assert.deepEqual(executionIntent({ mode: "queue" }), { mode: "queue" });
  assert.deepEqual(executionIntent({ mode: "steer", expectedTurnId: "t1" }), { mode: "steer", expectedTurnId: "t1" });
  // Each intent breaks one rule. A steer without a turn gets its code from `text`, the others from
  // the body, the field names, the mode or the turn that queueing forbids.
  for (const [intent, code] of [
    [[], "invalid_body"],
    [{ mode: "queue", more: 1 }, "unexpected_field"],
    [{ mode: "run" }, "invalid_execution_mode"],
    [{ mode: "queue", expectedTurnId: "t1" }, "unexpected_turn"],
    [{ mode: "steer" }, "invalid_field"],
  ] as const) {
    assert.throws(() => executionIntent(intent), { status: 400, code });
  }
});

test("a request keeps what it was allowed by, and its inputs in their order", async () => {
  const { core, ann, helper, say } = await openOffice();
  // Handed over newest first, so that inputs sorted by age instead of by position would fail the
  // comparison below.
  const messageIds = [say(ann, helper, "first"), say(helper, ann, "second")].toReversed();
  const id = createRequest(core, ann, helper.actorId, messageIds, { mode: "queue" });
  const row = request(core, id)!;
  assert.deepEqual(
    [row.state, row.requester_id, row.target_generation, row.binding_epoch, row.thread_id, row.host_id, row.server_id],
    ["accepted", ann.actorId, 1, 1, "thread-of-Helper", "engine-host", null],
  );
  const inputs = core.sql("SELECT message_id FROM actor_execution_inputs ORDER BY position").all();
  assert.deepEqual(
    inputs.map((input) => input.message_id),
    messageIds,
  );
});

test("a request is refused without a right, a binding, or messages that both sides know", async () => {
  const fixture = await openOffice();
  const { core, ann, helper, say } = fixture;
  const ben = fixture.human("Ben");
  const known = say(ann, helper, "known");
  // Ben wrote it to Helper, so Ann is neither its author nor its target.
  const strange = say(ben, helper, "strange");
  const unbound = fixture.bot("Unbound");
  // The right is checked before the binding: without this grant the refusal would be 403 and not
  // `session_not_bound`.
  fixture.grant(ann, unbound.actorId, "execution.queue");
  const attempt = (caller: ActorContext, target: ActorContext, messageIds: string[]) => () =>
    createRequest(core, caller, target.actorId, messageIds, { mode: "queue" });
  // One more than `MAX_INPUTS`. None of these messages exists, but the count is checked before any
  // is read, so the code is `invalid_inputs`.
  const many = Array.from({ length: 33 }, (_, index) => `message-${index}`);

  // A single message that fails refuses the whole request, as `known` beside `strange` shows. A
  // missing message gets the same answer as a foreign one.
  for (const [refused, status, code] of [
    [attempt(ben, helper, [strange]), 403, "actor_action_denied"],
    [attempt(ann, unbound, [known]), 409, "session_not_bound"],
    [attempt(ann, helper, []), 400, "invalid_inputs"],
    [attempt(ann, helper, many), 400, "invalid_inputs"],
    [attempt(ann, helper, [known, known]), 400, "invalid_inputs"],
    [attempt(ann, helper, [known, strange]), 403, "input_not_visible"],
    [attempt(ann, helper, ["missing"]), 403, "input_not_visible"],
  ] as const) {
    assert.throws(refused, { status, code });
  }
});

test("messages of a group are an input only between its members, whose epochs are kept", async () => {
  const fixture = await openOffice();
  const { core, ann, helper } = fixture;
  const ben = fixture.human("Ben");
  // With this grant Ben passes the action check, so his refusal below can only come from the group
  // he is not in.
  fixture.grant(ben, helper.actorId, "execution.queue");
  const group = core.channels.createGroup(ann, "Group", [helper.actorId], "key").id;
  const messageId = insertActorMessage(core.database, {
    channelId: group,
    authorId: ann.actorId,
    targetId: group,
    targetKind: "channel",
    content: "for all",
    createdAt: core.now(),
  });
  const id = createRequest(core, ann, helper.actorId, [messageId], { mode: "queue" });
  // The epochs stored with the request are those the channels report for both members.
  const fence = core.sql("SELECT * FROM actor_channel_execution_membership WHERE request_id = ?").get(id);
  assert.equal(fence?.requester_epoch, core.channels.memberEpoch(group, ann.actorId));
  assert.equal(fence?.target_epoch, core.channels.memberEpoch(group, helper.actorId));
  assert.throws(() => createRequest(core, ben, helper.actorId, [messageId], { mode: "queue" }), {
    code: "input_not_visible",
  });
});

test("the engine host is told where a request runs", async () => {
  const { core, host, ann, helper, say } = await openOffice();
  const id = createRequest(core, ann, helper.actorId, [say(ann, helper, "hello")], { mode: "queue" });
  const row = request(core, id)!;
  const binding = {
    actorId: helper.actorId,
    hostId: "local-codex",
    threadId: "thread-of-Helper",
    epoch: 1,
    mode: "queue",
  };
  // A row for an actor that names no host falls back to the legacy host id.
  assert.deepEqual(executionBinding(core, { ...row, host_id: null }), binding);
  const conversation = { ...row, target_kind: "conversation", server_id: "server-1", host_id: null } as const;
  // For a conversation the row's own host is not consulted: the host is found from the server id,
  // and here it is the engine host itself.
  assert.deepEqual(executionBinding(core, conversation), { ...binding, hostId: host.hostId, serverId: "server-1" });
  // Changes the same host object that the core uses, so the next binding already follows the new
  // answer.
  Object.assign(host, { hostForServer: () => "host-of-server-1" });
  assert.equal(executionBinding(core, conversation).hostId, "host-of-server-1");
});

/** Ann, who may set her bound bot Helper to work. */
async function openOffice() {
  // Helper must be bound before a request is made, since an unbound target is refused.
  const fixture = openTestCollaboration();
  const ann = fixture.human("Ann");
  const helper = await fixture.boundBot("Helper");
  fixture.grant(ann, helper.actorId, "execution.queue");
  const core = fixture.openCore();
  const say = (author: ActorContext, target: ActorContext, content: string) =>
    insertActorMessage(core.database, {
      channelId: actorChannelId(author.actorId, target.actorId),
      authorId: author.actorId,
      targetId: target.actorId,
      targetKind: "actor",
      content,
      createdAt: core.now(),
    });
  return Object.assign(fixture, { ann, helper, core, say });
}
