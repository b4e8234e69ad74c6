/*
 * Drives the channel sync commands against an in-process collaboration world and checks results,
 * stored history, announced changes and error codes. Most tests build on one fixture: a group
 * bound to the source "room" by a connection that has already been configured. That order matters,
 * because commands such as ingest are refused unless the connection's current run serves the
 * source. The later tests replace runs, retire sources and dissolve the group to see which state
 * survives; the last two bypass the fixture and send commands more directly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorRecord } from "@quillmoor/identity-core/types";
import { OutsideConnection } from "../../testing/outside-connection.ts";
import { openTestCollaboration, openTwoSides } from "../../testing/test-collaboration.ts";
import { channelSyncCommand } from "./native-channel-sync.ts";

/**
 * Enough for imageReady to answer ready: true, where nine zero bytes get ready: false.
 */
const PNG = new Uint8Array([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 1, 2, 3]);

function openMirroredGroup() {
  const world = openTestCollaboration();
  const ann = world.human("Ann");
  const newGroup = () => world.service.createChannelGroup(ann, "Group", [], crypto.randomUUID()).id;
  const group = newGroup();
  const outside = new OutsideConnection(world);
  outside.configure({ room: group });
  const arrival = { source: "room", id: "m1", author: "Zoe", at: 5, text: "Hello" };
  // Changes are laid over a valid arrival, so a test names just what it varies. The outer source
  // stays "room" even when the changes name another, which is how a mismatch between the two is
  // produced.
  const ingest = (changes: object = {}) =>
    outside.send("ingest", { source: "room", arrival: { ...arrival, ...changes } });
  const texts = () => world.service.channels.history(ann, group).messages.map((message) => message.text);
  return { ...world, world, ann, newGroup, group, outside, arrival, ingest, texts };
}

test("an outside message enters its group once, under the name of its sender", () => {
  const { service, ann, group, outside, arrival, ingest } = openMirroredGroup();
  assert.equal(outside.send("received", { source: "room", arrival }), null);
  const { messageId } = ingest();
  assert.deepEqual(ingest(), { messageId });
  // The first configure finds no open deliveries to announce, and the repeated ingest adds no
  // change, so a single entry remains.
  assert.deepEqual(outside.changes, [{ channelId: group }]);
  const { messages } = service.channels.history(ann, group);
  assert.deepEqual(
    messages.map(({ text, author, at, status, sender }) => [text, author, at, status, sender.kind]),
    [["Hello", "Zoe", 5, "received", "external"]],
  );
  // Its connection may have lost the text, and asks with another.
  const asked = { source: "room", arrival: { ...arrival, text: "" } };
  // The lookup does not compare the text: asked with an empty one, it returns the stored "Hello".
  assert.deepEqual(outside.send("received", asked), { messageId, text: "Hello" });
  // Reusing the id "m1" with different content is a conflict, not an edit. In the third case the
  // visible name is still "Zoe", so the sender's identity counts too.
  for (const changes of [{ text: "Bye" }, { at: 6 }, { sender: { id: "zoe-2", displayName: "Zoe" } }]) {
    assert.throws(() => ingest(changes), { message: "idempotency_conflict", code: "idempotency_conflict" });
  }
});

test("a text that was cut inside an emoji is recognised again", () => {
  const { outside, arrival, ingest } = openMirroredGroup();
  // Half of a surrogate pair cannot be stored as valid UTF-8 and comes back as U+FFFD. Comparing
  // the raw text with the stored one would therefore turn the repeat into a conflict.
  const text = "Fine \ud83d";
  const { messageId } = ingest({ text });
  assert.deepEqual(ingest({ text }), { messageId });
  const asked = { source: "room", arrival: { ...arrival, text } };
  assert.deepEqual(outside.send("received", asked), { messageId, text: "Fine \ufffd" });
});

test("an arrival that breaks a rule leaves nothing behind", () => {
  const { outside, group, ingest, texts, newGroup } = openMirroredGroup();
  for (const [why, changes] of [
    ["of another source", { source: "other" }],
    ["without a time", { at: -1 }],
    ["blank", { text: " " }],
    ["too long", { text: "x".repeat(16_385) }],
    ["with a NUL", { text: "a\0b" }],
    ["with a nameless sender", { sender: { id: "zoe", displayName: "" } }],
    ["with the identity of no image", { mediaIdentity: "i1" }],
  ] as const) {
    assert.throws(() => ingest(changes), { message: "invalid_input" }, why);
  }
  // "room" keeps its group, so this new run is accepted and merely switches images off for it. The
  // same arrival with a mediaId is then refused for that reason.
  outside.configure({ room: group, other: newGroup() }, false);
  assert.throws(() => ingest({ mediaId: "i1" }), { message: "channel_images_unavailable" });
  assert.deepEqual(texts(), []);
});

