/*
 * Exercises ActorStore against SQLite test databases: which contexts stay current, what a failed
 * write leaves behind, when commits from another connection become visible, and what closing a
 * store ends. Each test opens a database of its own, and time comes from the test server's clock,
 * which a test can move by hand. Rows needed in bulk are inserted by SQL, past the store and its
 * checks.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestServerDatabase, openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import { createBot, signInHuman } from "../../testing/test-actors.ts";
import { ActorStore } from "./actor-store.ts";

function openActors(options?: { permissionProjection?: boolean }) {
  const server = openTestServerDatabase();
  return { server, clock: server.clock, actors: new ActorStore(server, server.clock.now, options) };
}

test("one authority names a database and everyone in it, whoever opens it", (context) => {
  const server = openTestServerFile(context);
  const first = new ActorStore(server, server.clock.now);
  // A second connection to the same file, so an equal authority below must come from the database
  // and not from state that the stores share.
  const second = new ActorStore(server.connect(), server.clock.now);
  assert.match(first.authority, /^[0-9a-f-]{36}$/);
  assert.equal(second.authority, first.authority);
  assert.ok(second.createSession("Bot").id.startsWith(`session://${first.authority}/`));
});

test("a store opens and answers while another connection holds the write lock", (context) => {
  const server = openTestServerFile(context);
  const writer = new ActorStore(server, server.clock.now);
  const ann = signInHuman(writer, server.clock, "Ann");
  const reader = server.connect();
  // With no busy timeout a refused lock fails at once. Waiting couldn't help, since the connection
  // that holds the lock is on this same thread and goes on only when the callback returns.
  reader.database.exec("PRAGMA busy_timeout=0");
  server.database.transaction(() => {
    const actors = new ActorStore(reader, server.clock.now);
    assert.equal(actors.isCurrent(ann), true);
    assert.equal(actors.can(ann, actors.managementResource, "manage"), false);
  });
});

// Both ways of reading have to give the same answers, so the next two tests run once with the
// projection and once without it.
for (const permissionProjection of [true, false]) {
  const reads = permissionProjection ? "from memory" : "from the database";

  test(`switching an actor off and on retires what it held before (${reads})`, () => {
    const { actors, clock } = openActors({ permissionProjection });
    const contexts = [signInHuman(actors, clock, "Ann"), createBot(actors, clock, "Bot")];
    for (const context of contexts) {
      assert.equal(actors.isCurrent(context), true);
      // Enabling an actor that is already enabled matches no row in the UPDATE, so the generation
      // stays at 1 and the context survives. Disabling then makes it 2, and enabling again makes
      // it 3.
      actors.setEnabled(context.actorId, true, "test");
      assert.equal(actors.isCurrent(context), true);
      actors.setEnabled(context.actorId, false, "test");
      assert.equal(actors.isCurrent(context), false);
      actors.setEnabled(context.actorId, true, "test");
      // Being enabled again doesn't revive the old context, because the generation has moved on
      // since it was made.
      assert.equal(actors.isCurrent(context), false);
      assert.equal(actors.get(context.actorId)?.generation, 3);
      // The call that changed no row is audited too, so three calls leave three entries. Taking
      // the newest three keeps the first actor's entries out of the second actor's turn.
      assert.deepEqual(
        actors
          .audit()
          .slice(0, 3)
          .map(({ action }) => action),
        ["enable", "disable", "enable"],
      );
    }
  });

  test(`a context is current only as long and for whom it was made (${reads})`, () => {
    const { actors, clock } = openActors({ permissionProjection });
    const ann = signInHuman(actors, clock, "Ann");
    const bot = createBot(actors, clock, "Bot");
    const other = createBot(actors, clock, "Other");
    // Each copy differs from a valid context in one field. An expiry equal to the present time
    // counts as expired, and a bot's context may not outlast what was issued, not even by 1.
    for (const context of [
      { ...ann, expiresAt: clock.time },
      { ...ann, expiresAt: clock.time + 0.5 },
      { ...ann, credentialId: bot.credentialId },
      { ...ann, actorId: "human://nobody" },
      { ...bot, credentialId: null },
      { ...bot, credentialId: other.credentialId },
      { ...bot, expiresAt: bot.expiresAt + 1 },
    ]) {
      assert.equal(actors.isCurrent(context), false, JSON.stringify(context));
    }
    // A context may end earlier than its credential, but not later.
    assert.equal(actors.isCurrent({ ...bot, expiresAt: bot.expiresAt - 1 }), true);
    // The expiry itself is already outside the valid time: at exactly that moment the context is
    // no longer current.
    clock.time = bot.expiresAt;
    assert.equal(actors.isCurrent(bot), false);
  });
}

test("a failed write changes nothing and tells nobody", () => {
  const { actors } = openActors();
  const { id } = actors.createSession("Bot");
  let notices = 0;
  // Subscribed after the bot was created, so that its creation isn't counted and the total has to
  // stay at 0.
  actors.onAuthorityChanged(() => {
    notices += 1;
  });
  // setEnabled hands the operator to the audit only after its UPDATE has run. The error therefore
  // comes in the middle of the write, and the bot stays enabled only if the whole write is rolled
  // back.
  for (const operator of ["", "x".repeat(513)]) {
    assert.throws(() => actors.setEnabled(id, false, operator), { message: "Invalid actor operator" });
  }
  assert.throws(() => actors.setEnabled("session://nobody", false, "test"), { message: "Invalid actor" });
  // The cast gets a string past the type checker. The check at run time refuses it before a write
  // begins.
  assert.throws(() => actors.setEnabled(id, "yes" as never, "test"), { message: "Invalid actor" });
  for (const name of ["", " ", "a\nb", "x".repeat(257)]) {
    assert.throws(() => actors.createSession(name), { message: "Invalid actor name" });
  }
  assert.equal(actors.get(id)?.enabled, true);
  // The list is read from the table itself, so this also shows that none of the refused names left
  // a row.
  assert.equal(actors.list().length, 1);
  assert.equal(notices, 0);
});

test("what another thread commits is seen once it is announced", (context) => {
  const server = openTestServerFile(context);
  const owner = new ActorStore(server, server.clock.now, { permissionProjection: false });
  const network = new ActorStore(server.connect(), server.clock.now);
  const changed: string[] = [];
  network.onAuthorityChanged(() => changed.push("authority"));
  network.onIdentityChanged((id) => changed.push(id));
  const { id } = owner.createSession("Bot");
  // The commit went through another connection, and this store still answers from what it had
  // loaded before.
  assert.equal(network.get(id), null);
  // This reloads the projection first and then passes the id to the identity listeners, hence the
  // order of the two notices.
  network.ownerCommitted(id);
  assert.deepEqual(network.get(id), owner.get(id));
  assert.deepEqual(changed, ["authority", id]);
});

test("credentials that expired a day ago don't fill the projection", () => {
  const { actors, clock, server } = openActors();
  const { id } = actors.createSession("Bot");
  server.database.transaction(() => {
    const add = server.database.prepare("INSERT INTO actor_credentials VALUES (?, ?, '', 1, ?, 1)");
    // 86,400,000 ms are one day, so every one of these rows had expired long before the store
    // reads them.
    for (let index = 0; index < 100_000; index += 1) add.run(`old-${index}`, id, clock.time - 86_400_000);
  });
  // Covers both ways to load: the existing store reloads here, and a new one loads in its
  // constructor below.
  actors.ownerCommitted();
  assert.equal(new ActorStore(server, clock.now).get(id)?.displayName, "Bot");
});

test("the audit shows the newest thousand entries, newest first", () => {
  const { actors, server } = openActors();
  server.database.transaction(() => {
    // All entries carry the time 0, so only the id can put them in order. Of 1 to 1001 the limit
    // keeps 1001 down to 2, and entry 1 drops out.
    const add = server.database.prepare("INSERT INTO actor_audit VALUES (?, 0, 'test', 'a', 'enable', NULL)");
    for (let id = 1; id <= 1001; id += 1) add.run(id);
  });
  const ids = actors.audit().map(({ id }) => id);
  assert.deepEqual([ids.length, ids[0], ids.at(-1)], [1000, 1001, 2]);
});

test("a closed store answers nothing, and the owner's connection stays open", () => {
  const { actors, server } = openActors();
  const { id } = actors.createSession("Bot");
  actors.close();
  // The messages differ because get goes through the permission side of the core, while list runs
  // a statement of its own.
  assert.throws(() => actors.get(id), { message: "Permission repository is closed" });
  assert.throws(() => actors.list(), { message: "Server repository is closed" });
  assert.throws(() => actors.createSession("Bot"));
  assert.equal(new ActorStore(server).get(id)?.displayName, "Bot");
});

test("a server with more rights than fit into memory starts, and rights are given and taken as before", () => {
  const { server, clock, actors } = openActors();
  const ann = signInHuman(actors, clock, "Ann");
  const bot = createBot(actors, clock, "Bot");
  // The numbers run from 1 to 9000, and each is padded with zeros to 4000 digits. That makes 9000
  // resource names of 4008 characters, about 36 million characters of grants for a single bot.
  server.database.exec(`
    WITH RECURSIVE numbers (n) AS (VALUES (1) UNION ALL SELECT n + 1 FROM numbers WHERE n < 9000)
    INSERT INTO actor_grants SELECT '${bot.actorId}', format('human://%04000d', n), 'message.send', 1 FROM numbers`);
  // The first store was opened before the table grew, and the second has to start with it full. In
  // both, can must follow each setGrant at once.
  for (const store of [actors, new ActorStore(server, clock.now)]) {
    for (const granted of [true, false]) {
      store.setGrant(bot.actorId, ann.actorId, "message.send", granted, "test");
      assert.equal(store.can(bot, ann.actorId, "message.send"), granted);
    }
  }
});
