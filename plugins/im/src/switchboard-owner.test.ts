/*
 * Checks what callers of the switchboard owner rely on: that the answers to writes are enough to
 * keep a copy in memory current, that a mismatched challenge survives, and that a kill never leads
 * to a reply being repeated unasked. The first test compares such a copy with a fresh snapshot
 * after each of many random calls. The last one kills a separate process that sends replies, then
 * reopens its file and compares the stored states with what the process had printed.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { linesUntilKilled } from "@quillmoor/encoding/testing/killed-process";
import { randomNumbers } from "@quillmoor/encoding/testing/random-numbers";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import type { ImMessageAnchor } from "./message-journal.ts";
import {
  type SwitchboardConfig,
  SwitchboardOwner,
  type SwitchboardSnapshot,
  type SwitchboardWriteResult,
} from "./switchboard-owner.ts";
import { SwitchboardStore } from "./switchboard-store.ts";
import { incomingMessage } from "./testing/incoming-message.ts";
import { openSwitchboard } from "./testing/open-switchboard.ts";

const CALLS = 3000;
const WEEK = 7 * 24 * 60 * 60 * 1000;

/** What a caller keeps in memory. */
interface Held {
  readonly config: SwitchboardConfig;
  readonly anchors: ReadonlyMap<string, ImMessageAnchor>;
}

/**
 * Keyed by id, so the order in which anchors arrive doesn't matter to the comparison.
 */
function held({ config, anchors }: SwitchboardSnapshot): Held {
  return { config, anchors: new Map(anchors.map((anchor) => [anchor.id, anchor])) };
}

/**
 * A write answers in one of three ways: "anchors" replaces the whole map, "anchor" sets one entry
 * or, without a row, deletes it, and neither means that no anchor changed. A missing config
 * likewise means the old one still holds. The map is copied, so the earlier state stays intact.
 */
function updated(before: Held, { config, anchors, anchor }: SwitchboardWriteResult<unknown>): Held {
  const after = anchors ? new Map(anchors.map((row) => [row.id, row])) : new Map(before.anchors);
  if (anchor?.row) after.set(anchor.id, anchor.row);
  else if (anchor) after.delete(anchor.id);
  return { config: config ?? before.config, anchors: after };
}

test("a caller that applies what its writes answer holds what a snapshot says", () => {
  const below = randomNumbers(20);
  const start = 1_000_000_000_000;
  let now = start;
  // Each reading moves the clock on by up to 9,999 ms, so time can also pass within a single call.
  const tick = () => {
    now += below(10_000);
    return now;
  };
  const owner = new SwitchboardOwner(new SwitchboardStore(":memory:", tick));
  const calls = randomCalls(owner, below, () => now);
  let caller = held(owner.snapshot());
  let failed = 0;
  for (let count = 0; count < CALLS; count += 1) {
    try {
      caller = updated(caller, calls[below(calls.length)]!());
    } catch {
      // As a refused write may have changed something before it failed, the caller asks anew.
      failed += 1;
      caller = held(owner.snapshot());
    }
    assert.deepEqual(caller, held(owner.snapshot()));
  }
  // If most calls were refused, the copy would mainly be compared with the snapshot it was just
  // taken from.
  assert.ok(failed < CALLS / 2, `${failed} calls failed`);
  // Within a week no anchor can leave the snapshot by age alone, a change that no write would have
  // reported.
  assert.ok(now - start < WEEK);
});

/**
 * The names come from small pools, such as 40 messages and 4 channels, so that calls keep meeting
 * rows which earlier ones have changed. Interrupting and removing a channel happen only when a
 * draw from 20 or 100 gives 0, which leaves attempts and channels in place for the other calls.
 */
