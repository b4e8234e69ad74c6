/*
 * Checks when a stored request may still be handed to the engine. `openOffice` sets up a
 * requester, a bound bot and a group; a test then stores a request, sees that it is open, changes
 * one circumstance and asks the service again. Requests come about in three ways: through `send`,
 * over a group's message, and as a row for a conversation. The last two take different paths
 * through the authorization, so they have their own tests.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { type InputOrigin, inputIdOf } from "../../ledger/input-origins.ts";
import { insertActorMessage, insertExecutionRequest } from "../../ledger/ledger-writes.ts";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";
import type { AssistantThreads } from "./attached-parts.ts";
import { createRequest } from "./execution-requests.ts";

const THREAD = "thread-of-Helper";

test("the engine may claim just the input that was asked for", async () => {
  const { service, host, ann, ask } = await openOffice();
  const id = ask({ mode: "steer", expectedTurnId: "turn-1" });
  // Claims the input exactly as it was asked for, except for what `change` overrides.
  const claim = (change: object = {}) => {
    const asked = { thread: THREAD, id: inputIdOf(id), mode: "steer", turn: "turn-1", server: host.serverId };
    const { thread, id: inputId, mode, turn, server } = { ...asked, ...change };
    return service.authorizeInput(thread, inputId, mode, turn, server);
  };
  assert.equal(claim(), true);
  assert.equal(service.inputMode(inputIdOf(id)), "steer");
  // One detail is wrong at a time, so a check that went missing would show up by itself. The id
  // made from "missing" has the form of a request's input but no row behind it, which must refuse;
  // an id of another form is let through, as below.
  for (const change of [
    { thread: "other" },
    { id: inputIdOf("missing") },
    { mode: "queue" },
    { turn: "turn-2" },
    { server: "server-2" },
  ]) {
    assert.equal(claim(change), false, JSON.stringify(change));
  }
  // Inputs of the engine's own users are none of this service's business.
  assert.equal(claim({ id: "typed-by-hand" }), true);
  // The same foreign id that may be claimed has no mode, because no request stands behind it.
  assert.equal(service.inputMode("typed-by-hand"), null);
  // Cancelling puts the request in a final state, so it can be neither claimed nor looked up,
  // although all its rights still hold.
  await service.cancel(ann, id, () => {});
  assert.equal(claim(), false);
  assert.equal(service.inputMode(inputIdOf(id)), null);
});

type Office = Awaited<ReturnType<typeof openOffice>>;

/**
 * Each entry breaks one condition of a request that held until then. The last but one leaves both
 * actors members of the group, as before; only the epoch of the membership tells the difference.
 */
const revocations: [what: string, revoke: (office: Office) => unknown][] = [
  ["its requester lost the right", ({ revoke, ann, helper }) => revoke(ann, helper.actorId, "execution.queue")],
  ["its requester was disabled", ({ actors, ann }) => actors.setEnabled(ann.actorId, false, "test")],
  ["its target was disabled", ({ actors, helper }) => actors.setEnabled(helper.actorId, false, "test")],
  ["its requester is no longer admitted", ({ refused, ann }) => refused.add(ann.actorId)],
  ["its target is no longer admitted", ({ refused, helper }) => refused.add(helper.actorId)],
  ["its target moved to another thread", ({ service, helper }) => service.bind(helper.actorId, "other", 1, () => {})],
  ["its requester left the group", ({ service, ann, group }) => service.channels.leave(ann, group, 1)],
  ["its target left the group", ({ service, helper, group }) => service.channels.leave(helper, group, 1)],
  ["the group was dissolved", ({ service, olga, group }) => service.channels.dissolve(olga, group, 1, 1)],
  [
    "its target left the group and came back",
    ({ service, olga, helper, group }) => {
      service.channels.setMember(olga, group, helper.actorId, false);
      service.channels.setMember(olga, group, helper.actorId, true);
    },
  ],
  ["the service closes", ({ service }) => service.close()],
];

for (const [what, revoke] of revocations) {
  test(`a request over a group's message is over when ${what}`, async () => {
    const office = await openOffice();
    const inputId = inputIdOf(office.askInGroup());
    // Without this check, a request that was refused from the start would pass the test for the
    // wrong reason.
    assert.equal(office.service.inputMode(inputId), "queue");
    // Binding to another thread is asynchronous, so the new binding is stored only once this has
    // been awaited.
    await revoke(office);
    assert.equal(office.service.inputMode(inputId), null);
  });
}

