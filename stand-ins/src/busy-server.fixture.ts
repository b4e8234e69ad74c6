// A server on which everybody writes at once, while rights and the group change, until it is killed.
import { randomUUID } from "node:crypto";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { type Crowd, keepReceipt, readReceipts } from "./testing/crowd.ts";
import { TestServer } from "./testing/test-server.ts";

const [directory, crowd] = process.argv.slice(2) as [string, string];
const { login, humans, bots, groupId }: Crowd = JSON.parse(crowd);
const [owner, guest] = [humans[0]!, humans.at(-1)!];

const server = await TestServer.start(directory, undefined, {
  extensionModule: import.meta.resolve("./communication-extension.fixture.ts"),
  // Nothing else in this process can own the directory any more.
  onFailure: () => process.kill(process.pid, "SIGKILL"),
});
const { collaboration } = server.network;
process.once("SIGTERM", () => collaboration.communicate(owner, "test/end-worker").catch(() => {}));
console.log("ready");
const receipts = readReceipts(directory);
await Promise.all([
  ...humans.map((human, index) => keepWriting(`human-${index}`, (key, count) => ask(human, key, count))),
  ...bots.map((bot, index) => keepWriting(`bot-${index}`, (key, count) => tell(bot, key, count))),
  keepChanging(),
  keepDelivering(),
]);

/** Repeats each message until it is accepted; after a restart begins with the one that was not answered. */
async function keepWriting(sender: string, write: (key: string, count: number) => Promise<string>): Promise<void> {
  let count = receipts.filter(({ key }) => key.startsWith(`${sender}/`)).length;
  while (true) {
    const key = `${sender}/${count}`;
    try {
      keepReceipt(directory, { key, messageId: await write(key, count) });
      count += 1;
    } catch (error) {
      if (!isRefusal(error)) throw error;
      await nextTurn();
    }
  }
}

/** What the guest may do changes all the time. */
function isRefusal(error: unknown): boolean {
  const { status, message } = error as { status?: number; message: string };
  return status === 403 || status === 409 || message === "channel_denied";
}

/** Every other time in the group. */
async function ask(human: ActorContext, key: string, count: number): Promise<string> {
  const { actorId } = bots[count % bots.length]!;
  if (count % 2 === 0) return send(human, { targetActorId: actorId, content: key, execution: { mode: "queue" } }, key);
  const message = { channelId: groupId, clientMessageId: key, parts: [{ type: "text", text: key }] };
  const sent = await collaboration.communicate(human, "quillmoor/channels/messages/send", {
    ...message,
    wakeActorIds: [actorId],
  });
  return (sent as { receipt: { messageId: string } }).receipt.messageId;
}

function tell(bot: ActorContext, key: string, count: number): Promise<string> {
  return send(bot, { targetActorId: humans[count % humans.length]!.actorId, content: key }, key);
}

async function send(context: ActorContext, message: object, idempotencyKey: string): Promise<string> {
  const sent = await collaboration.communicate(context, "send", { ...message, idempotencyKey });
  return (sent as { messageId: string }).messageId;
}

async function keepChanging(): Promise<void> {
  const member = { channelId: groupId, actorId: guest.actorId };
  for (let present = false; ; present = !present) {
    const change = { ...member, present, clientRequestId: randomUUID() };
    await collaboration.communicate(owner, "quillmoor/channels/group/member/set", change);
    for (const { actorId } of bots) {
      await server.network.setGrant(login, guest.actorId, actorId, "execution.queue", present);
    }
  }
}

async function keepDelivering(): Promise<void> {
  while (true) {
    await server.deliver();
    server.host.startTurns();
    await nextTurn();
  }
}
