/*
 * Plays the part of a running turn that calls conversation tools through the service. The first
 * test follows one message from reading the target, through the send, to its queued delivery. The
 * second varies the thread, the turn, the explicit authority id and the actor's standing, and
 * tells the outcomes apart by their error codes.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { inputIdOf } from "../../ledger/input-origins.ts";
import type { SendResult } from "../../ledger/sends.ts";
import { openTwoSides } from "../../testing/test-collaboration.ts";
import { openTestDelegation, TestDelegation } from "../../testing/test-delegation.ts";

test("a turn reads a conversation, writes to it and follows the delivery, in its person's name", async (context) => {
  const sides = openTwoSides(context);
  const { service, host } = sides;
  const world = new TestDelegation(sides);
  const target = sides.ownThread(world.ann, "target");
  const { id } = world.delegate("source");
  const use = (name: string, args: object) => service.tool("source", "turn", name, args);

  const read = await use("read_thread", { reference: target, cursor: "next" });
  assert.deepEqual(read, { ref: target, externalContext: true, history: { turns: ["A page of target"] } });
  const message = { reference: target, message: "Tea?", idempotencyKey: "key" };
  const { requestId } = (await use("send_message_to_thread", message)) as SendResult;
  // The message counts as an agent's input and keeps both the authority it was sent under and the
  // conversation it came from.
  const origin = service.inputOrigin("target", inputIdOf(requestId!))!;
  const source = { serverId: host.serverId, threadId: "source" };
  assert.deepEqual([origin.kind, origin.delegationId, origin.senderConversation], ["agent", id, source]);

  // Joins the pass that the send has started.
  await service.pump();
  assert.match(host.inputs.get(requestId!)!.text, /Tea\?/);
  const delivery = (await use("get_thread_delivery", { requestId })) as { state: string };
  assert.equal(delivery.state, "queued");

  // The new key matters: the old one is already taken by the first send.
  const toItself = { ...message, reference: source, idempotencyKey: "other" };
  await assert.rejects(use("send_message_to_thread", toItself), { status: 409, code: "self_delivery_denied" });
  await assert.rejects(use("close_thread", {}), { status: 400, code: "unknown_conversation_tool" });
});

test("tools work under an authority of their own thread only, for as long as it holds", async () => {
  const world = openTestDelegation();
  const { service, actors } = world.fixture;
  const { id } = world.delegate("source");
  const use = (threadId: string, turnId: string, delegationId?: string) =>
    service.tool(threadId, turnId, "get_thread_delivery", { requestId: "none" }, delegationId);
  // No request is called "none", so a 404 shows that the authority check was passed and the lookup
  // was reached.
  const allowed = { status: 404, code: "missing" };
  const required = { status: 403, code: "execution_delegation_required" };
  await assert.rejects(use("source", "turn"), allowed);
  // This turn has no authority recorded, but with an explicit id just the authority's thread is
  // compared.
  await assert.rejects(use("source", "another", id), allowed);
  await assert.rejects(use("source", "another"), required);
  // The id exists but belongs to "source", so here it counts as absent.
  await assert.rejects(use("elsewhere", "turn", id), required);
  // The authority stays stored. It is found and then fails validation, hence "revoked" and not
  // "required".
  actors.setEnabled(world.ann.actorId, false, "test");
  await assert.rejects(use("source", "turn"), { status: 403, code: "execution_delegation_revoked" });
});