test("the image of an outside message is fetched after it, and given up only until it can be read", () => {
  const { service, ann, group, outside, ingest } = openMirroredGroup();
  const { messageId } = ingest({ text: "", mediaId: "i1" });
  const state = () => service.channels.history(ann, group).messages[0]!.image!.state;
  const ready = (bytes: unknown) => outside.send("imageReady", { source: "room", messageId, bytes });
  assert.deepEqual(outside.send("pendingImage"), { messageId, mediaId: "i1", source: "room" });
  assert.equal(state(), "pending");
  // Array elements are evaluated from left to right, so state() reads what the ready() call before
  // it has just written.
  assert.deepEqual([ready(new Uint8Array(9)), state()], [{ ready: false }, "unavailable"]);
  assert.equal(outside.send("pendingImage"), null);
  // "unavailable" takes the image off the pending list but is not final: readable bytes still make
  // it ready. Once it is ready, a later null does not take it back.
  assert.deepEqual([ready(PNG), state()], [{ ready: true }, "ready"]);
  assert.deepEqual(ready(null), { ready: true });
  assert.deepEqual(service.channels.image(ann, group, 1)?.bytes, PNG);

  ingest({ id: "m2", mediaId: "i2" });
  // The image of "m2" is still pending when the new run begins without images, so it must no
  // longer be offered for fetching.
  outside.configure({ room: group }, false);
  assert.equal(outside.send("pendingImage"), null, "the source carries images no more");
});

test("a connection finds what came through its source by a part of the text", () => {
  const { outside, ingest, service, ann, group } = openMirroredGroup();
  // Takes seq 1, so the three arrivals below get 2, 3 and 4.
  service.sendChannel(ann, group, "k1", "100% mine");
  const ids = ["100% sure", "100% Sure", "100 sure"].map((text, index) => ingest({ id: `m${index}`, text }).messageId);
  const find = (after: number, query: string) => outside.send("externalHistory", { source: "room", after, query });
  // The query is matched literally and by case. As a LIKE pattern, "% s" would also find "100
  // sure", and "100% Sure" as well if case were ignored.
  assert.deepEqual(find(0, "% s"), [{ externalId: "m0", messageId: ids[0], content: "100% sure", seq: 2 }]);
  // The after bound is exclusive: seq 2 also contains "100" but is left out.
  assert.deepEqual(
    find(2, "100").map((row: { seq: number }) => row.seq),
    [3, 4],
  );
});

test("a new run of a connection ends the one before it at once", () => {
  const { world, group, outside, ingest } = openMirroredGroup();
  const next = new OutsideConnection(world, "run-2");
  // Configure overwrites the connection's stored incarnation, so currentRun finds no row for the
  // older one any more.
  next.configure({ room: group });
  for (const method of ["claim", "pendingImage"]) {
    assert.throws(() => outside.send(method), { message: "channel_connection_retired" }, method);
  }
  assert.throws(() => ingest(), { message: "channel_connection_retired" });

  // Deactivating matches on the incarnation as well as the connection, so the outdated run updates
  // no rows and gets no error.
  outside.send("deactivate");
  assert.equal(next.send("claim"), null, "the old run ends nothing but itself");
  next.send("deactivate");
  assert.throws(() => next.send("claim"), { message: "channel_connection_retired" });
  // Starts the run again with no bindings. The connection is active, so currentRun passes, but
  // "room" stays inactive and the refusal now concerns the source instead of the connection.
  next.configure({});
  const arrival = { source: "room", id: "m1", author: "Zoe", at: 5, text: "Hello" };
  assert.throws(() => next.send("ingest", { source: "room", arrival }), { message: "channel_source_retired" });
});

