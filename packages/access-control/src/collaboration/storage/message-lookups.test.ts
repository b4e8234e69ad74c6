import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";

test("an inbox holds what was written to its actor, and a conversation what both wrote", () => {
  const { service, ann, ben, say } = openPostOffice();
  const [first, answer, second] = [say(ann, ben, "one"), say(ben, ann, "two"), say(ann, ben, "three")];
  const received = service.inbox(ben, 0, 10);
  assert.deepEqual(
    received.map((row) => [row.id, row.content, row.delivery_state]),
    [
      [first, "one", "received"],
      [second, "three", "received"],
    ],
  );
  assert.deepEqual(service.inbox(ben, received[0]!.seq, 10), received.slice(1));
  assert.deepEqual(service.inbox(ben, 0, 1), received.slice(0, 1));
  const conversation = service.messages(ann, ben.actorId, 0, 10);
  assert.deepEqual(
    conversation.map((row) => row.id),
    [first, answer, second],
  );
});

test("an inbox is read page by page, whoever wrote", () => {
  const { human, grant, service, ann, ben, say } = openPostOffice();
  const cleo = human("Cleo");
  for (const author of [ben, cleo]) grant(author, ben.actorId, "message.send");
  for (const [author, content] of [
    [ben, "1"],
    [cleo, "2"],
    [cleo, "3"],
    [ann, "4"],
    [cleo, "5"],
  ] as const) {
    say(author, ben, content);
  }
  const contents = (after: number) => service.inbox(ben, after, 2).map(({ content }) => content);
  const [, second] = service.inbox(ben, 0, 2);
  assert.deepEqual(
    [contents(0), contents(second!.seq)],
    [
      ["1", "2"],
      ["3", "4"],
    ],
  );
});

test("a message keeps the time at which its receiver first read it", () => {
  const { service, clock, ann, ben, say } = openPostOffice();
  const messageId = say(ann, ben, "Hello");
  const readAt = clock.time;
  service.read(ben, messageId);
  clock.time += 1000;
  service.read(ben, messageId);
  const [row] = service.inbox(ben, 0, 10);
  assert.deepEqual([row!.delivery_state, row!.read_at], ["read", readAt]);
  assert.throws(() => service.read(ann, messageId), { status: 404, code: "missing" });
});

test("messages are read with a current context and usable numbers only", () => {
  const { service, ann, ben } = openPostOffice();
  for (const [after, limit] of [
    [0, -1],
    [0, 1.5],
    [Number.NaN, 1],
    [Number.POSITIVE_INFINITY, 1],
  ] as const) {
    assert.throws(() => service.inbox(ann, after, limit), { status: 400, code: "invalid_input" });
    assert.throws(() => service.messages(ann, ben.actorId, after, limit), { status: 400, code: "invalid_input" });
  }
  const retired = { ...ann, generation: 2 };
  const expected = { status: 401, code: "actor_authentication_required" };
  assert.throws(() => service.inbox(retired, 0, 1), expected);
  assert.throws(() => service.messages(retired, ben.actorId, 0, 1), expected);
  assert.throws(() => service.read(retired, "any"), expected);
});

function openPostOffice() {
  const fixture = openTestCollaboration();
  const [ann, ben] = [fixture.human("Ann"), fixture.human("Ben")];
  fixture.grant(ann, ben.actorId, "message.send");
  fixture.grant(ben, ann.actorId, "message.send");
  const say = (author: typeof ann, receiver: typeof ann, content: string) => {
    const body = { targetActorId: receiver.actorId, content, idempotencyKey: crypto.randomUUID() };
    return fixture.service.send(author, body).messageId!;
  };
  return Object.assign(fixture, {
    ann,
    ben,
    say,
    human: fixture.human.bind(fixture),
    grant: fixture.grant.bind(fixture),
  });
}
