/*
 * Stores a request that quotes a group's message and a direct one, then reads it as its target,
 * its requester and an outsider. Access must follow the reader's own membership of the group.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { insertActorMessage } from "../../ledger/ledger-writes.ts";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";
import { createRequest } from "./execution-requests.ts";

test("a request is seen by both sides, while they are in the groups that it quotes", async () => {
  const office = openTestCollaboration();
  const { service, database, clock } = office;
  const [olga, ann] = [office.human("Olga"), office.human("Ann")];
  const helper = await office.boundBot("Helper");
  office.grant(ann, helper.actorId, "message.send", "execution.queue");
  const group = service.channels.createGroup(olga, "Group", [ann.actorId, helper.actorId], "key").id;
  const message = { channelId: group, targetId: group, targetKind: "channel", createdAt: clock.time } as const;
  const quoted = insertActorMessage(database, { ...message, authorId: ann.actorId, content: "For all" });
  const direct = service.send(ann, { targetActorId: helper.actorId, content: "For you", idempotencyKey: "k1" });
  // The ids are in descending order, so a result sorted by id would not match the order of the
  // request.
  const messageIds = [quoted, direct.messageId!].toSorted().toReversed();
  const id = createRequest(office.openCore(), ann, helper.actorId, messageIds, { mode: "queue" });

  const { state, reconciliation, messageIds: inputs } = service.getRequest(helper, id);
  assert.deepEqual([state, reconciliation, inputs], ["accepted", { state: "ready" }, messageIds]);
  const missing = { status: 404, code: "missing" };
  // Olga made the group and is in it, but she is neither requester nor target.
  assert.throws(() => service.getRequest(olga, id), missing);
  service.channels.leave(ann, group, clock.time);
  assert.throws(() => service.getRequest(ann, id), missing);
  // Ann's leaving costs only Ann the view; the bot is still a member.
  assert.equal(service.getRequest(helper, id).id, id);
});
