/*
 * Follows messages through the journal by way of the store: from admission through claiming and
 * settling a reply to expiry and deletion. Each test opens its own store, and time passes only
 * when a test moves the clock, so deadlines and ages can be hit to the millisecond. States are
 * mostly set by a direct patch, which skips the steps that would normally lead there. Tests that
 * need a second connection to the same data use a file, as a database in memory belongs to one
 * connection.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { openConnection } from "@quillmoor/sqlite-node/connection";
import { openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { switchboardMigrations } from "./migrations.ts";
import { SwitchboardStore } from "./switchboard-store.ts";
import { incomingMessage } from "./testing/incoming-message.ts";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

/** A store whose clock stands still until it is moved. */
function openStore(path = ":memory:") {
  // The store reads this object at each call, so a test moves time by assigning to "now". Starting
  // at day 100 keeps the time of a week ago above zero.
  const clock = { now: 100 * DAY };
  return { clock, store: new SwitchboardStore(path, () => clock.now) };
}

/** With an explicit reply that is due within a minute. */
function acceptWithTool(store: SwitchboardStore, id: string, now: number): void {
  // A new message is in state "routing", in which no reply can be claimed, so the patch has to
  // follow. The reference contains the id because a unique index covers the references.
  store.accept(incomingMessage(id));
  store.patch(id, {
    state: "accepted",
    reply_mode: "tool",
    reply_ref: `ref-${id}`,
    reply_expires_at: now + MINUTE,
    conversation_ref: "conversation",
  });
}

function temporaryPath(context: { after(action: () => void): void }): string {
  return join(temporaryDirectory(context), "im.sqlite");
}

/** Stores messages "m0", "m1" and so on, one a millisecond, as another process would. */
function fill(path: string, count: number, state: string, start: number): void {
  // The series runs from 0 to count - 1, so 1,022 messages end with "m1021", created at start +
  // 1021. Its first row doesn't depend on the count, which must therefore be at least 1.
  const connection = openConnection(path);
  connection
    .prepare(`
      WITH RECURSIVE series (n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM series WHERE n + 1 < ?)
      INSERT INTO im_messages (id, channel_id, fingerprint, actor_id, source, text, route_revision, state, created_at,
        updated_at)
      SELECT 'm' || n, 'channel', 'f', 'ann', 's', 'Hello', 1, ?, ? + n, 0 FROM series`)
    .run(count, state, start);
  connection.close();
}

test("a store from before reply attempts keeps its messages", (context) => {
  const path = temporaryPath(context);
  // Without a store id, the registry adds nothing to the owner's own three.
  const { database } = openManagedDatabase({ path, migrations: switchboardMigrations });
  database.exec(`
    INSERT INTO im_messages (id, channel_id, fingerprint, actor_id, source, text, route_revision, state, created_at,
      updated_at, reply_text) VALUES ('old', 'channel', 'f', 'ann', 's', 'Hello', 1, 'reply_failed', 1, 1, 'Hi')`);
  database.close();

  const { store } = openStore(path);
  // The three migrations above and the one that comes with the store's own opening make version 4.
  assert.deepEqual([store.outcome.status, store.outcome.appliedVersion], ["migrated", 4]);
  assert.equal(store.message("old")?.reply_attempt, null);
  // The old row has no attempt, and the claim compares that column with IS, which matches null
  // where "=" would not. The text must equal the stored reply for a resend.
  assert.ok(store.claimReply("old", "Hi", "resend"));
  store.close();
  const again = openStore(path).store;
  assert.equal(again.outcome.status, "up-to-date");
  again.close();
});

test("a final reply is sent once, with the text that was prepared for the message's request", () => {
  const { store } = openStore();
  store.accept(incomingMessage("m"));
  // Still "routing": a final reply can be claimed only in "reply_pending", which prepareReply
  // sets.
  assert.equal(store.claimReply("m", "Hi", "final"), null);
  store.patch("m", { state: "accepted" });
  store.submitted("m", "request");
  assert.equal(store.prepareReply("m", "another request", "Hi"), false);
  assert.equal(store.prepareReply("m", "request", "Hi"), true);
  // Reporting the submission again must not move the message back from "reply_pending" to
  // "submitted", or the claim below would find nothing to send.
  store.submitted("m", "request");

  assert.equal(store.claimReply("m", "Something else", "final"), null);
  const attempt = store.claimReply("m", "Hi", "final");
  assert.equal(store.claimReply("m", "Hi", "final"), null);
  assert.equal(store.settleReply("m", attempt!.token, "delivered", null), true);
  // The token still matches, but a delivered message is no longer in a state that can be settled.
  assert.equal(store.settleReply("m", attempt!.token, "reply_failed", "late"), false);
  assert.equal(store.message("m")?.state, "delivered");
});