function randomCalls(owner: SwitchboardOwner, below: (bound: number) => number, now: () => number) {
  const one = (name: string, count: number) => `${name}-${below(count)}`;
  const message = () => one("message", 40);
  const channel = () => one("channel", 4);
  const actor = () => one("actor", 3);
  const hash = () => one("hash", 6);
  const revision = (id: string) => owner.snapshot().config.channels.find((view) => view.id === id)?.revision ?? null;
  // Holds the last token claimed for each message. Entries stay after settling, so later calls
  // also try tokens that are used up.
  const tokens = new Map<string, string>();
  const calls: (() => SwitchboardWriteResult<unknown>)[] = [
    () => owner.bind(channel(), "chat", { serverId: "server", threadId: "thread" }),
    () => owner.accept(incomingMessage(message())),
    () => {
      const id = message();
      // At most about 83 minutes ahead, or not at all, so replies can expire during the run.
      const deadline = now() + below(5_000_000);
      return owner.patch(id, {
        state: "accepted",
        reply_mode: "tool",
        reply_ref: `ref-${id}`,
        reply_expires_at: deadline,
        conversation_ref: "conversation",
      });
    },
    () => owner.patch(message(), { state: below(2) ? "ignored" : "accepted", reply_mode: "final" }),
    () => owner.submitted(message(), "request"),
    () => owner.prepareReply(message(), "request", "Hi"),
    () => {
      // The kind is drawn without regard to the message, so many claims are refused and bring no
      // token.
      const id = message();
      const result = owner.claimReply(id, "Hi", ["tool", "final", "resend"][below(3)]);
      if (result.value) tokens.set(id, result.value.token);
      return result;
    },
    () => {
      // Until a first claim succeeds there is no entry to pick, and a token that was never issued
      // is tried instead.
      const [id, token] = [...tokens][below(tokens.size)] ?? [message(), "none"];
      return owner.settleReply(id, token, ["delivered", "reply_unknown", "reply_failed"][below(3)]!, null);
    },
    () => (below(20) ? owner.prune() : owner.interruptUncertain()),
    () => {
      const id = channel();
      return owner.saveChannel({ id, provider: "chat", ownerId: "ann", name: actor() }, below(2) === 0, revision(id));
    },
    () => {
      const id = channel();
      return owner.route(id, revision(id) ?? 1, actor(), below(2) === 0);
    },
    () => (below(100) ? owner.unlinkSender(channel(), "sender") : owner.removeChannel(channel())),
    () => owner.linkSender(channel(), "sender", actor()),
    () => owner.challenge(hash(), channel(), actor()),
    () => owner.consumeChallenge(hash(), channel(), "sender", actor()),
  ];
  return calls;
}

test("a challenge that names another actor than expected stays pending and links nobody", () => {
  const owner = new SwitchboardOwner(new SwitchboardStore(":memory:"));
  owner.challenge("hash", "channel", "ann");
  // The answer has no config here, whereas the unknown hash below answers with one, although both
  // link nobody.
  assert.deepEqual(owner.consumeChallenge("hash", "channel", "sender", "bob"), { value: null });
  assert.equal(owner.peekChallenge("hash", "channel"), "ann");
  assert.deepEqual(owner.consumeChallenge("unknown", "channel", "sender", "ann"), {
    value: null,
    config: owner.snapshot().config,
  });
  assert.equal(owner.consumeChallenge("hash", "channel", "sender", "ann").value, "ann");
});

test("after a kill, a reply that may have gone out is sent again only when someone asks for it", async (context) => {
  const directory = temporaryDirectory(context);
  const path = join(directory, "im.sqlite");
  // Both runs use the same file, so the second starts from what the first left behind. The run's
  // name begins each id and keeps their messages apart.
  for (const run of ["first", "second"]) {
    const program = new URL("replying-switchboard.fixture.ts", import.meta.url);
    const told = await linesUntilKilled(program, [path, run], 1 + Math.floor(Math.random() * 20));
    const { owner, ready } = await openSwitchboard(path);
    const { call } = owner;
    assert.deepEqual(ready, await call.snapshot());
    // Must come before the states are read: an attempt that was cut off is still
    // "reply_attempting" until this marks it "reply_unknown".
    await call.interruptUncertain();
    const sent = told.filter((line) => line.startsWith("sending ")).map((line) => line.slice("sending ".length));
    for (const id of sent) {
      const { state } = (await call.message(id))!;
      // A reply reported as settled must be delivered. One that was only announced may be either,
      // as the kill can fall before the settling or between it and the printed line.
      assert.ok(
        state === "delivered" || (state === "reply_unknown" && !told.includes(`settled ${id}`)),
        `${id} is ${state}`,
      );
      assert.equal((await call.claimReply(id, "Hi")).value, null);
      assert.equal((await call.claimReply(id, "Hi", "final")).value, null);
      // For a delivered reply even the explicit request is refused. For an unknown one it succeeds
      // and starts a new attempt.
      assert.equal((await call.claimReply(id, "Hi", "resend")).value !== null, state === "reply_unknown");
    }
    await owner.close();
  }
});
