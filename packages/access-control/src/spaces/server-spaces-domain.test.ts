/*
 * Drives the request layer of the spaces over a test database and checks its replies: which
 * requests come back with a projection, how malformed and failing ones are refused, and how the
 * root space gets its owner. Each test opens a server of its own, puts a domain over its database
 * and talks to it through `receive`, `execute` or `projection`. The last test goes through the
 * owner methods instead, where the spaces have to be opened before a request is answered.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import { ActorStore } from "../identity/actors/actor-store.ts";
import { MembershipStore } from "../identity/permissions/membership-store.ts";
import { createBot, signInHuman } from "../testing/test-actors.ts";
import { serverSpacesDomain } from "./server-spaces-domain.ts";
import { serverSpacesOwnerMethods } from "./server-spaces-owner-methods.ts";

/**
 * Both refusals carry the same message, so only the reason and the code tell them apart.
 */
const MESSAGE = "Server action unavailable";
const UNAVAILABLE = { error: { rpcCode: -32004, reason: "unavailable", message: MESSAGE } };
const INVALID = { error: { rpcCode: -32602, reason: "invalid", message: MESSAGE } };

function openServer() {
  const server = openTestServerDatabase();
  const actors = new ActorStore(server, server.clock.now);
  const [ada, ben] = ["ada", "ben"].map((name) => signInHuman(actors, server.clock, name));
  return { server, database: server.database, actors, ada: ada!, ben: ben! };
}

test("a request that changes the spaces is answered with how it left them, any other isn't", () => {
  const { database, ada, ben } = openServer();
  const spaces = serverSpacesDomain(database, { ownerActorId: ada.actorId, members: [ben.actorId] });
  const legacy = { method: "legacy", context: ada, engineServerId: "engine", threads: [{ id: "old", createdAt: 1 }] };
  const [parent, child] = ["old", "new"].map((threadId) => ({ serverId: "engine", threadId }));
  // The requests build on each other. The thread "old", created in second 1, is adopted once, so
  // the same request again yields false and no projection. Then "new" inherits the space of "old",
  // and assigning "new" to that space changes no row but still answers with a projection, as does
  // the bootstrap of a root space that exists.
  for (const [request, result, changes] of [
    [{ method: "bootstrap", ownerActorId: ben.actorId }, null, true],
    [legacy, true, true],
    [legacy, false, false],
    [{ method: "inherit", parent, child }, null, true],
    [{ method: "assign", context: ben, engineServerId: "engine", threadId: "new", spaceId: "myself" }, null, true],
  ] as const) {
    const reply = spaces.receive(request);
    assert.deepEqual(reply, { result, ...(changes && { projection: spaces.projection() }) }, request.method);
  }
  assert.equal(spaces.projection().assignments.length, 2);
  assert.equal(spaces.projection().spaces[0]?.ownerActorId, ada.actorId);

  const spaceId = "myself";
  for (const [command, changes] of [
    [{ action: "list" }, false],
    [{ action: "bots", spaceId }, false],
    [{ action: "create", name: "team" }, true],
    [{ action: "invite", spaceId }, true],
    [{ action: "contact", spaceId, open: true }, true],
    [{ action: "remove", spaceId, actorId: ben.actorId }, true],
  ] as const) {
    const reply = spaces.receive({ method: "command", context: ada, command });
    // A refused command would have no projection either, so the writing commands also show here
    // that they succeeded.
    assert.deepEqual("projection" in reply ? reply.projection : null, changes ? spaces.projection() : null);
  }
});

test("whatever comes instead of a request is answered with a refusal", () => {
  const { database, ada } = openServer();
  const spaces = serverSpacesDomain(database, { ownerActorId: ada.actorId });
  // An array that holds a method's name isn't that name: the lookup compares without converting.
  for (const message of [null, "command", {}, { method: "list" }, { method: "toString" }, { method: ["command"] }]) {
    assert.deepEqual(spaces.receive(message), INVALID);
  }
  assert.deepEqual(spaces.receive({ method: "command", context: ada }), INVALID);
  // These pass the check of the method and fail while they run. A missing context, a missing
  // parent and threads that are no list each raise a TypeError, which the caller sees as
  // "unavailable".
  for (const message of [
    { method: "command", command: { action: "list" } },
    { method: "inherit" },
    { method: "legacy", context: ada, engineServerId: "engine", threads: "old" },
    { method: "command", context: ada, command: { action: "remove", spaceId: "myself" } },
  ]) {
    assert.deepEqual(spaces.receive(message), UNAVAILABLE);
  }
});

