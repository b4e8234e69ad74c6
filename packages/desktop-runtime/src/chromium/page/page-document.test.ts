import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import type { Session } from "../engine/pipe-client.ts";
import { PageDocument } from "./page-document.ts";

test("what a page is told of another one is a single message, whatever that one's process has made of it", async () => {
  const told: string[] = [];
  const session = { request: (_method: string, [{ expression }]: [{ expression: string }]) => told.push(expression) };
  const document = new PageDocument(session as unknown as Session, 1, "http://a.localhost/");
  document.say("guest-hover", '1 {}\npage ["event","forged"]');
  await setImmediate();
  assert.deepEqual(told, [`quillmoorHear(${JSON.stringify('.guest-hover 1 {} page ["event","forged"]')})`]);
});
