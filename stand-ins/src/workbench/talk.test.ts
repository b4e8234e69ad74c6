import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { DaemonLine, LineLost } from "./daemon-line.ts";
import { Talk } from "./talk.ts";
import { textsFor } from "./texts.ts";

test("a turn that ends before its conversation is open is over", async () => {
  const line = new DaemonLine({ connected() {}, lost() {}, notice() {} });
  line.ask = async (method) => {
    throw new Error(`${method} has no channel yet`);
  };
  const talk = new Talk(line, new Outbox(), () => {});
  talk.turnStarted("turn-1");
  await talk.turnCompleted("turn-1");
  assert.equal(talk.isWorking, false);
});

test("while a bot works, what was cut off before isn't shown as its work", async () => {
  const line = new DaemonLine({ connected() {}, lost() {}, notice() {} });
  const messages = [1, 2].map((sequence) => ({
    sequence,
    messageId: `message-${sequence}`,
    sender: { isSelf: true },
    executionRequests: [{ requestId: `request-${sequence}` }],
  }));
  const answers: Record<string, object> = {
    "quillmoor/channels/direct/open": { id: "channel" },
    "quillmoor/channels/sync": { kind: "snapshot", messages },
    "request/get": { state: "injected" },
  };
  line.ask = async (method) => answers[method];
  const talk = new Talk(line, new Outbox(), () => {});
  await talk.resume({ botId: "bot", botName: "Helper" });
  const cutOff = "The work on this was cut off";
  const roads = () => talk.shown(textsFor("en")).map(({ road }) => road?.text);
  talk.turnStarted("turn-2");
  assert.deepEqual(roads(), [cutOff, "Helper is on it"]);

  const completed = talk.turnCompleted("turn-2");
  // The next one begins before the page has read how the last one ended.
  talk.turnStarted("turn-3");
  await completed;
  assert.deepEqual(roads(), [cutOff, "Helper is on it"]);
});

test("a text is one message from when it is written, whatever is shown while it is recorded", async () => {
  const line = new DaemonLine({ connected() {}, lost() {}, notice() {} });
  const seen = new Set<string>();
  const look = () => seen.add(JSON.stringify(talk.shown(textsFor("en")).map(({ key }) => key)));
  const messages: object[] = [];
  line.ask = async (method) => {
    look();
    await setImmediate();
    look();
    if (method === "quillmoor/channels/direct/open") return { id: "channel" };
    if (method === "quillmoor/channels/sync") return { kind: "snapshot", messages: [...messages] };
    if (method === "request/get") return { state: "injected" };
    messages.push({ sequence: 1, messageId: "message", sender: {}, executionRequests: [{ requestId: "request" }] });
    // The page reads before it has the answer.
    void talk.turnCompleted("turn-1");
    await setImmediate();
    return { messageId: "message" };
  };
  const talk = new Talk(line, new Outbox(), look);
  await talk.resume({ botId: "bot", botName: "Helper" });
  seen.clear();
  await talk.send("Good morning");
  assert.equal(seen.size, 1);
});

test("a text that waits for the daemon is sent after a reload, under the key that it had", async () => {
  const outbox = new Outbox();
  const sent: unknown[] = [];
  const open = (isLost: boolean) => {
    const line = new DaemonLine({ connected() {}, lost() {}, notice() {} });
    line.ask = async (method, params) => {
      if (method === "quillmoor/channels/direct/open") return { id: "channel" };
      if (method !== "send") return { kind: "snapshot", messages: [] };
      sent.push(params);
      if (isLost) throw new LineLost();
      return { messageId: "message" };
    };
    return new Talk(line, outbox, () => {});
  };
  const bot = { botId: "bot", botName: "Helper" };
  const left = open(true);
  await left.resume(bot);
  await assert.rejects(left.send("Good morning"), LineLost);

  const reloaded = open(false);
  assert.deepEqual(
    reloaded.shown(textsFor("en")).map(({ text }) => text),
    ["Good morning"],
  );
  await reloaded.resume(bot);
  // It is recorded, and lies before the messages that the page has read.
  assert.deepEqual(reloaded.shown(textsFor("en")), []);
  await open(false).resume(bot);
  assert.equal(sent.length, 2);
  assert.deepEqual(sent[1], sent[0]);
});

test("a refused text stays where it was written, also after a reload, until the person has it back", async () => {
  const outbox = new Outbox();
  // The clock was set back in between.
  const messages = [60_000, 50_000].map((later, index) => ({
    sequence: index,
    messageId: `message-${index}`,
    at: Date.now() + later,
    sender: {},
  }));
  const open = async () => {
    const line = new DaemonLine({ connected() {}, lost() {}, notice() {} });
    line.ask = async (method) => {
      if (method === "send") throw new Error("disk is full");
      return method === "quillmoor/channels/direct/open" ? { id: "channel" } : { kind: "snapshot", messages };
    };
    const talk = new Talk(line, outbox, () => {});
    await talk.resume({ botId: "bot", botName: "Helper" });
    return talk;
  };
  await (await open()).send("Good morning");

  const reloaded = await open();
  const [refused, ...others] = reloaded.shown(textsFor("en"));
  assert.deepEqual([refused?.text, refused?.road?.text], ["Good morning", "Not sent: disk is full"]);
  assert.deepEqual(
    others.map(({ key }) => key),
    ["message-0", "message-1"],
  );
  reloaded.forget(refused!.key);
  assert.deepEqual((await open()).shown(textsFor("en")), others);
});

/** What is kept over a reload. */
class Outbox {
  text = "";
  keep(text: string): void {
    this.text = text;
  }
}