test("a refused change leaves nothing behind of what it had already done", () => {
  const { database, ada } = openServer();
  const spaces = serverSpacesDomain(database, { ownerActorId: ada.actorId });
  // The rows fill the space up to its limit of 100 open invitations and add one that ran out at
  // time 0.
  const insert = database.prepare("INSERT INTO collaboration_space_invitations VALUES (?, 'myself', 'ada', ?, NULL)");
  for (let count = 0; count < 100; count += 1) insert.run(`open ${count}`, Number.MAX_SAFE_INTEGER);
  insert.run("expired", 0);
  const invite = { method: "command", context: ada, command: { action: "invite", spaceId: "myself" } };
  assert.deepEqual(spaces.receive(invite), INVALID);
  // The refusal is thrown inside the transaction around the command, so the expired row must still
  // be there, whatever the command did with it before.
  const expired = database.prepare("SELECT 1 FROM collaboration_space_invitations WHERE digest = 'expired'");
  assert.ok(expired.get());
});

test("a local human takes the place of every caller", () => {
  const { database, ada, ben } = openServer();
  // The bootstrap names ben, but the local human goes first: ada owns the root space, and the list
  // requested as ben is hers.
  const spaces = serverSpacesDomain(database, { ownerActorId: ben.actorId }, ada);
  const reply = spaces.execute({ method: "command", context: ben, command: { action: "list" } });
  assert.deepEqual("result" in reply && Object(reply.result).actorId, ada.actorId);
  assert.equal(spaces.projection().spaces[0]?.ownerActorId, ada.actorId);
});

test("an instance's root space goes to its first administrator and has all its enabled humans", () => {
  const { server, database, actors, ada, ben } = openServer();
  const memberships = new MembershipStore(server);
  const [cleo, dora] = ["cleo", "dora"].map((name) => signInHuman(actors, server.clock, name));
  // None of the three can own the space: ada is no administrator, ben's membership is disabled,
  // and so is cleo's actor. Without an owner no root space is created, which leaves it to the
  // second domain over the same database to create one.
  memberships.setActor(ada.actorId, "member", true, "test");
  memberships.setActor(ben.actorId, "admin", false, "test");
  memberships.setActor(cleo!.actorId, "admin", true, "test");
  actors.setEnabled(cleo!.actorId, false, "test");
  assert.deepEqual(serverSpacesDomain(database, { bootstrapInstance: true }).projection().spaces, []);

  memberships.setActor(dora!.actorId, "admin", true, "test");
  const { members } = serverSpacesDomain(database, { bootstrapInstance: true }).projection();
  // Dora is among the members as well as being the owner, and keeps the owner's role. Comparing
  // maps makes the order of the rows irrelevant.
  assert.deepEqual(
    new Map(members.map(({ actorId, role }) => [actorId, role])),
    new Map([
      [dora!.actorId, "owner"],
      [ada.actorId, "member"],
    ]),
  );
});

test("an owner's spaces open once, with the first bootstrap that succeeds", () => {
  const { server, actors, ada, ben } = openServer();
  const { serverSpacesOpen, serverSpaces } = serverSpacesOwnerMethods(server).methods;
  const list = { method: "command", context: ada, command: { action: "list" } };
  const bot = createBot(actors, server.clock, "bot");
  // A bot can't own the root space. The failed attempt must leave the spaces closed and a later
  // one possible.
  assert.throws(() => serverSpacesOpen({ ownerActorId: bot.actorId }), { name: "ServerSpaceError" });
  assert.throws(() => serverSpaces(list), { message: "Server spaces are not open" });

  const { projection } = serverSpacesOpen({ ownerActorId: ada.actorId });
  assert.equal(projection.spaces[0]?.ownerActorId, ada.actorId);
  assert.deepEqual(serverSpacesOpen({ ownerActorId: ben.actorId }), { projection });
  assert.ok("result" in serverSpaces(list));
});
