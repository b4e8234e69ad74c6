/*
 * Checks that `dedupe` runs a send once for a caller, key and content, and replays the stored
 * result after that. The counter in the message ids shows whether the send really ran again.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";
import { dedupe } from "./send-keys.ts";

test("a send is done once per key, and a failed one leaves its key free", () => {
  const fixture = openTestCollaboration();
  const core = fixture.openCore();
  const [ann, ben] = [fixture.human("Ann"), fixture.human("Ben")];
  let sends = 0;
  const send = (caller: ActorContext, key: unknown, content: string) =>
    dedupe(core, caller, key, ["message", content], () => {
      sends += 1;
      if (content === "failing") throw new Error("no luck");
      return { messageId: `message-${sends}`, requestId: null };
    });
  assert.deepEqual(send(ann, "key", "hello"), { messageId: "message-1", requestId: null, replayed: false });
  // Still message-1: a second run would have given message-2.
  assert.deepEqual(send(ann, "key", "hello"), { messageId: "message-1", requestId: null, replayed: true });
  // The key is tied to its content, so other content is refused rather than answered with the old
  // result.
  assert.throws(() => send(ann, "key", "other"), { status: 409, code: "idempotency_key_reused" });
  // Keys belong to their caller, so Ben's "key" doesn't meet Ann's.
  assert.equal(send(ben, "key", "other").replayed, false);
  assert.throws(() => send(ann, "next", "failing"), { message: "no luck" });
  assert.equal(send(ann, "next", "hello").replayed, false);
  assert.throws(() => send(ann, "k".repeat(129), "hello"), { code: "invalid_field" });
});
