/*
 * Calls the access rules directly on an open core, without the service's commands around them. The
 * first tests change one condition at a time, such as a grant, a generation or an owner, and
 * repeat the same question. The last two give the host more servers, or another answer about those
 * it owns, and check which server or host each rule goes by.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";
import {
  conversation,
  conversationAllowed,
  isAccountedHere,
  isClaimedBy,
  owns,
  parseConversation,
  requireAction,
  runsHere,
  startsHere,
} from "./access.ts";

test("an action on an actor needs a current caller, an enabled target and the right to it", () => {
  const fixture = openTestCollaboration();
  const core = fixture.openCore();
  const ann = fixture.human("Ann");
  const helper = fixture.bot("Helper");
  // A function, so that the same call can be repeated after each change to the fixture.
  const attempt = () => requireAction(core, ann, helper.actorId, "execution.steer");
  const denied = { status: 403, code: "actor_action_denied" };
  assert.throws(attempt, denied);
  fixture.grant(ann, helper.actorId, "execution.steer");
  attempt();
  // The grant still stands here; the generation alone makes the context out of date.
  assert.throws(() => requireAction(core, { ...ann, generation: 2 }, helper.actorId, "execution.steer"), denied);
  fixture.actors.setEnabled(helper.actorId, false, "test");
  assert.throws(attempt, denied);
});

test("a conversation belongs to its owner, and one without an owner to whoever shares the server's history", () => {
  const fixture = openTestCollaboration();
  const core = fixture.openCore();
  const ann = fixture.human("Ann");
  const ben = fixture.human("Ben");
  const helper = fixture.bot("Helper");
  const owned = fixture.ownThread(ann, "owned");
  // Nobody owns this thread, so the right to shared history decides, which Ben has as a person and
  // the bot lacks.
  const shared = { serverId: fixture.host.serverId, threadId: "shared" };
  const may = (who: typeof ann, ref: typeof owned) => conversationAllowed(core, who, ref, "conversation.read");

  assert.deepEqual([may(ann, owned), may(ben, owned), may(helper, owned)], [true, false, false]);
  assert.deepEqual([may(ben, shared), may(helper, shared)], [true, false]);
  // A grant names the conversation by its encoded text, the same form that `resourceOf` looks up.
  fixture.grant(ben, encodeConversationRef(owned), "conversation.read");
  assert.equal(may(ben, owned), true);
  // A server that this service doesn't own fails the base check, before owners or grants count.
  assert.equal(may(ann, { ...shared, serverId: "elsewhere" }), false);
  // Ownership doesn't help an actor whom the host refuses, since the base check has to pass as
  // well.
  fixture.refused.add(ann.actorId);
  assert.equal(may(ann, owned), false);
});

test("a conversation that no grant can name is denied and fails no list", () => {
  const fixture = openTestCollaboration();
  const core = fixture.openCore();
  const helper = fixture.bot("Helper");
  // The first is 600 bytes in UTF-8, or 1,800 characters if percent-encoded, which is past
  // `MAX_RESOURCE`; the second is half a surrogate pair and has no UTF-8 form. The bot has no
  // grants anyway, so what counts is that the call returns false instead of throwing.
  for (const threadId of ["語".repeat(200), "\ud800", "two words"]) {
    const ref = { serverId: fixture.host.serverId, threadId };
    assert.equal(conversationAllowed(core, helper, ref, "conversation.read"), false);
  }
});

test("a caller names a conversation as an object or as text, and hears why it is refused", () => {
  const fixture = openTestCollaboration();
  const core = fixture.openCore();
  const ref = { serverId: fixture.host.serverId, threadId: "thread" };
  assert.deepEqual(parseConversation(encodeConversationRef(ref)), ref);
  assert.deepEqual(conversation(core, fixture.human("Ann"), ref, "conversation.read"), ref);
  // An object with one key too many is refused like any other value that is no reference.
  for (const value of ["nonsense", { ...ref, more: 1 }, null, 7]) {
    assert.throws(() => parseConversation(value), { status: 400, code: "invalid_reference" });
  }
  // The reference itself is valid here, so the refusal is a 403 about the action and not a 400.
  assert.throws(() => conversation(core, fixture.bot("Helper"), ref, "conversation.read"), {
    status: 403,
    code: "conversation_action_denied",
  });
});

test("on a host with two servers each question about a request's home has its own answer", () => {
  const fixture = openTestCollaboration();
  const { host } = fixture;
  const core = fixture.openCore();
  host.servers.push({ serverId: "server-2", capabilities: {} });
  host.threadServers.set("second", "server-2");
  // A request to a conversation carries only a server, and one to an actor at most a host.
  const conversationOn = (server_id: string) => ({ target_kind: "conversation" as const, server_id, host_id: null });
  const actorOn = (host_id: string | null) => ({ target_kind: "actor" as const, server_id: null, host_id });

  // The columns are `startsHere`, `runsHere`, `isAccountedHere` and `isClaimedBy`, asked for a
  // thread and a claim on "server-2". The request to "server-1" thus runs and is accounted here,
  // but can't have started a turn of "second".
  const answers = [
    conversationOn("server-1"),
    conversationOn("server-2"),
    conversationOn("else"),
    actorOn(host.hostId),
    actorOn(null),
  ].map((request) => [
    startsHere(core, request, "second"),
    runsHere(core, request),
    isAccountedHere(core, request),
    isClaimedBy(core, request, "server-2"),
  ]);
  // In the last row the missing host is read as `legacyRequestHostId`, which isn't this host.
  assert.deepEqual(answers, [
    [false, true, true, false],
    [true, true, false, true],
    [false, false, false, false],
    [true, true, true, false],
    [false, false, false, false],
  ]);
});

test("a host's word on the servers it owns is final, and without one its default server counts", () => {
  const fixture = openTestCollaboration();
  const { host } = fixture;
  const core = fixture.openCore();
  host.owns = () => false;
  assert.equal(owns(core, host.serverId), false);
  // Null is no answer, so `??` falls through to the comparison with the default server, whereas
  // the false above was kept.
  Object.assign(host, { owns: () => null });
  assert.deepEqual([owns(core, host.serverId), owns(core, "else")], [true, false]);
});
