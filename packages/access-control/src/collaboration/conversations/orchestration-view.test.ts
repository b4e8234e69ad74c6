/*
 * Checks what a caller sees of a thread's orchestration calls: status, delivery, and the targets
 * that the caller may read. The shared setup puts a parent and its children on a second server,
 * and its helpers record a call and then ask for it by item id. Runtime reports build up within a
 * test, so the order of the steps counts.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";

function openView() {
  const fixture = openTestCollaboration();
  const { service, host } = fixture;
  // A server without capabilities, so that the view is shown not to depend on what the threads'
  // server offers.
  host.servers.push({ serverId: "server-2", capabilities: {} });
  for (const threadId of ["parent", "child", "sibling"]) host.threadServers.set(threadId, "server-2");
  const ann = fixture.human("Ann");
  fixture.ownThread(ann, "parent");
  fixture.ownThread(ann, "child", { parentThreadId: "parent", visibility: "hidden" });
  fixture.ownThread(fixture.human("Ben"), "foreign");

  /** Accepts the tool call of an item in the parent's turn. */
  function call(itemId: string, targetThreadId: string | null, clientMessageId: string | null = null, args = {}) {
    // The item id goes into the ledger only through this key, so the thread and turn in it have to
    // be the ones that the view helper asks for.
    const toolCallKey = `parent:turn:${itemId}`;
    service.orchestration.accept({
      toolCallKey,
      arguments: args,
      delegationId: "authority",
      issuerActorId: ann.actorId,
      kind: "message",
      senderThreadId: "parent",
      targetThreadId,
      clientMessageId,
      mode: "queue",
    });
    return toolCallKey;
  }
  const view = (...itemIds: string[]) => {
    const calls = itemIds.map((itemId) => ({ turnId: "turn", itemId }));
    return service.orchestrationView(ann, "parent", calls).calls.map(({ turnId, ...shown }) => shown);
  };
  return { fixture, service, ann, call, view };
}

test("the calls of a thread on any server show their delivery and how their targets run", () => {
  const { fixture, service, ann, call, view } = openView();
  const ref = { serverId: "server-2", threadId: "child" };
  const sent = service.sendConversation(ann, { reference: ref, content: "Go", idempotencyKey: "key" });
  // The prefixed request id links the call to the request just sent, from which its delivery
  // status is read.
  const sending = call("send", "child", `actor-input:${sent.requestId}`);
  const shown = { itemId: "send", deliveryStatus: "accepted", receiverThreadIds: ["child"] };
  const expected = { ...shown, toolCallStatus: "running", childRuntimeStatus: { child: "unknown" } };
  // An item without a recorded call is left out and doesn't fail the view.
  assert.deepEqual(view("send", "unheard-of"), [expected]);

  // The result is null here as it was while the call ran, so only the state tells that it has
  // ended.
  service.orchestration.finish(sending, null, "failed");
  const report = { threadId: "child", turnId: null, state: "completed" };
  // Completed without a root turn still reads as unknown; the same report with a root turn, below,
  // is believed.
  service.orchestration.observeRuntime({ ...report, rootTurnId: null });
  assert.deepEqual(view("send"), [{ ...expected, toolCallStatus: "failed" }]);
  service.orchestration.observeRuntime({ ...report, rootTurnId: "root" });
  assert.deepEqual(view("send")[0]?.childRuntimeStatus, { child: "completed" });

  fixture.ownThread(ann, "sibling", { rootTurnId: "root", runtimeStatus: "idle" });
  // No runtime was reported for the sibling, so its status comes from its relation. The 7 is
  // dropped because it isn't a string.
  call("wait", null, null, { threadIds: ["sibling", 7] });
  assert.deepEqual(view("wait")[0]?.childRuntimeStatus, { sibling: "idle" });
});

test("targets that the caller may not read are left out, and the delivery with them", () => {
  const { service, ann, call, view } = openView();
  const ref = { serverId: "server-2", threadId: "child" };
  const { requestId } = service.sendConversation(ann, { reference: ref, content: "Go", idempotencyKey: "key" });
  // One readable thread, one of another owner, and a lone surrogate, which is no well-formed text
  // and must be left out without an error.
  call("all", null, `actor-input:${requestId}`, { threadIds: ["child", "foreign", "\ud800"] });
  const [shown] = view("all");
  // The request exists, but one visible target out of three isn't enough to show its delivery.
  assert.deepEqual([shown?.receiverThreadIds, shown?.deliveryStatus], [["child"], null]);
});

test("a view takes a hundred calls of a thread that the caller may read", () => {
  const { fixture, service, ann } = openView();
  const calls = (count: number) => Array.from({ length: count }, (_, id) => ({ turnId: "turn", itemId: `${id}` }));
  // A hundred calls is still within the limit, and unknown ones give an empty list.
  assert.deepEqual(service.orchestrationView(ann, "parent", calls(100)), { threadId: "parent", calls: [] });
  const refused = { status: 400, code: "invalid_orchestration_calls" };
  assert.throws(() => service.orchestrationView(ann, "parent", calls(101)), refused);
  const denied = { status: 403, code: "conversation_action_denied" };
  // Even an empty list is refused, since access to the thread is checked before the calls are
  // looked at.
  assert.throws(() => service.orchestrationView(fixture.human("Ben"), "parent", []), denied);
  assert.deepEqual(service.threadTopology("child"), { parentThreadId: "parent", visibility: "hidden" });
});