test("an attempt that was superseded can't settle the one after it", () => {
  const { store, clock } = openStore();
  acceptWithTool(store, "m", clock.now);
  const first = store.claimReply("m", "Hi")!;
  // Turns the running attempt into "reply_unknown" but leaves its token in place. Only the next
  // claim replaces the token and so shuts out the first attempt.
  store.interruptUncertain();
  assert.deepEqual(store.message("m")?.error, "delivery_unconfirmed");

  // Kinds are compared as plain strings, so "constructor", which every object inherits, is refused
  // like any unknown kind.
  for (const kind of ["tool", "final", "constructor"]) assert.equal(store.claimReply("m", "Hi", kind), null);
  assert.equal(store.claimReply("m", "Something else", "resend"), null);
  const second = store.claimReply("m", "Hi", "resend")!;
  assert.equal(store.settleReply("m", first.token, "reply_failed", "too late"), false);
  // An interrupted attempt may still report its outcome, as long as no later claim has replaced
  // its token.
  store.interruptUncertain();
  assert.equal(store.settleReply("m", second.token, "delivered", null), true);
});

for (const [why, token, state] of [
  ["another state", "token", "accepted"],
  ["no token", "", "delivered"],
] as const) {
  test(`a reply isn't settled with ${why}`, () => {
    // The arguments are checked before the database is asked, so the store needs no message "m".
    assert.throws(() => openStore().store.settleReply("m", token, state, null), { message: "Invalid reply outcome" });
  });
}

test("an explicit reply is given up once its deadline has passed", () => {
  const { store, clock } = openStore();
  acceptWithTool(store, "late", clock.now);
  acceptWithTool(store, "sent", clock.now);
  store.accept(incomingMessage("without deadline"));
  store.patch("without deadline", { state: "accepted", reply_mode: "tool" });
  store.claimReply("sent", "Hi");

  // Exactly the deadline, which already counts as passed: a claim needs a deadline later than now.
  clock.now += MINUTE;
  assert.equal(store.claimReply("late", "Hi"), null);
  // An explicit reply without a deadline can't be claimed, but it doesn't expire either, because a
  // comparison with NULL is never true.
  assert.equal(store.claimReply("without deadline", "Hi"), null);
  // Only "late" is given up. "sent" has the same deadline, but its claim has moved it to
  // "reply_attempting", which expiry leaves alone.
  assert.equal(store.prune(), 1);
  const states = ["late", "sent", "without deadline"].map((id) => store.message(id)?.state);
  assert.deepEqual(states, ["reply_failed", "reply_attempting", "accepted"]);
  assert.equal(store.message("late")?.error, "reply_expired");

  acceptWithTool(store, "next", clock.now);
  clock.now += MINUTE;
  // Storing a challenge gives up overdue replies as well; no prune is called here.
  store.challenge("hash", "channel", "ann");
  assert.equal(store.message("next")?.state, "reply_failed");
});

test("a patch sets the columns that a caller may set, and no others", () => {
  const { store, clock } = openStore();
  store.accept(incomingMessage("m"));
  store.patch("m", { request_id: "r", error: "e" });
  const before = { ...store.message("m") };
  // Moved on so that an unwanted write would show in updated_at.
  clock.now += 1;
  // Column names come from a fixed list and never from the keys of the patch. With no known key
  // left, the patch returns without a write.
  store.patch("m", { text: "changed", "state = 'failed' --": 1 } as object);
  assert.deepEqual({ ...store.message("m") }, before);
  // A key that is present but undefined clears its column; only a missing key leaves it as it is.
  store.patch("m", { error: undefined });
  assert.deepEqual({ ...store.message("m") }, { ...before, error: null, updated_at: clock.now });
});

