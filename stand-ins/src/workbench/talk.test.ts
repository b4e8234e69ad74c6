import assert from "node:assert/strict";
import { test } from "node:test";
import { DaemonLine } from "./daemon-line.ts";
import { Talk } from "./talk.ts";
import { textsFor } from "./texts.ts";

test("a turn that ends before its conversation is open is over", async () => {
  const line = new DaemonLine({ connected() {}, lost() {}, notice() {} });
  line.ask = async (method) => {
    throw new Error(`${method} has no channel yet`);
  };
  const talk = new Talk(line, () => {});
  talk.turnStarted();
  await talk.turnCompleted();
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
  const talk = new Talk(line, () => {});
  await talk.resume({ botId: "bot", botName: "Helper" });
  talk.turnStarted();
  const roads = talk.shown(textsFor("en")).map(({ road }) => road?.text);
  assert.deepEqual(roads, ["The work on this was cut off", "Helper is on it"]);
});
