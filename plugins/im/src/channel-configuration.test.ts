/*
 * Checks through the switchboard store, on an in-memory database, how channels, routes,
 * conversation bindings, sender links and identity challenges are kept. Each case opens its own
 * store with a clock that the test moves by hand, so expiry can be tried to the millisecond.
 * Channel writes carry the revision they were based on, and the cases follow that number step by
 * step. After a refused write, several cases read the state again to show that nothing changed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ImChannelConfig } from "./channel-configuration.ts";
import { SwitchboardStore } from "./switchboard-store.ts";

const CONFIG = { id: "team", provider: "chat", ownerId: "ann", name: "Team", botId: null };
const MINUTE = 60_000;
const conflict = { message: "revision_conflict" };

function openStore() {
  const clock = { now: 1_000_000 };
  return { clock, store: new SwitchboardStore(":memory:", () => clock.now) };
}

test("each write of a channel names the revision that it has read", () => {
  const { store } = openStore();
  // The secret is not among the stored config fields, so the returned channel lacks it.
  const made = store.saveChannel({ ...CONFIG, secret: "token" } as ImChannelConfig, true, null);
  assert.deepEqual(made, { ...CONFIG, revision: 1, route: null, draft: null, enabled: true });
  assert.equal(store.saveChannel({ ...CONFIG, name: "Crew" }, false, 1).revision, 2);
  // In turn: an outdated revision, another owner with the current revision, an outdated route, and
  // an unknown channel with and without a revision. An undefined revision must not be taken for
  // null, which would create the channel.
  for (const write of [
    () => store.saveChannel(CONFIG, true, 1),
    () => store.saveChannel({ ...CONFIG, ownerId: "bob" }, true, 2),
    () => store.route("team", 1, "all", true),
    () => store.route("unknown", 1, "all", true),
    () => store.route("unknown", undefined as never, "all", true),
    () => store.saveChannel({ ...CONFIG, id: "unknown" }, true, undefined as never),
  ]) {
    assert.throws(write, conflict);
  }
  assert.deepEqual(store.channel("team"), {
    ...CONFIG,
    name: "Crew",
    revision: 2,
    route: null,
    draft: null,
    enabled: false,
  });
  assert.deepEqual([store.channels("ann").length, store.channels("bob").length], [1, 0]);
});

test("a published route takes the place of the one before, which the channel's history keeps", () => {
  const { store } = openStore();
  store.saveChannel(CONFIG, true, null);
  const draft = store.route("team", 1, "first", false);
  assert.deepEqual([draft.revision, draft.route, draft.draft], [2, null, "first"]);
  // Each publish raises the revision by one, so the 25 publishes lead from 2 to 27.
  for (let revision = 2; revision < 27; revision += 1) store.route("team", revision, `route ${revision}`, true);
  const { revision, route, draft: saved } = store.channel("team")!;
  assert.deepEqual([revision, route, saved], [27, "route 26", "route 26"]);

  const versions = store.versions("team");
  // 25 routes were replaced, the first of them null, but only the newest 20 are listed. The last
  // publish found revision 26 with "route 25" and kept that pair.
  assert.equal(versions.length, 20);
  assert.deepEqual({ ...versions[0] }, { revision: 26, source: "route 25", created_at: 1_000_000 });
});

test("a removed channel is gone with all that led to it, and its id is never given again", () => {
  const { store } = openStore();
  store.saveChannel(CONFIG, true, null);
  store.bind("team", "chat-1", { serverId: "s", threadId: "t" });
  store.linkSender("team", "U1", "ann");
  store.challenge("hash", "team", "ann");
  store.removeChannel("team");
  // Removing an unknown channel does nothing and raises no error.
  store.removeChannel("unknown");
  assert.deepEqual([store.channels(), store.channel("team"), store.get("team", "chat-1")], [[], null, null]);
  assert.deepEqual([store.allSenderLinks(), store.peekChallenge("hash", "team")], [{}, null]);
  // The row stays, marked as deleted. That is why an update finds no channel to change, and an
  // insert with the same id breaks the UNIQUE rule.
  assert.deepEqual([store.hasChannel("team"), store.channelIds()], [true, ["team"]]);
  assert.throws(() => store.saveChannel(CONFIG, true, 1), conflict);
  assert.throws(() => store.saveChannel(CONFIG, true, null), /UNIQUE/);
});

test("an outside conversation leads to the one that it was bound to last", () => {
  const { store } = openStore();
  store.bind("team", "chat-1", { serverId: "s", threadId: "first" });
  store.bind("team", "chat-1", { serverId: "s", threadId: "second" });
  assert.deepEqual(store.get("team", "chat-1"), { serverId: "s", threadId: "second" });
  assert.throws(() => store.bind("team", "chat-1", { serverId: "", threadId: "t" }), {
    message: "Invalid conversation reference",
  });
});

test("a sender speaks for one actor until it is unlinked", () => {
  const { store } = openStore();
  // This id would set the prototype if it were assigned to an ordinary object. Object.fromEntries
  // defines it as a member of its own, so the link shows up among the entries.
  store.linkSender("team", "__proto__", "ann");
  // Linking the same pair again is accepted. Only a different actor is a conflict.
  store.linkSender("team", "__proto__", "ann");
  assert.throws(() => store.linkSender("team", "__proto__", "bob"), { message: "identity_conflict" });
  store.linkSender("other", "U1", "bob");
  assert.deepEqual(Object.entries(store.senderLinks("team")), [["__proto__", "ann"]]);
  assert.deepEqual(Object.keys(store.allSenderLinks()).sort(), ["other", "team"]);
  store.unlinkSender("team", "__proto__");
  store.linkSender("team", "__proto__", "bob");
});

test("a challenge links its sender once, within five minutes", () => {
  const { store, clock } = openStore();
  store.challenge("cancelled", "team", "ann");
  // A second challenge for the same channel and actor deletes the first, so "cancelled" no longer
  // leads to anyone.
  store.challenge("hash", "team", "ann");
  assert.equal(store.consumeChallenge("cancelled", "team", "U1"), null);
  assert.equal(store.peekChallenge("hash", "other"), null);
  // The last millisecond in which the challenge counts. At exactly five minutes, as for "late"
  // below, it has expired.
  clock.now += 5 * MINUTE - 1;
  const refuse = () => {
    throw new Error("refused");
  };
  // The check raises before the link is made and the challenge deleted, so the hash can still be
  // used.
  assert.throws(() => store.consumeChallenge("hash", "team", "U1", refuse), { message: "refused" });
  store.linkSender("team", "U2", "bob");
  // U2 already speaks for bob, so linking it to ann fails, and the challenge is still there for U1
  // on the next line.
  assert.throws(() => store.consumeChallenge("hash", "team", "U2"), { message: "identity_conflict" });
  assert.equal(store.consumeChallenge("hash", "team", "U1"), "ann");
  // The successful call has deleted the challenge, so the same hash doesn't work twice.
  assert.equal(store.consumeChallenge("hash", "team", "U1"), null);
  assert.deepEqual(store.senderLinks("team"), { U1: "ann", U2: "bob" });

  store.challenge("late", "team", "ann");
  clock.now += 5 * MINUTE;
  assert.equal(store.peekChallenge("late", "team"), null);
});
