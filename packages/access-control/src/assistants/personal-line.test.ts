/*
 * Runs the line between an owner and their default assistant through the real commands and
 * registry methods: who may write to whom, which credential counts, what the assistant reads back,
 * and when a group message could wake it. `openLine` sets up an owner, a claimed assistant and a
 * provisioned context, and the tests then act as either side. Refusals are mostly matched by code
 * and status, since callers see those.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { openTestAssistants } from "../testing/test-assistants.ts";

const denied = { code: "personal_assistant_denied", status: 403 };
const invalid = { code: "invalid_input", status: 400 };

/** Ann and her default assistant, ready to work. */
function openLine() {
  // The order matters: the claim yields the assistant that `provision` takes, and the context from
  // `provision` is what acts as the assistant afterwards.
  const assistants = openTestAssistants();
  const { service } = assistants.fixture;
  const ann = assistants.fixture.human("Ann");
  const assistant = assistants.run(ann, "claim").assistant!;
  const bot = assistants.provision(ann, assistant);
  // A fresh idempotency key per call makes every write a message of its own, even when the text
  // repeats.
  const write = (from: ActorContext, to: ActorContext, content = "Hello", bytes?: Uint8Array) =>
    service.send(
      from,
      { targetActorId: to.actorId, content, idempotencyKey: crypto.randomUUID() },
      bytes && { name: "file.bin", type: "application/octet-stream", bytes },
    ).messageId!;
  return { assistants, service, ann, assistant, bot, write };
}

test("an owner and their assistant always reach each other, and nobody else does", () => {
  const { assistants, service, ann, assistant, bot, write } = openLine();
  const ben = assistants.fixture.human("Ben");
  write(ann, bot);
  write(bot, ann);
  const refused = { code: "actor_action_denied", status: 403 };
  assert.throws(() => write(bot, ben), refused);
  assert.throws(() => write(ben, bot), refused);
  // Plain messages to the owner pass, but the same send with an `execution` does not: the
  // assistant may talk to its owner, not queue work on them.
  const task = { targetActorId: ann.actorId, content: "Do it", idempotencyKey: "k", execution: { mode: "queue" } };
  assert.throws(() => service.send(bot, task), refused);

  // A pause closes one direction only: the owner can still write, the assistant cannot. Revoking
  // then closes the owner's direction too.
  assistants.run(ann, "bots/pause", { botId: assistant.binding.botId, paused: true, expectedRevision: 0 });
  write(ann, bot);
  assert.throws(() => write(bot, ann));
  assistants.run(ann, "revoke");
  assert.throws(() => write(ann, bot), refused);
});

test("only the credential that the host got last makes an assistant", () => {
  const { assistants, ann, assistant, bot, write } = openLine();
  const renewed = assistants.provision(ann, assistant);
  // The replaced context still counts as a current actor, so the refusals below come from the
  // assistant's own credential check, not from the identity layer.
  assert.equal(assistants.fixture.actors.isCurrent(bot), true);
  assert.throws(() => assistants.run(bot, "authorize"), denied);
  assert.throws(() => write(bot, ann), { code: "actor_action_denied" });
  const { epoch } = assistants.registry.modelAuthority(ann);
  const expiresAt = assistants.fixture.clock.time + 15_000;
  assert.deepEqual(assistants.run(renewed, "authorize"), { binding: assistant.binding, epoch, expiresAt });

  // The credential is checked before the operation's name, so the owner gets the same denial for a
  // real and an invented method. Only the serving assistant learns that a method does not exist.
  assert.throws(() => assistants.run(ann, "authorize"), denied);
  assert.throws(() => assistants.run(ann, "no/such/thing"), denied);
  assert.throws(() => assistants.run(renewed, "no/such/thing"), { code: "method_not_found", status: 404 });
});

test("an assistant reads both sides of its line from where it stopped", () => {
  const { assistants, ann, bot, write } = openLine();
  write(ann, bot, "With a file", new Uint8Array(3));
  assistants.registry.reply(bot, { id: "reply", text: "Got it" });
  const read = (after: unknown) => assistants.registry.ownMessages(bot, { after });
  const [first, second] = read(0);
  assert.deepEqual(
    [first!.content, first!.crewWork, first!.attachment],
    ["With a file", false, { name: "file.bin", type: "application/octet-stream", size: 3 }],
  );
  assert.deepEqual([second!.content, second!.author_id, second!.attachment], ["Got it", bot.actorId, null]);
  // `after` is exclusive: passing the first message's `seq` leaves just the second, while 0 gives
  // both.
  assert.deepEqual(read(first!.seq), [second]);
  for (const after of [-1, 0.5, undefined]) assert.throws(() => read(after), invalid);
});

test("an assistant reads its owner's files to the end, however large a channel takes them", () => {
  const { assistants, ann, bot, write } = openLine();
  // 9 MiB and 5 bytes, 9,437,189 in all, so the end falls on no round boundary. The loop follows
  // `next` until it is null, and the joined pieces must equal the file.
  const size = 9 * 1024 * 1024 + 5;
  const messageId = write(ann, bot, "Large", new Uint8Array(size).fill(7));
  const read = (offset?: number | null, id = messageId) =>
    assistants.registry.attachment(bot, { messageId: id, offset })!;
  const chunks = [read(null)];
  while (chunks.at(-1)!.next !== null) chunks.push(read(chunks.at(-1)!.next!));
  const bytes = Buffer.concat(chunks.map(({ base64 }) => Buffer.from(base64, "base64")));
  assert.ok(bytes.equals(Buffer.alloc(size, 7)));

  // An offset equal to the size is a valid, empty end; one byte further is invalid input. A
  // message without a file gives null instead of an error.
  const { base64, next } = read(size);
  assert.deepEqual([base64, next], ["", null]);
  assert.throws(() => read(size + 1), invalid);
  assert.equal(read(0, write(ann, bot)), null);
  const own = write(bot, ann, "Mine", new Uint8Array(1));
  assert.throws(() => read(0, own), denied);
  // The same message was denied just before, so a bad offset is reported ahead of the question of
  // whose file it is.
  assert.throws(() => read(-1, own), invalid);
});

test("a message in a group could wake an assistant that serves and has a model", () => {
  const { assistants, ann, bot } = openLine();
  const inspect = (actorId: string) => assistants.registry.inspectGroupWake(ann, actorId);
  assert.deepEqual(inspect(ann.actorId), { managed: false });
  const waiting = { managed: true, ownerHumanId: ann.actorId, isDefault: true, paused: false };
  // `provisioned` is false here although a credential was handed out: it turns true only once a
  // model is set.
  assert.deepEqual(inspect(bot.actorId), { ...waiting, hasModel: false, provisioned: false });
  const { epoch } = assistants.registry.modelAuthority(ann);
  const model = { providerId: "p", modelId: "m" };
  assistants.registry.setModel(ann, { model, expectedRevision: 0, epoch });
  assert.deepEqual(inspect(bot.actorId), { ...waiting, hasModel: true, provisioned: true });
  // An owner who is refused shows up as a paused assistant that is not provisioned, while its
  // model stays set.
  assistants.fixture.refused.add(ann.actorId);
  assert.deepEqual(inspect(bot.actorId), { ...waiting, paused: true, hasModel: true, provisioned: false });
});