test("a source stays with its connection and its group until it is retired", () => {
  const { world, database, ann, newGroup, group, outside, ingest, texts } = openMirroredGroup();
  const other = newGroup();
  const direct = world.service.openChannelDirect(ann, grantedPeer()).id;
  const stranger = new OutsideConnection(world, "run-1", "stranger");
  const configuring =
    (connection: OutsideConnection, ...bindings: [string, string][]) =>
    () =>
      connection.send("configure", { bindings: bindings.map(([source, channelId]) => ({ source, channelId })) });
  // These all fail while the bindings are being checked, before configure writes anything, so
  // "room" is still served afterwards. A binding needs a channel whose peerId is exactly null,
  // which rules out both a direct channel and an unknown one. The limit of 256 is tested before
  // duplicates, so 257 equal bindings give invalid_input.
  for (const [why, configure, message] of [
    ["another connection's source", configuring(stranger, ["room", group]), "channel_connection_conflict"],
    ["a source of another group", configuring(outside, ["room", other]), "channel_binding_conflict"],
    ["a source twice", configuring(outside, ["new", other], ["new", group]), "invalid_channel_binding"],
    ["a group twice", configuring(outside, ["new", other], ["newer", other]), "invalid_channel_binding"],
    ["a direct channel", configuring(outside, ["new", direct]), "invalid_channel_binding"],
    ["no channel", configuring(outside, ["new", "nowhere"]), "invalid_channel_binding"],
    ["too many", configuring(outside, ...Array(257).fill(["new", other])), "invalid_input"],
  ] as const) {
    assert.throws(configure, { message }, why);
  }
  // "second" is an unknown source and passes the ownership check. The insert then fails on the
  // group, because its conflict clause covers the source column alone.
  assert.throws(configuring(stranger, ["second", group]), /UNIQUE/, "a second source for a group replaces no other");
  assert.throws(() => stranger.send("retireSource", { source: "room" }), { message: "channel_source_retired" });

  const { messageId } = ingest();
  // Only some connections to the database enforce its foreign keys.
  database.exec("PRAGMA foreign_keys = OFF");
  assert.equal(outside.send("retireSource", { source: "room" }), null);
  assert.equal(outside.send("retireSource", { source: "room" }), null, "again");
  // Works only if retiring removed the owner row explicitly. A leftover row would survive the
  // insert's DO NOTHING, and the ingest below would be refused because "room" would still belong
  // to the first connection.
  configuring(stranger, ["room", group])();
  const arrival = { source: "room", id: "m1", author: "Zoe", at: 5, text: "Hello" };
  assert.deepEqual(stranger.send("ingest", { source: "room", arrival }), { messageId }, "known from its earlier life");
  assert.deepEqual(texts(), ["Hello"]);

  function grantedPeer() {
    const bot = world.bot("Helper");
    world.grant(ann, bot.actorId, "message.send");
    return bot.actorId;
  }
});

test("a dissolved group takes no source and no message, and keeps the source that it had", () => {
  const { service, ann, group, outside, ingest } = openMirroredGroup();
  service.dissolveChannelGroup(ann, group, service.channels.lifecycle(group).revision, "k1");
  assert.throws(() => ingest(), { message: "channel_source_retired" });
  const binding = { source: "room", channelId: group };
  assert.throws(() => outside.send("addSource", { binding }), { message: "channel_dissolved" });
  // Configure does not fail on a dissolved group; it skips activating the source, whose row stays
  // inactive.
  outside.configure({ room: group });
  // For a dissolved group, retiring keeps the row and marks it inactive instead of deleting it, so
  // the source remains tied to this group.
  outside.send("retireSource", { source: "room" });
  outside.configure({ room: group });
  assert.throws(() => ingest(), { message: "channel_source_retired" });
});

test("a connection without a name begins with its first source", () => {
  const world = openTestCollaboration();
  const ann = world.human("Ann");
  const channelId = world.service.createChannelGroup(ann, "Group", [], "k1").id;
  const send = (method: string, params: object) =>
    channelSyncCommand(world.service, world.database, { method, params: { incarnation: "run-1", ...params } }).result;
  const binding = { source: "room", channelId };
  // Naming "legacy" outright does not start its run; leaving the name out does. After that first
  // addSource, the explicit name works too.
  assert.throws(() => send("addSource", { binding, connectionId: "legacy" }), {
    message: "channel_connection_retired",
  });
  assert.equal(send("addSource", { binding }), null);
  assert.equal(send("claim", { connectionId: "legacy" }), null);
  // The first run's row is left as it is on conflict, so an unnamed addSource cannot replace
  // "run-1" with "run-2".
  assert.throws(() => send("addSource", { binding, incarnation: "run-2" }), { message: "channel_connection_retired" });
  assert.throws(() => send("claim", { connectionId: "Legacy" }), { message: "invalid_channel_connection" });

  // Leaves a source without an owner row, which counts as belonging to "legacy". A named
  // connection is therefore refused, while the unnamed one may configure it and thereby writes the
  // missing row.
  world.database.exec("DELETE FROM actor_channel_source_owners");
  const named = new OutsideConnection(world);
  assert.throws(() => named.configure({ room: channelId }), { message: "channel_connection_conflict" });
  send("configure", { bindings: [binding] });
  assert.equal(world.database.prepare("SELECT * FROM actor_channel_source_owners").all().length, 1);
});

test("a connection reserves the people of its directory, whom the network side knows from then on", async (t) => {
  const { service, actors } = openTwoSides(t);
  const send = (method: string, params: object = {}) => service.synchronizeChannels({ method, params });
  assert.deepEqual(await send("connectionCapabilities"), { version: 1 });
  const reservation = { binding: { provider: "directory", subject: "zoe" }, loginProvider: "login", alias: "zoe" };
  const reserved = (await send("reserveHuman", { reservation })) as ActorRecord;
  assert.deepEqual(await send("reserveHuman", { reservation }), reserved);
  // The reserved person exists as a disabled actor, and the other side's lookup returns the same
  // record.
  assert.deepEqual([reserved.enabled, actors.get(reserved.id)], [false, reserved]);
  // "constructor" is inherited by ordinary objects, so a command lookup must not mistake it for a
  // command.
  for (const method of ["constructor", "quillmoor/channels/list"]) {
    await assert.rejects(send(method), { message: "unsupported_channel_sync_command" });
  }
});
