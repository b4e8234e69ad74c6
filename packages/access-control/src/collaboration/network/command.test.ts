/*
 * Drives `service.command` with bodies as a client would send them. One test follows a request
 * from its sending to its cancellation, with the delivery pass run in between. Another compares
 * the calls that reach the host with the arguments given, and the last sends malformed bodies and
 * expects the host to stay untouched. The latter two use the smaller fixture from `openClient`.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { SendResult } from "../../ledger/sends.ts";
import { openTestCollaboration, openTwoSides } from "../../testing/test-collaboration.ts";
import type { ExecutionRequestView } from "../core/request-lookups.ts";

test("a client sends into a conversation, follows the delivery and withdraws the request", async (context) => {
  const sides = openTwoSides(context);
  const { service, host } = sides;
  const ann = sides.human("Ann");
  const run = (action: string, args: object = {}) => service.command(ann, { action, ...args });
  const { reference } = (await run("reference", { threadId: "thread" })) as { reference: string };
  // The client gets the reference in encoded form and passes it back unchanged in the actions that
  // follow.
  assert.equal(reference, encodeConversationRef({ serverId: host.serverId, threadId: "thread" }));

  const { requestId } = (await run("send", { reference, content: "Tea?", idempotencyKey: "key" })) as SendResult;
  // Joins the pass that the send has started.
  await service.pump();
  // Once the pass has ended, the host holds the request but hasn't begun with it, which is what
  // lets the cancel below succeed.
  assert.equal(((await run("delivery", { requestId })) as ExecutionRequestView).state, "queued");
  const lookup = (await run("lookup", { reference, idempotencyKey: "key" })) as { receipt: object };
  assert.partialDeepStrictEqual(lookup.receipt, { requestId, deliveryState: "queued" });
  // With `metadataOnly` the delivery action answers the same receipt as the lookup by idempotency
  // key. Without it, as above, it answers the request itself.
  const receipt = await run("delivery", { reference, requestId, metadataOnly: true });
  assert.deepEqual(receipt, lookup.receipt);

  assert.deepEqual(await run("cancel", { requestId }), { cancelled: true });
  assert.equal(service.getRequest(ann, requestId!).state, "cancelled");
});

test("a client reads pages, listings and suggestions", async () => {
  const { service, host, human } = openClient();
  const run = (action: string, args: object = {}) => service.command(human, { action, ...args });
  const { serverId } = host;
  const reference = { serverId, threadId: "thread" };
  // A reference may also be given as an object. With neither a cursor nor a tail this becomes a
  // plain read from the start.
  await run("read", { reference });
  await run("read", { reference, bounded: true, tail: 2 });
  await run("discover", { cursor: null });
  // `limit` and `sourceThreadId` travel to the host together as one suggestions object; the plain
  // listing above passes undefined in its place.
  await run("discover", { search: "tea", suggestions: true, limit: 20, sourceThreadId: "thread" });
  await run("discover", { metadataOnly: true, serverId, cwd: "/srv", cursor: null });
  // Calls are compared in order and with their defaults filled in: a missing search arrives as an
  // empty string and a missing `includeTitle` as false.
  assert.deepEqual(
    host.calls.map(({ member, args }) => [member, ...args]),
    [
      ["read", reference, null],
      ["readTail", reference, 2],
      ["discover", "", null, undefined],
      ["discover", "tea", null, { limit: 20, sourceThreadId: "thread" }],
      ["discoverMetadata", { serverId, cursor: null, includeTitle: false, cwd: "/srv" }],
    ],
  );
});

function openClient() {
  const fixture = openTestCollaboration();
  return { service: fixture.service, host: fixture.host, human: fixture.human("Ann") };
}

test("arguments are refused before anything is asked of the host", async () => {
  const { service, host, human } = openClient();
  const reference = { serverId: host.serverId, threadId: "thread" };
  // This body and the next are valid as they stand, so a row that spreads one of them fails only
  // through the field it changes or adds.
  const listing = { action: "discover", metadataOnly: true, serverId: host.serverId };
  const suggestions = { action: "discover", suggestions: true, limit: 5 };
  // `constructor` is a property that plain objects inherit, so its row proves that only listed
  // actions are found. Other rows sit just past a bound, such as a limit of 21 where 20 is
  // allowed, or a key of 129 characters where 128 are.
  for (const [code, body] of [
    ["unknown_collaboration_action", {}],
    ["unknown_collaboration_action", { action: "constructor" }],
    ["unexpected_field", { action: "servers", extra: 1 }],
    ["unexpected_field", { ...listing, metadataOnly: false }],
    ["invalid_field", { ...listing, includeTitle: 1 }],
    ["absolute_cwd_required", { ...listing, cwd: "here" }],
    ["absolute_cwd_required", { ...listing, cwd: "/a\nb" }],
    ["invalid_field", { ...suggestions, limit: 21 }],
    ["invalid_field", { ...suggestions, cursor: "next" }],
    ["invalid_field", { ...suggestions, suggestions: false }],
    ["invalid_field", { action: "discover", limit: 5 }],
    ["invalid_tail", { action: "read", reference, tail: "3" }],
    ["invalid_field", { action: "read", reference, cursor: null }],
    ["invalid_field", { action: "lookup", reference, idempotencyKey: "k".repeat(129) }],
  ] as const) {
    // The body serves as the assertion message, which tells the failing row apart from others with
    // the same code.
    await assert.rejects(service.command(human, body), { status: 400, code }, JSON.stringify(body));
  }
  // Checked once after the loop, so a call made by any of the rows would show up here.
  assert.deepEqual(host.calls, []);
});
