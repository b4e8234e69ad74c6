/*
 * Checks how a `Collaboration` is built, what it offers with and without an engine host, how parts
 * attach and detach, and what closing ends. Most tests build a service through the
 * `openTestCollaboration` fixture, which brings actors, grants, a database and a scripted host.
 * Tests about construction itself call the constructor directly, with stubs or a store in memory.
 * Every test opens its own service, so none relies on the order in which they run.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import type { CrewContact } from "../crews/crew-contact.ts";
import type { CrewWork } from "../crews/crew-work.ts";
import { ActorStore } from "../identity/actors/actor-store.ts";
import type { ExecutionPort } from "../ledger/execution-port.ts";
import { ScriptedEngineHost } from "../testing/scripted-engine-host.ts";
import { openTestCollaboration, openTwoSides } from "../testing/test-collaboration.ts";
import { Collaboration } from "./collaboration.ts";

// A port that is present but unusable is an error, while one left out is allowed. The last case
// has 257 characters in an otherwise plain id, so it's the length alone that gets it refused.
for (const [why, port] of [
  ["null", null],
  ["without a host id", {}],
  ["with a blank host id", { hostId: "  " }],
  ["with a host id of two lines", { hostId: "a\nb" }],
  ["with a host id of 257 characters", { hostId: "h".repeat(257) }],
] as const) {
  test(`an engine host is refused when it is ${why}, before anything is opened`, () => {
    // Neither stub can be used: reading a member of either one's `undefined` would throw a
    // `TypeError`. Getting `execution_host_required` instead shows that the port is checked first.
    const source = { database: undefined, outcome: undefined } as never;
    const actors = undefined as never;
    assert.throws(() => new Collaboration(source, actors, port as unknown as ExecutionPort), {
      status: 500,
      code: "execution_host_required",
    });
  });
}

test("a construction that fails on its way gives back what it had taken", () => {
  const server = openTestServerDatabase();
  const actors = new ActorStore(server);
  // Makes the construction fail halfway: the error comes when the service subscribes to identity
  // changes, after it has registered its resource authority.
  actors.onIdentityChanged = () => {
    throw new Error("no more listeners");
  };
  const unregistered: unknown[] = [];
  actors.registerResourceAuthority = () => () => unregistered.push("resources");
  assert.throws(() => new Collaboration(server, actors), { message: "no more listeners" });
  // Exactly one entry: the registration was made and was undone once, although the caller never
  // got a service that it could close.
  assert.deepEqual(unregistered, ["resources"]);
});

test("a service says what its engine host lets it do, and leaves out the rest", () => {
  const host = new ScriptedEngineHost();
  const readConversationOwner = async () => null;
  const full = openTestCollaboration({ readConversationOwner }).service.capabilities;
  assert.deepEqual([full.archive, full.executionOptions, full.modelDiscovery], [true, true, true]);
  // What a service can't do has no key at all, so `in` is the test here and not a comparison with
  // `false`.
  assert.equal("createLookup" in full, false);
  const port = host.without("setArchived", "projects");
  const less = openTestCollaboration({ port, readConversationOwner }).service.capabilities;
  // The one port method `setArchived` carries both `archive` and `unarchive`, so without it both
  // keys go.
  assert.equal("archive" in less || "unarchive" in less || "projectDiscovery" in less, false);
});

test("a service without an engine host refuses what needs one", () => {
  // `null` is an option of the fixture for no engine host. The constructor itself refuses a `null`
  // port, as the first test shows.
  const { service } = openTestCollaboration({ port: null });
  assert.equal(service.hasExecution, false);
  assert.throws(() => service.execution, { status: 409, code: "execution_unavailable" });
  assert.throws(() => service.crew, { status: 503, code: "crew_unavailable" });
});

test("a service also opens over a file of its own, without the tables that other stores brought later", async () => {
  // A path instead of a handle makes the service open a database of its own, which it reports as
  // not managed.
  const service = new Collaboration(":memory:", new ActorStore(":memory:"));
  assert.equal(service.managedStorage, false);
  assert.equal(service.binding("nobody"), null);
  await service.close();
});

test("one part is attached at a time, and a late detaching leaves its successor alone", () => {
  const { service } = openTestCollaboration();
  const first = { command: () => null };
  const detachFirst = service.attachSpaces(first);
  // Even the very object that is attached already is refused: the slot must be empty first.
  assert.throws(() => service.attachSpaces(first), { message: "Server spaces already attached" });
  detachFirst();
  const second = { command: () => null };
  service.attachSpaces(second);
  // Called a second time, after another part has moved in. It may only remove what its own
  // attaching put there.
  detachFirst();
  assert.equal(service.spaces, second);
});

test("grants may name the conversations of the service's servers until it closes", async () => {
  const fixture = openTestCollaboration();
  const { service } = fixture;
  const ann = fixture.human("Ann");
  const grant = (serverId: string) =>
    fixture.grant(ann, encodeConversationRef({ serverId, threadId: "t" }), "conversation.read");
  grant(fixture.host.serverId);
  assert.throws(() => grant("elsewhere"), { message: "Resource authority required" });
  await service.close();
  // The same grant that went through before closing now fails, since closing took back the
  // authority for this server's conversations.
  assert.throws(() => grant(fixture.host.serverId), { message: "Resource authority required" });
});

test("a closed service denies everything, and what it borrowed stays open", async () => {
  const fixture = openTestCollaboration();
  const { service } = fixture;
  const ann = fixture.human("Ann");
  const helper = fixture.bot("Helper");
  fixture.grant(ann, helper.actorId, "message.send");
  const ref = { serverId: fixture.host.serverId, threadId: "t" };
  // Both checks pass while the service is open, so the later `false` comes from closing and not
  // from a missing right.
  assert.equal(service.conversationAllowed(ann, ref, "conversation.read"), true);
  assert.equal(service.channels.canMessage(ann, helper.actorId), true);

  await service.close();
  // Closing twice must be harmless, because more than one owner may do it on the way down.
  await service.close();
  assert.equal(service.available, false);
  assert.equal(service.conversationAllowed(ann, ref, "conversation.read"), false);
  assert.equal(fixture.actors.isCurrent(ann), true);
  assert.equal(fixture.database.prepare("SELECT 1 AS one").get()?.one, 1);
});

test("crew rules decide before grants, and grants only where they have no say", () => {
  const fixture = openTestCollaboration();
  const { service } = fixture;
  const ann = fixture.human("Ann");
  const helper = fixture.bot("Helper");
  let decision: boolean | null = null;
  // `decide` reads the variable at each call, so changing `decision` below changes the rule
  // without attaching again.
  service.attachCrew({ hasSpaces: true, decide: () => decision } as unknown as CrewContact, {} as CrewWork);
  const allowed = () => service.channels.canMessage(ann, helper.actorId);
  // `null` means that the crew has no say. Without a grant the answer is then no, and with one it
  // is yes. A crew's `false` wins even over the grant.
  assert.equal(allowed(), false);
  fixture.grant(ann, helper.actorId, "message.send");
  assert.equal(allowed(), true);
  decision = false;
  assert.equal(allowed(), false);
  assert.equal(service.channels.sharesSpaces(), true);
});

test("what one side of a server writes, the other reads", async (t) => {
  const { service, storage } = openTwoSides(t);
  // Written with plain SQL through the service's own handle, then looked up by thread and input
  // through the storage side, so both must work on the same rows.
  service.database.exec(`
    INSERT INTO conversation_authorities (id, thread_id, input_id, actor_id, generation, expires_at, created_at)
    VALUES ('authority-1', 'thread', 'input', 'ann', 1, 2, 1)`);
  assert.equal((await storage.admission("thread", "input"))?.id, "authority-1");
});
