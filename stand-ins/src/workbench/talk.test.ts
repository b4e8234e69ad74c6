import assert from "node:assert/strict";
import { test } from "node:test";
import { DaemonLine } from "./daemon-line.ts";
import { Talk } from "./talk.ts";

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