test("1,024 messages are in flight at most, whoever admitted them", (context) => {
  const path = temporaryPath(context);
  const { store, clock } = openStore(path);
  store.accept(incomingMessage("first"));
  // With "first" these make 1,023, so "last" takes the final place and the next one is refused
  // before anything is stored.
  fill(path, 1022, "reply_pending", clock.now);
  store.accept(incomingMessage("last"));
  assert.throws(() => store.accept(incomingMessage("one too many")), { message: "busy" });
  assert.equal(store.message("one too many"), null);
  store.patch("m1", { state: "ignored" });
  store.accept(incomingMessage("next"));
  store.close();
});

test("settled messages stay for a week, the newest 10,000 of them, and open ones for as long as they are open", (context) => {
  const path = temporaryPath(context);
  const { store, clock } = openStore(path);
  const start = clock.now;
  store.accept(incomingMessage("open"));
  fill(path, 10_050, "delivered", start);
  // The prune comes before the insert: 10,050 settled messages are 50 too many, and "m0" to "m49"
  // are the oldest.
  assert.equal(store.accept(incomingMessage("new")), 50);
  assert.deepEqual([store.message("m49"), store.message("m50")?.state], [null, "delivered"]);
  store.patch("new", { state: "failed" });
  // Failing makes "new" the 10,001st settled message. It was created at the start, before "m50",
  // so it is itself the one that goes.
  assert.equal(store.prune(), 1);

  // A week ago is now start + 9000. Only what is strictly older goes, which is "m50" to "m8999",
  // or 8,950 messages, while "m9000" lies on the limit and stays.
  clock.now = start + 9000 + 7 * DAY;
  assert.equal(store.prune(), 9000 - 51 + 1);
  assert.equal(store.prune(), 0);
  assert.deepEqual(
    ["open", "new", "m8999", "m9000"].map((id) => store.message(id)?.state),
    ["routing", undefined, undefined, "delivered"],
  );
  store.close();
});

test("a page of messages begins with the newest and has at most 500", () => {
  const { store } = openStore();
  // The clock stands still, so all have the same creation time and the order of insertion decides
  // which is newest.
  for (let count = 0; count < 501; count += 1) store.accept(incomingMessage(`m${count}`));
  assert.deepEqual(
    store.messages("channel", 2).map(({ id }) => id),
    ["m500", "m499"],
  );
  assert.deepEqual([store.messages("channel").length, store.messages("channel", 1000).length], [100, 500]);
  for (const limit of [0, -1, 1.5, Number.NaN]) assert.throws(() => store.messages("channel", limit), TypeError);
});

test("a conversation shows its explicit replies, and a sender only the own ones", () => {
  const { store, clock } = openStore();
  for (const id of ["open", "ignored", "sent", "expired"]) {
    acceptWithTool(store, id, clock.now);
    clock.now += 1;
  }
  // Bob's message has neither a reference nor a deadline, so it is no anchor and doesn't count as
  // an explicit reply that may still be sent.
  store.accept({ ...incomingMessage("bob's"), actor_id: "bob" });
  store.patch("bob's", { state: "accepted", reply_mode: "tool", conversation_ref: "conversation" });
  store.patch("ignored", { state: "ignored" });
  store.patch("expired", { reply_expires_at: clock.now });
  store.settleReply("sent", store.claimReply("sent", "Hi")!.token, "delivered", null);

  const ids = (rows: readonly { id: string }[]) => rows.map(({ id }) => id);
  // This call prunes first, which turns "expired" into "reply_failed". It drops out here but stays
  // readable below.
  assert.deepEqual(ids(store.toolMessages("conversation")), ["sent", "open"]);
  assert.deepEqual(ids(store.readableMessages("conversation", "channel", "ann")), ["expired", "sent", "open"]);
  assert.deepEqual(ids(store.readableAnchor("conversation")), ["expired", "sent", "open"]);
  // Anchors are chosen whatever their state, so "ignored" is among them. The query promises no
  // order, hence the sort.
  assert.deepEqual(ids(store.anchors()).sort(), ["expired", "ignored", "open", "sent"]);
  assert.deepEqual(store.anchors("bob's"), []);
  assert.deepEqual(ids(store.recoverable("channel")), ["open", "bob's"]);

  clock.now += 7 * DAY;
  // All four anchors are now older than a week. The list applies that limit, while a lookup by id
  // doesn't.
  assert.deepEqual([ids(store.anchors()), ids(store.anchors("open"))], [[], ["open"]]);
  store.patch("open", { conversation_ref: null });
  assert.deepEqual(store.anchors("open"), []);
});
