/*
 * Runs `referenceContext` and `queuedReferenceContext` through the service of a test
 * collaboration, over a scripted host whose reads are recorded or replaced. The tests follow an
 * input from the links in its text parts to the sources that come back: which conversations are
 * read, what stands in for one that can't be quoted, and on whose authority the reading is done.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";

/**
 * `quote` always asks as Ann and makes text parts only; a test that needs other parts or another
 * caller goes to `service` itself.
 */
function openReferences() {
  const fixture = openTestCollaboration();
  const ann = fixture.human("Ann");
  const link = (threadId: string) => encodeConversationRef({ serverId: fixture.host.serverId, threadId });
  const quote = (...texts: string[]) =>
    fixture.service.referenceContext(
      ann,
      texts.map((text) => ({ type: "text", text })),
    );
  return { fixture, service: fixture.service, host: fixture.host, ann, link, quote };
}

test("an input brings along the first three conversations that it quotes, each once", async () => {
  const { service, host, ann, link, quote } = openReferences();
  // A web address that carries the reference to "a" in its query. It must not lead to a second
  // read of "a".
  const page = `https://quillmoor.example/open?conversation=${encodeURIComponent(link("a"))}`;
  // The brackets around the links end each match of the pattern. "d" is the fourth conversation,
  // and the search stops once three are found, so it is never read.
  const context = await quote(`See (${link("a")}) and <${link("b")}>, <${page}>`, `[${link("c")}] ${link("d")}`);
  const read = host.calls.map(({ member, args }) => [member, (args[0] as { threadId: string }).threadId]);
  assert.deepEqual(read, [
    ["readBounded", "a"],
    ["readBounded", "b"],
    ["readBounded", "c"],
  ]);
  assert.equal(context?.sources.length, 3);
  assert.match(context!.instruction, /^External conversation context, .* messages or acknowledgments\.$/);
  // An image part is passed over even though its text is a link, null counts as an empty part, and
  // the plain web address parses to no reference.
  const without = [{ type: "image", text: link("a") }, null, { type: "text", text: "https://example.org" }];
  assert.equal(await service.referenceContext(ann, without), null);
});

test("a conversation that can't be read or is too long for the input is named, and later ones still come", async () => {
  const { fixture, host, link, quote } = openReferences();
  // Ann has no grant for Ben's thread, so the read throws and `readSource` turns that into an
  // unavailable source.
  const foreign = encodeConversationRef(fixture.ownThread(fixture.human("Ben"), "foreign"));
  // 12,500 characters of two bytes make 25,000 bytes, and the JSON around them pushes the source
  // over the limit. A source that doesn't fit adds nothing to the running size, so the short one
  // after it still has room.
  const lengths = new Map([
    ["long", 12_500],
    ["short", 10],
  ]);
  // Each "é" counts twice.
  host.readBounded = async ({ threadId }) => "é".repeat(lengths.get(threadId)!);
  const context = await quote(`${foreign} ${link("long")} ${link("short")}`);
  const ref = { serverId: host.serverId, threadId: "short" };
  assert.deepEqual(context?.sources, [
    { reference: foreign, unavailable: true },
    { reference: link("long"), readWithTool: true, truncated: true },
    { ref, externalContext: true, history: "é".repeat(10) },
  ]);
});

test("nothing is quoted to whoever lost their standing during the reads", async () => {
  const { fixture, host, ann, link, quote } = openReferences();
  // `readSource` swallows whatever fails inside a read, so this rejection has to come from the
  // admission check after the loop.
  host.during("readBounded", () => fixture.actors.setEnabled(ann.actorId, false, "test"));
  await assert.rejects(quote(link("a")), { status: 403, code: "execution_delegation_revoked" });
});

test("an input that waited in the queue quotes in the name of whoever it was authorized for", async () => {
  const { service, ann, link } = openReferences();
  // The authority is stored for this thread and input together, so "another" below finds none and
  // gets null.
  service.authorizeExecution(ann, "thread", "input");
  const input = [{ type: "text", text: link("a") }];
  assert.equal((await service.queuedReferenceContext("thread", "input", input))?.sources.length, 1);
  assert.equal(await service.queuedReferenceContext("thread", "another", input), null);
});
