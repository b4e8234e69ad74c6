/*
 * Exercises grants and capability checks through a real ActorStore on a test database. openActors
 * gives each test its own store with one human and one bot, so grants, audit entries and
 * registered authorities do not carry over. The tests compare the check of a live context with
 * that of an operation admitted earlier, which knows just an actor id and a generation. They also
 * pin the line between a refusal, which answers false, and malformed input, which throws.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import { createBot, signInHuman } from "../../testing/test-actors.ts";
import { permission } from "./actor-grants.ts";
import type { ActorPolicy } from "./actor-policy.ts";
import { ActorStore } from "./actor-store.ts";

function openActors(options: { permissionProjection?: boolean; policy?: ActorPolicy } = {}) {
  const server = openTestServerDatabase();
  const actors = new ActorStore(server, server.clock.now, options);
  return {
    actors,
    ann: signInHuman(actors, server.clock, "Ann"),
    bot: createBot(actors, server.clock, "Bot"),
    signIn: () => signInHuman(actors, server.clock, "Ann"),
  };
}

const ACTION = "message.send";

for (const permissionProjection of [true, false]) {
  test(`a grant counts from when it is given until it is revoked (projection: ${permissionProjection})`, () => {
    const { actors, ann, bot } = openActors({ permissionProjection });
    // Both routes are asked again at each call, so an answer kept from before a change of the
    // grant would fail the loop below.
    const may = () => [
      actors.can(ann, bot.actorId, ACTION),
      actors.canAdmitted(ann.actorId, ann.generation, bot.actorId, ACTION),
    ];
    assert.deepEqual(may(), [false, false]);
    for (const enabled of [true, false, true]) {
      actors.setGrant(ann.actorId, bot.actorId, ACTION, enabled, "test");
      assert.deepEqual(may(), [enabled, enabled]);
    }
    // A grant covers one actor, one resource and one action: the bot gets nothing from being the
    // resource, and "message.read" nothing from "message.send".
    assert.equal(actors.can(bot, bot.actorId, ACTION), false);
    assert.equal(actors.can(ann, bot.actorId, "message.read"), false);
    // The empty query passes the format check, yet the string differs from the granted one.
    // Resources are compared as written, so this is a denial and not an error.
    assert.equal(actors.can(ann, `${bot.actorId}?`, ACTION), false);
    // The audit lists the newest entry first, so these two are the last grant and the revocation
    // before it.
    assert.deepEqual(
      actors
        .audit()
        .slice(0, 2)
        .map(({ action, actor_id, resource }) => [action, actor_id, resource]),
      [
        [`grant:${ACTION}`, ann.actorId, bot.actorId],
        [`revoke:${ACTION}`, ann.actorId, bot.actorId],
      ],
    );
  });
}

test("a grant outlives a disabled actor, what was admitted before does not", () => {
  const { actors, ann, signIn } = openActors();
  actors.setGrant(ann.actorId, actors.managementResource, "manage", true, "test");
  actors.setEnabled(ann.actorId, false, "test");
  // A disabled actor fails whatever generation is passed, because admittedActor requires enabled
  // as well as an equal generation.
  assert.equal(actors.canAdmitted(ann.actorId, 2, actors.managementResource, "manage"), false);
  actors.setEnabled(ann.actorId, true, "test");
  assert.equal(actors.can(ann, actors.managementResource, "manage"), false);
  // Enabling the actor again does not revive the old generation. The stored grant was never
  // touched, so the fresh sign-in below has it at once.
  assert.equal(actors.canAdmitted(ann.actorId, ann.generation, actors.managementResource, "manage"), false);
  assert.equal(actors.allowsAdmitted(ann.actorId, ann.generation, "channel.create"), false);
  assert.equal(actors.can(signIn(), actors.managementResource, "manage"), true);
});

test("grants are given only on what this registry or a registered authority vouches for", () => {
  const { actors, ann } = openActors();
  const conversation = "quillmoor://conversation/v1/abc";
  // The parameter is unknown so that the number 1 can reach the runtime check, which accepts
  // booleans alone.
  const grant = (id = ann.actorId, enabled: unknown = true) =>
    actors.setGrant(id, conversation, ACTION, enabled as boolean, "test");
  assert.throws(() => grant(), { message: "Resource authority required" });
  assert.throws(() => grant("human://nobody/x"), { message: "Invalid actor grant" });
  assert.throws(() => grant(ann.actorId, 1), { message: "Invalid actor grant" });
  const unregister = actors.registerResourceAuthority((resource) => resource === conversation);
  grant();
  unregister();
  assert.throws(() => grant(), { message: "Resource authority required" });
  // Once the authority is gone, even a revocation needs authorityChecked, which skips checkGrant.
  actors.setGrant(ann.actorId, conversation, ACTION, false, "test", { authorityChecked: true });
  assert.equal(actors.can(ann, conversation, ACTION), false);
});

test("malformed permissions are errors, not denials", () => {
  const { actors, ann } = openActors();
  for (const [message, resource, action] of [
    ["Invalid actor permission", "a://b", "1st"],
    ["Invalid actor permission", "a://b", "Send"],
    ["Invalid actor permission", "a://b", "s".repeat(65)],
    ["Invalid actor permission", "A://b", ACTION],
    ["Invalid actor permission", "a:b", ACTION],
    ["Invalid actor permission", "a://b c", ACTION],
    ["Invalid actor permission", "a://b/c\n", ACTION],
    ["Invalid actor permission", `a://${"b".repeat(1021)}`, ACTION],
    ["Invalid actor resource", "a:///b", ACTION],
    ["Invalid actor resource", "file://localhost/b", ACTION],
    ["Invalid actor resource", "a://user@b", ACTION],
    ["Invalid actor resource", "a://:secret@b", ACTION],
    ["Invalid actor resource", "a://b?c=d", ACTION],
    ["Invalid actor resource", "a://b/#c", ACTION],
    ["Invalid URL", "http://1.2.3.4.5/", ACTION],
  ] as const) {
    assert.throws(() => actors.can(ann, resource, action), { message }, resource);
    // The format is checked before the actor is looked up, so the error does not depend on the
    // generation.
    assert.throws(() => actors.canAdmitted(ann.actorId, 1, resource, action), { message }, resource);
  }
  // These pass although none is a plain resource: an empty query or fragment, a port and a percent
  // sign in the host each send the string on to the URL parser.
  for (const resource of ["a://b?", "a://b/c#", "a://b:80/@/:", "a+1.-://B_%41/ü/%"]) permission(resource, "a:b._-1");
});

test("only an actor's standing and a plain true allow a capability", () => {
  const asked: unknown[] = [];
  let answer: unknown = true;
  const { actors, ann, bot } = openActors({
    policy: (request) => {
      // The actor is reduced to its id to keep the comparison short. Strict equality also proves
      // that resource and use are absent, not undefined, when they do not apply.
      asked.push({ ...request, actor: request.actor.id });
      if (answer instanceof Error) throw answer;
      return answer;
    },
  });
  assert.equal(actors.allows(ann, "channel.wake", "channel", true), true);
  assert.equal(actors.allowsAdmitted(bot.actorId, bot.generation, "people.directory"), true);
  assert.deepEqual(asked, [
    { actor: ann.actorId, capability: "channel.wake", resource: "channel", use: true },
    { actor: bot.actorId, capability: "people.directory" },
  ]);
  // The loop assigns the outer variable that the policy reads, so each round tries another answer
  // that is not plain true, the last one by throwing.
  for (answer of [1, "true", undefined, new Error("No decision")]) {
    assert.equal(actors.allows(ann, "channel.create"), false);
  }
  // With the policy allowing again, the two refusals below can come only from the actor's side.
  answer = true;
  assert.equal(actors.allows({ ...ann, generation: 2 }, "channel.create"), false);
  assert.equal(actors.allowsAdmitted("human://nobody", 1, "channel.create"), false);
});
