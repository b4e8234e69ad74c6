/*
 * Checks that the service stands between callers and the engine host: it refuses what a caller may
 * not do, and it withholds an answer when the right was lost while the host was working. openProxy
 * gives each test a fresh service whose stored owner can be swapped at any moment, and host.during
 * runs a change in the middle of a host call. A table of calls drives the same two checks over the
 * host's members. The other tests cover grants, tail reads, server listings, archiving and
 * discovery.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type ConversationRef, encodeConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationSubmission, ExecutionPort, TrustedSubmission } from "../../ledger/execution-port.ts";
import { openTestCollaboration, type TestCollaboration } from "../../testing/test-collaboration.ts";
import type { Collaboration } from "../collaboration.ts";
import type { ConversationOwner, CreationReceipts } from "../core/attached-parts.ts";

const DENIED = { status: 403, code: "conversation_action_denied" };
const UNSUPPORTED = { status: 409, code: "unsupported_capability" };

/** A service whose storage names Ann as the owner of "thread", until a test changes that. */
function openProxy(port?: ExecutionPort) {
  // Starts without an owner because Ann's id exists only once the fixture is built. The reader
  // returns whatever is set at the moment it is called, so tests change the owner by assignment.
  const storage: { owner: ConversationOwner | null } = { owner: null };
  const readConversationOwner = async () => storage.owner;
  // The port is left out when none is given, so the fixture's own host stays in use.
  const fixture = openTestCollaboration({ readConversationOwner, ...(port && { port }) });
  const ann = fixture.human("Ann");
  const ref = fixture.ownThread(ann, "thread");
  storage.owner = { serverId: ref.serverId, ownerActorId: ann.actorId };
  return { fixture, service: fixture.service, host: fixture.host, storage, ann, ref };
}

type Call = (service: Collaboration, caller: ActorContext, ref: ConversationRef) => Promise<unknown>;

/**
 * Pairs a host member with a service call that reaches it. The three ways of reading differ only
 * in arguments: plain, bounded, and bounded with a tail of five turns.
 */
const CALLS: readonly (readonly [member: keyof TestCollaboration["host"], call: Call])[] = [
  ["metadata", (service, caller, ref) => service.metadata(caller, ref)],
  ["read", (service, caller, ref) => service.readConversation(caller, ref)],
  ["readBounded", (service, caller, ref) => service.readConversation(caller, ref, null, true)],
  ["readTail", (service, caller, ref) => service.readConversation(caller, ref, null, true, 5)],
  ["projects", (service, caller, { serverId }) => service.projects(caller, { serverId })],
  ["models", (service, caller, { serverId }) => service.models(caller, { serverId, cursor: "next" })],
  ["options", (service, caller, reference) => service.executionOptions(caller, { reference })],
  ["setArchived", (service, caller, reference) => service.setConversationArchived(caller, "archive", { reference })],
  ["discover", (service, caller) => service.discover(caller, "", null)],
  [
    "discoverMetadata",
    (service, caller, { serverId }) =>
      service.discoverMetadata(caller, { serverId, cursor: null, includeTitle: false }),
  ],
];

for (const [member, call] of CALLS) {
  test(`what the host answers to "${member}" stays here when the caller lost the right to it meanwhile`, async () => {
    // Three ways to lose the right: the actor is disabled, the actor is refused, or the whole
    // service closes.
    for (const lose of [
      ({ actors }: TestCollaboration, { actorId }: ActorContext) => actors.setEnabled(actorId, false, "test"),
      ({ refused }: TestCollaboration, { actorId }: ActorContext) => refused.add(actorId),
      ({ service }: TestCollaboration) => void service.close(),
    ]) {
      // Built anew for each way, since a disabled actor or a closed service would spoil the next
      // round.
      const { fixture, service, host, ann, ref } = openProxy();
      // This first call must succeed. It proves that the later refusal comes from the lost right
      // and not from a call that was never allowed.
      await call(service, ann, ref);
      host.during(member as "read", () => void lose(fixture, ann));
      // The code depends on what was lost, so either an authentication or a permission refusal
      // will do.
      await assert.rejects(call(service, ann, ref), (error: { status: number }) => [401, 403].includes(error.status));
      // Two calls mean that the refused request did reach the host, so the right was checked again
      // after its answer.
      assert.equal(host.calls.length, 2);
    }
  });

  test(`a host without "${member}" is said to lack the capability`, async () => {
    // The first proxy is opened just for its host, which then serves as the port of the second
    // with one member taken away.
    const { host } = openProxy();
    const { service, ann, ref } = openProxy(host.without(member as "read"));
    const code = member === "discover" ? "conversation_discovery_unsupported" : "unsupported_capability";
    await assert.rejects(call(service, ann, ref), { status: 409, code });
  });
}

test("a grant on a conversation is asked for again once its history was read", async () => {
  const { fixture, service, host, ref } = openProxy();
  const ben = fixture.human("Ben");
  const resource = encodeConversationRef(ref);
  // Ben does not own the thread, so this grant is what lets him read it.
  fixture.grant(ben, resource, "conversation.read");
  const history = { turns: ["All of thread"] };
  assert.deepEqual(await service.readConversation(ben, resource), { ref, externalContext: true, history });
  // Revoked while the host is reading. The history has been fetched by then, but it must not be
  // handed over.
  host.during("read", () => fixture.revoke(ben, resource, "conversation.read"));
  await assert.rejects(service.readConversation(ben, resource), DENIED);
});

