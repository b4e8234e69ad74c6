import assert from "node:assert/strict";
import { Session as Inspector } from "node:inspector";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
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

test("a page that has heard many pictures keeps none of them", async (t) => {
  // This process takes the place of the page: it has the same V8.
  const page = new Inspector();
  page.connect();
  t.after(() => page.disconnect());
  let heard = 0;
  Object.assign(globalThis, { quillmoorHear: () => heard++ });
  const session = {
    request: (method: string, [{ contextId, ...call }]: [{ contextId: number }], answer: () => void) =>
      page.post(method, call, answer),
  };
  const document = new PageDocument(session as unknown as Session, 1, "http://a.localhost/");
  setFlagsFromString("--expose-gc");
  const collectGarbage = runInNewContext("gc");
  collectGarbage();
  const before = process.memoryUsage().heapUsed;
  for (let n = 0; n < 200; n++) {
    document.say("guest-frame", `${n} ${"x".repeat(50_000)}`);
    await setImmediate();
  }
  assert.equal(heard, 200);
  collectGarbage();
  const kept = process.memoryUsage().heapUsed - before;
  assert.ok(kept < 2_000_000, `${kept} bytes are kept of 10 MB`);
});
