import assert from "node:assert/strict";
import { test } from "node:test";
import { conversationRef, encodeConversationRef, parseConversationRef } from "./collaboration.ts";

const PREFIX = "quillmoor://conversation/v1/";

test("a reference survives its text form, alone and inside a web link", () => {
  assert.equal(encodeConversationRef({ serverId: "srv", threadId: "t-1" }), `${PREFIX}srv/t-1`);
  for (const threadId of ["t-1", "a/b", "über", "100%", "a+b?c=d", "x".repeat(256)]) {
    const reference = { serverId: "srv", threadId };
    const text = encodeConversationRef(reference);
    assert.deepEqual(parseConversationRef(`\n ${text}\u00a0`), reference);
    assert.deepEqual(parseConversationRef(`https://x.test/open?conversation=${encodeURIComponent(text)}`), reference);
  }
});

for (const [why, value] of [
  ["null", null],
  ["a list", ["srv", "t"]],
  ["missing a component", { serverId: "srv" }],
  ["carrying another key", { serverId: "srv", threadId: "t", title: "x" }],
  ["too long", { serverId: "srv", threadId: "x".repeat(257) }],
  ["made of no-break spaces", { serverId: "srv", threadId: "\u00a0\u00a0" }],
  ["holding a space", { serverId: "srv", threadId: "a b" }],
  ["holding a control character", { serverId: "srv\u007f", threadId: "t" }],
] as const) {
  test(`a reference is refused when it is ${why}`, () => {
    assert.throws(() => conversationRef(value), { message: "Invalid conversation reference" });
  });
}

test("a component with half a surrogate pair has no text form", () => {
  assert.throws(() => encodeConversationRef({ serverId: "srv", threadId: "a\ud83d" }), {
    message: "Invalid conversation reference",
  });
});

test("a text that is no reference parses to null", () => {
  const inLink = encodeURIComponent(`${PREFIX}srv/t`);
  for (const text of [
    undefined,
    "",
    "Quillmoor://conversation/v1/srv/t",
    `${PREFIX}srv`,
    `${PREFIX}srv/t/u`,
    `${PREFIX}srv/`,
    `${PREFIX}srv/%zz`,
    `${PREFIX}srv/\ud83d`,
    "https://x.test/open",
    "https://",
    `HTTPS://x.test/open?conversation=${inLink}`,
    // Not encoded again, the parameter loses its %2F to the link's own decoding.
    `https://x.test/open?conversation=${PREFIX}srv/a%2Fb`,
  ]) {
    assert.equal(parseConversationRef(text), null, text);
  }
});