test("only a server that offers it reads the end of a conversation, and no more than five turns", async () => {
  const { service, host, ann, ref } = openProxy();
  // A tail is a whole number from 1 to 5, needs a bounded read and cannot be combined with a
  // cursor. The rows break these rules in turn: 6, 0 and 1.5 as numbers, then an unbounded read,
  // then a cursor.
  for (const [cursor, bounded, tail] of [
    [null, true, 6],
    [null, true, 0],
    [null, true, 1.5],
    [null, false, 1],
    ["next", true, 1],
  ] as const) {
    const refused = service.readConversation(ann, ref, cursor, bounded, tail);
    await assert.rejects(refused, { status: 400, code: "invalid_tail" });
  }
  // The arguments of the next call are valid, so the refusal now comes from the server's flag.
  host.servers[0] = { serverId: ref.serverId, capabilities: { tailRead: false } };
  await assert.rejects(service.readConversation(ann, ref, null, true, 1), UNSUPPORTED);
});

test("a server shows what it offers through this service, and says nothing of archiving unless it knows", () => {
  const { host } = openProxy();
  const archives = { archive: true, unarchive: false };
  host.servers.splice(
    0,
    2,
    { serverId: "server-1", capabilities: { create: true }, region: "north" },
    { serverId: "server-2", capabilities: { create: false, ...archives } },
  );
  const list = (port: ExecutionPort) => {
    const readConversationOwner = async () => null;
    // An empty object is enough for the receipts here, because listing servers depends on their
    // presence and calls none of their methods.
    const options = { port, readConversationOwner, creationReceipts: {} as CreationReceipts };
    const fixture = openTestCollaboration(options);
    return fixture.service.servers(fixture.human("Ann")).servers;
  };
  // Server-1 gains createLookup because it can create and receipts are kept; server-2 cannot
  // create and gains nothing. Unrelated members such as region pass through, and server-1 gets no
  // archive flags because it stated none.
  assert.deepEqual(list(host), [
    { serverId: "server-1", capabilities: { create: true, createLookup: true }, region: "north" },
    { serverId: "server-2", capabilities: { create: false, ...archives } },
  ]);
  // Without the host's method, server-2's archive flag turns from true to false: a server's own
  // claim does not count when this host cannot carry it out.
  const flags = { create: false, archive: false, unarchive: false };
  assert.deepEqual(list(host.without("setArchived"))[1]?.capabilities, flags);
});

test("a conversation is archived by people only, and by the owner that the storage names just then", async () => {
  const { fixture, service, host, storage, ann, ref } = openProxy();
  const archive = (caller: ActorContext, submission?: CollaborationSubmission) =>
    service.setConversationArchived(caller, "archive", { reference: ref }, submission);
  const helper = fixture.bot("Helper");
  const owners = { ann: storage.owner, helper: { serverId: ref.serverId, ownerActorId: helper.actorId } };
  // The storage now names the bot. It is refused although it is the owner, and Ann is refused
  // although the thread was set up as hers.
  storage.owner = owners.helper;
  await assert.rejects(archive(helper), DENIED);
  await assert.rejects(archive(ann), DENIED);

  storage.owner = owners.ann;
  const closedWindow = () => {
    throw new Error("The window is closed");
  };
  // The error thrown by the submission's own resource owner does not reach the caller as it is; a
  // denial takes its place.
  await assert.rejects(archive(ann, { resourceOwner: { id: "window", assertCurrent: closedWindow } }), DENIED);
  assert.deepEqual(host.calls, []);

  host.during("setArchived", async () => {
    const { resourceOwner } = host.calls[0]!.args[2] as TrustedSubmission;
    assert.equal(resourceOwner.id, `conversation-archive:${ann.actorId}`);
    // Authorizing a write takes two steps: an asynchronous one that reads the owner from storage,
    // and the synchronous check it returns, which the host can run right before writing.
    const assertMayWrite = await resourceOwner.authorizeWrite!();
    assertMayWrite();
    // Ownership moves while the host is at work. Asking for authorization again reads the new
    // owner and refuses Ann.
    storage.owner = owners.helper;
    await assert.rejects(resourceOwner.authorizeWrite!(), DENIED);
    // The check that the host already holds goes by the new owner too.
    assert.throws(assertMayWrite, DENIED);
  });
  // The same change of owner also makes the finished call fail for Ann, after the host has
  // answered.
  await assert.rejects(archive(ann), DENIED);
});

test("listings keep what the caller may discover, whatever strange conversations the host lists", async () => {
  const { fixture, service, host, ann, ref } = openProxy();
  const { serverId } = ref;
  const foreign = fixture.ownThread(fixture.human("Ben"), "foreign");
  // A lone surrogate, an id of 200 characters that takes 600 bytes in UTF-8, and an id with a
  // space: listing must not fail on any of them.
  const strange = ["\ud800", "語".repeat(200), "two words"].map((threadId) => ({ serverId, threadId }));
  // The order matters to the checks below: Ben's thread comes first and Ann's own comes last,
  // after the strange ones.
  host.conversations = [foreign, ...strange, ref].map((listed) => ({ ref: listed, title: "Tea" }));
  const helper = fixture.bot("Helper");
  fixture.grant(helper, encodeConversationRef(ref), "conversation.discover");

  const found = await service.discover(ann, "tea", null);
  assert.deepEqual(found.conversations.at(-1), { ref, title: "Tea" });
  assert.equal(found.conversations.includes(host.conversations[0]!), false);
  // One character over the longest accepted query of 256.
  await assert.rejects(service.discover(ann, "x".repeat(257), null), { status: 400, code: "invalid_field" });
  // A grant to discover a single conversation does not let a bot list conversations.
  await assert.rejects(service.discover(helper, "", null), DENIED);
  const elsewhere = { serverId: "elsewhere", cursor: null, includeTitle: true };
  await assert.rejects(service.discoverMetadata(ann, elsewhere), { status: 404, code: "conversation_unavailable" });
});