test("a request to a conversation lives as long as its requester's sign-in and rights", async () => {
  const office = await openOffice();
  const { service, actors, clock, ann, revoke } = office;
  const ben = office.human("Ben");
  // The thread belongs to Ben, so Ann's right to it comes from the grant alone.
  const ref = office.ownThread(ben, "t1");
  const resource = encodeConversationRef(ref);
  office.grant(ann, resource, "execution.queue");
  const inputId = inputIdOf(office.askConversation(ann, "t1"));
  assert.equal(service.inputMode(inputId), "queue");
  revoke(ann, resource, "execution.queue");
  assert.equal(service.inputMode(inputId), null);
  // Looking up the mode writes nothing to the request, so a right that is given back makes the
  // same request valid again. A renewed membership, in contrast, does not.
  office.grant(ann, resource, "execution.queue");
  assert.equal(service.inputMode(inputId), "queue");
  // The sign-in is over at the very moment of `expiresAt`, not one tick later.
  clock.time = ann.expiresAt;
  assert.equal(actors.isCurrent(ann), false);
  assert.equal(service.inputMode(inputId), null);
});

test("a request of an assistant or an automation also needs whoever watches over their authority", async () => {
  const office = await openOffice();
  const { service, ann } = office;
  // Ann asks in her own thread, so her rights hold throughout and only the origin changes the
  // answers below.
  office.ownThread(ann, "t1");
  const id = office.askConversation(ann, "t1");
  const allowed = () => service.inputMode(inputIdOf(id)) === "queue";
  const originate = (origin: object) =>
    service.recordInputOrigin("t1", inputIdOf(id), { kind: "user", ...origin } as InputOrigin);

  // Nothing has been attached yet that could confirm the grant, and that counts as a refusal.
  originate({ assistantGrant: {} });
  assert.equal(allowed(), false);
  let grantHolds = true;
  service.attachAssistantThreads({ allowsInput: () => grantHolds } as unknown as AssistantThreads);
  assert.equal(allowed(), true);
  grantHolds = false;
  assert.equal(allowed(), false);

  // `grantHolds` is still false, so the true that follows also shows that this origin has replaced
  // the one with the grant.
  originate({ kind: "system", operationId: "o1", delegationId: "d1" });
  assert.equal(allowed(), false);
  service.automationAuthorityAllowed = (delegationId) => delegationId === "d1";
  assert.equal(allowed(), true);
  // The authority is asked about the delegation that the origin names: it confirms d1, but not d2.
  originate({ kind: "system", operationId: "o1", delegationId: "d2" });
  assert.equal(allowed(), false);
});

/** Ann may set the bot Helper to work, and both are in Olga's group. */
async function openOffice() {
  const office = openTestCollaboration();
  const { service, database, clock, host } = office;
  const ann = office.human("Ann");
  const helper = await office.boundBot("Helper", THREAD);
  // Writing to the bot and setting it to work are separate rights, and the two modes, queue and
  // steer, have one each.
  office.grant(ann, helper.actorId, "message.send", "execution.queue", "execution.steer");
  const olga = office.human("Olga");
  const group = service.channels.createGroup(olga, "Group", [ann.actorId, helper.actorId], "key").id;
  const insertMessage = (channelId: string, targetKind: "channel" | "conversation") => {
    const message = { channelId, authorId: ann.actorId, targetId: channelId, targetKind, content: "Hello" };
    return insertActorMessage(database, { ...message, createdAt: clock.time });
  };
  // `Object.assign` extends the office itself. Tests take `grant` and `revoke` out of it and call
  // them without a receiver, so both must be bound.
  return Object.assign(office, {
    ann,
    helper,
    olga,
    group,
    grant: office.grant.bind(office),
    revoke: office.revoke.bind(office),
    ask(execution: object): string {
      const body = { targetActorId: helper.actorId, content: "Hello", idempotencyKey: "k1", execution };
      return service.send(ann, body).requestId!;
    },
    // Works on the core directly, with a message written straight into the ledger, so that the
    // request quotes the group and depends on its memberships.
    askInGroup(): string {
      const core = office.openCore();
      return createRequest(core, ann, helper.actorId, [insertMessage(group, "channel")], { mode: "queue" });
    },
    askConversation(requester: ActorContext, threadId: string): string {
      // The requester's generation, credential and expiry are copied from the sign-in, because the
      // check later rebuilds the requester from this row. The target is a thread and not an actor,
      // so its generation and binding epoch are not compared and can be 0.
      const request = {
        requesterId: requester.actorId,
        requesterGeneration: requester.generation,
        targetId: threadId,
        targetGeneration: 0,
        bindingEpoch: 0,
        threadId,
        mode: "queue",
        expectedTurnId: null,
        createdAt: clock.time,
        targetKind: "conversation",
        hostId: null,
        serverId: host.serverId,
        credentialId: requester.credentialId,
        expiresAt: requester.expiresAt,
      } as const;
      return insertExecutionRequest(database, request, [insertMessage(threadId, "conversation")]);
    },
  });
}
