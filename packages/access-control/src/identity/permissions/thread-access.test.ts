import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestServerDatabase, openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import { createBot, signInHuman } from "../../testing/test-actors.ts";
import { ActorStore } from "../actors/actor-store.ts";
import { type ThreadAccessMode, type ThreadAccessOptions, ThreadAccessStore } from "./thread-access.ts";

const INVALID_CONVERSATION = { code: -32602, message: "Invalid conversation" };
const INVALID_POLICY = { code: -32602, message: "Invalid access policy" };
const UNAVAILABLE = { code: -32004, message: "Conversation not found or unavailable" };
const CHANGED = { code: -32009, message: "Access policy changed; refresh and retry" };

function openAccess(options: ThreadAccessOptions = {}, server = openTestServerDatabase()) {
  const actors = new ActorStore(server, server.clock.now);
  const access = new ThreadAccessStore(server, actors, options);
  const ann = signInHuman(actors, server.clock, "Ann");
  const ben = signInHuman(actors, server.clock, "Ben");
  return { ...server, actors, access, ann, ben, bot: createBot(actors, server.clock, "Bot") };
}

for (const projection of [true, false]) {
  test(`a private conversation is its creator's alone, with reads from ${projection ? "memory" : "the database"}`, () => {
    const { access, actors, ann, ben, bot, clock } = openAccess({ projection });
    access.created("s", "t", ann, "private");
    access.created("s", "t", ben, "shared");
    const { actorId } = ann;
    const policy = { serverId: "s", threadId: "t", creatorActorId: actorId, accessMode: "private", revision: 1 };
    assert.deepEqual(access.readablePolicy("s", "t", ann), policy);
    for (const stranger of [ben, bot, null]) assert.equal(access.allows("s", "t", stranger), false);
    assert.equal(access.allowsActor("s", "t", actorId), true);

    actors.setEnabled(actorId, false, "operator");
    assert.equal(access.allowsActor("s", "t", actorId), false);
    actors.setEnabled(actorId, true, "operator");
    assert.equal(access.allows("s", "t", ann), false, "a context of an older generation");
    const again = signInHuman(actors, clock, "Ann");
    assert.equal(access.allows("s", "t", again), true);
    clock.time = again.expiresAt;
    assert.equal(access.allows("s", "t", again), false);
  });
}

test("a conversation of which nothing is recorded is open to all and in nobody's hands", () => {
  const { access, ann, bot } = openAccess();
  access.created("s", "by a bot", bot);
  for (const [threadId, revision] of [
    ["unknown", 0],
    ["by a bot", 1],
  ] as const) {
    const policy = { serverId: "s", threadId, creatorActorId: null, accessMode: "shared", revision };
    assert.deepEqual(access.projection("s", threadId), { ...policy, canChangeAccess: false });
    assert.throws(() => access.set("s", threadId, "private", 1, ann), UNAVAILABLE);
  }
});

test("a conversation that was to be private is never recorded as shared", () => {
  const { access, actors, ann, bot, clock } = openAccess();
  const old = { ...signInHuman(actors, clock, "Ann"), expiresAt: clock.time };
  for (const context of [bot, old, null]) {
    assert.throws(() => access.created("s", "t", context, "private"), INVALID_POLICY);
  }
  assert.throws(() => access.created("s", "t", ann, "secret" as ThreadAccessMode), INVALID_POLICY);
  assert.equal(access.read("s", "t").revision, 0);
  access.created("s", "t", ann);
  access.created("s", "t", null, "private");
  assert.equal(access.read("s", "t").accessMode, "shared");
});

