/*
 * Takes one bot's send into a conversation through its refusals, its success, a repeat and
 * lookups. The steps build on each other: grants and then membership are added between the
 * attempts, and later checks need the delivery made before them. Malformed input comes last.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import { openTwoSides } from "../../testing/test-collaboration.ts";
import type { ExternalConversationInput } from "../client/orchestration-runtime-contract.ts";

test("an outside service sends under its own name, and finds no other sends", async (t) => {
  const sides = openTwoSides(t);
  const { database, actors, clock, storage } = sides;
  // The storage reads the wall clock.
  clock.time = Date.now();
  const ref = sides.ownThread(sides.human("Ann"), "thread");
  const bot = actors.createSession("Bot", "test");
  const { token: bearer } = actors.issueCredential(bot.id, clock.time + 60_000, "test");
  const input = { namespace: "wiki", ref, hostId: "engine-host", actorId: bot.id, bearer };
  const ask = (operation: ExternalConversationInput["operation"], change: Partial<ExternalConversationInput> = {}) =>
    storage.externalConversation({ ...input, operation, ...change });
  const hello = { kind: "send", content: "Hello", key: "1" } as const;

  // The bearer and the actor id must belong together; a good bearer with another id is refused
  // just like a bad bearer.
  assert.deepEqual(await ask(hello, { actorId: "somebody" }), { kind: "authentication" });
  assert.deepEqual(await ask(hello, { bearer: "wrong" }), { kind: "authentication" });
  for (const action of ["conversation.read", "message.send", "execution.queue"]) {
    actors.setGrant(bot.id, encodeConversationRef(ref), action, true, "test");
  }
  // The three grants are in place by now, so what is lacking is a space that holds the thread and
  // has the bot as a member.
  assert.deepEqual(await ask(hello), { kind: "denied" }, "who isn't in the conversation's space stays outside");
  database.exec(`
    INSERT INTO collaboration_spaces (id, name, owner_actor_id, created_at) VALUES ('space', 'Space', 'ann', 0);
    INSERT INTO collaboration_space_threads (engine_server_id, thread_id, space_id)
      VALUES ('${ref.serverId}', '${ref.threadId}', 'space');
    INSERT INTO collaboration_space_members VALUES ('space', '${bot.id}', 'member', 0)`);
  const sent = await ask(hello);
  assert.ok(sent.kind === "task");
  // The key "1" is stored with its namespace in front, which later tells whose send it was.
  assert.deepEqual([sent.receipt.operationKey, sent.binding.hostId], ["wiki:1", "engine-host"]);
  const { requestId } = sent.receipt;
  const repeated = await ask(hello);
  assert.equal(repeated.kind === "task" && repeated.receipt.requestId, requestId);
  assert.deepEqual(await ask({ ...hello, content: "Goodbye" }), { kind: "conflict" });
  const lookup = { kind: "lookup", id: requestId } as const;
  assert.equal((await ask(lookup)).kind, "task");
  // The delivery exists, but its key starts with "wiki:" and not "mail:". The answer is the same
  // as for an unknown id.
  assert.deepEqual(await ask(lookup, { namespace: "mail" }), { kind: "missing" });
  assert.deepEqual(await ask({ kind: "lookup", id: "unknown" }), { kind: "missing" });

  const missing = undefined as never;
  // A bad bearer gives no session. Compared by id alone, a missing session and a missing actor id
  // could both be undefined and match, so the session needs a check of its own.
  assert.deepEqual(await ask(hello, { actorId: missing, bearer: "wrong" }), { kind: "authentication" });
  // One letter and up to 47 further characters are allowed, 48 in all, so 49 are too many.
  for (const namespace of ["Wiki", "4wiki", "x".repeat(49), missing]) {
    await assert.rejects(ask(hello, { namespace }), { message: "Invalid external channel namespace" });
  }
  await assert.rejects(ask(hello, { hostId: "" }), { message: "execution_host_required" });
  // With "wiki:" in front the first key has 133 characters. The missing one must stay undefined
  // and not become the text "wiki:undefined".
  for (const key of ["x".repeat(128), missing]) {
    await assert.rejects(ask({ ...hello, key }), { message: "invalid_field" });
  }
});