test("the creator changes the mode under the revision it was read at, and every change leaves a trace", () => {
  const { access, database, ann, ben } = openAccess();
  access.created("s", "t", ann);
  const heard: unknown[] = [];
  access.subscribe(() => {
    throw new Error("A listener failed");
  });
  access.subscribe((policy) => heard.push(policy?.accessMode));
  assert.throws(() => access.set("s", "t", "private", 1, ben), UNAVAILABLE);
  assert.equal(access.set("s", "t", "private", 1, ann).revision, 2);
  assert.equal(access.set("s", "t", "shared", 2, ann).revision, 3);
  assert.throws(() => access.set("s", "t", "private", 2, ann), CHANGED);
  assert.deepEqual(heard, ["private", "shared"]);
  const audit = database.prepare("SELECT access_mode || revision AS entry FROM thread_access_audit ORDER BY id").all();
  assert.deepEqual(
    audit.map(({ entry }) => entry),
    ["private2", "shared3"],
  );
});

test("malformed questions are errors, not denials", () => {
  const { access, ann } = openAccess();
  const long = "x".repeat(4097);
  access.created("s", long.slice(1), ann);
  for (const [serverId, threadId] of [
    ["", "t"],
    ["s", ""],
    [long, "t"],
    ["s", long],
  ] as const) {
    assert.throws(() => access.allows(serverId, threadId, ann), INVALID_CONVERSATION);
    assert.throws(() => access.set(serverId, threadId, "shared", 1), INVALID_CONVERSATION);
  }
  for (const [mode, revision] of [
    ["Private", 1],
    ["private", 0],
    ["private", 1.5],
  ] as const) {
    assert.throws(() => access.set("s", "t", mode as ThreadAccessMode, revision, ann), INVALID_POLICY);
  }
});

test("spaces narrow what may be read, and their changes are passed on", () => {
  let announce = () => {};
  let left = false;
  const allowed = new Set<string | undefined>();
  const spaces = {
    allows: (actorId: string | undefined) => allowed.has(actorId),
    subscribe: (listener: () => void) => {
      announce = listener;
      return () => {
        left = true;
      };
    },
  };
  const { access, ann } = openAccess({ spaces });
  access.created("s", "t", ann);
  assert.equal(access.allowsActor("", "", "anyone"), false);
  assert.throws(() => access.projection("s", "t", ann), UNAVAILABLE);
  const heard: unknown[] = [];
  access.subscribe((policy) => heard.push(policy));
  allowed.add(ann.actorId);
  announce();
  assert.deepEqual([heard, access.allows("s", "t", ann), access.allows("s", "t")], [[null], true, false]);
  access.close();
  assert.equal(left, true);
});

test("what another thread records counts at once, published or not, and is never overwritten unseen", (context) => {
  const server = openTestServerFile(context);
  const { access, actors, ann } = openAccess({}, server);
  const writer = new ThreadAccessStore(server.connect(), actors, { projection: false });
  for (const threadId of ["t", "t2"]) writer.created("s", threadId, ann, "private");
  assert.equal(access.allows("s", "t"), false, "not published yet");
  access.acceptCreated(writer.read("s", "t"));
  access.created("s", "t2", null, "shared");
  assert.equal(access.allows("s", "t2"), false, "the first record wins");
  assert.equal(access.allows("s", "t"), false);

  writer.set("s", "t", "shared", 1, ann);
  access.acceptCreated(writer.read("s", "t"));
  assert.equal(access.read("s", "t").revision, 1, "an entry is never replaced");
  assert.throws(() => access.set("s", "t", "shared", 1, ann), CHANGED);
  assert.equal(access.set("s", "t", "private", 2, ann).revision, 3);
});

test("a server with more conversations than fit into memory starts and goes on", () => {
  const server = openTestServerDatabase();
  server.database.exec(`
    WITH RECURSIVE numbers (n) AS (VALUES (1) UNION ALL SELECT n + 1 FROM numbers WHERE n < 5000)
    INSERT INTO thread_access SELECT 's', format('%04000d', n), NULL, 'shared', 1, 0 FROM numbers`);
  const { access, actors, ann } = openAccess({}, server);
  access.created("s", "new", ann, "private");
  const restarted = new ThreadAccessStore(server, actors);
  for (const store of [access, restarted]) {
    assert.deepEqual(
      [store.allows("s", "new", ann), store.allows("s", "new"), store.allows("s", "old")],
      [true, false, true],
    );
  }
});
