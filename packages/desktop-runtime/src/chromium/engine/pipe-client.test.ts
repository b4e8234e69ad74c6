import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { statSync } from "node:fs";
import { join } from "node:path";
import { PassThrough } from "node:stream";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { PipeClient, type Session } from "./pipe-client.ts";

test("a message that is too long is dropped as it comes, and a command whose answer it is fails", async () => {
  const output = new PassThrough();
  const { browser } = new PipeClient(new PassThrough().resume(), output);
  const heard: string[] = [];
  browser.observer = (method) => heard.push(method);
  const answers = [browser.send("Browser.getVersion"), browser.send("Storage.getCookies")];
  const long = Buffer.alloc(1_000_000, "x");
  for (const beginning of [
    '{"id":1,"result":{"userAgent":"',
    '{"method":"Runtime.consoleAPICalled","params":{"type":"',
  ]) {
    output.write(beginning.slice(0, 3));
    output.write(beginning.slice(3));
    for (let n = 0; n < 100; n++) output.write(long);
    output.write('"}}\0{"method":"Target.targetCreated","params":{}}\0');
  }
  output.write('{"id":2,"result":{"cookies":[]}}\0');
  await assert.rejects(answers[0]!, { message: "The engine's answer is too long" });
  assert.deepEqual(await answers[1], { cookies: [] });
  assert.deepEqual(heard, ["Target.targetCreated", "Target.targetCreated"]);
});

/** Another page of the engine that `output` speaks for. */
async function attach(browser: Session, output: PassThrough, sessionId: string): Promise<Session> {
  const targetInfo = { targetId: `target of ${sessionId}` };
  output.write(`${JSON.stringify({ method: "Target.attachedToTarget", params: { sessionId, targetInfo } })}\0`);
  await setImmediate();
  return browser.below(sessionId)!;
}

test("a crash fails only what needed the page", async () => {
  const output = new PassThrough();
  const { browser } = new PipeClient(new PassThrough().resume(), output);
  const session = await attach(browser, output, "S");
  const answers = [session.send("Runtime.evaluate", { expression: "0" }), session.send("Page.reload")];
  output.write(
    '{"method":"Inspector.targetCrashed","params":{},"sessionId":"S"}\0{"id":2,"result":{},"sessionId":"S"}\0',
  );
  const outcomes = (await Promise.allSettled(answers)).map(({ status }) => status);
  assert.deepEqual(outcomes, ["rejected", "fulfilled"]);
});

for (const [what, message, ends] of [
  ["answers for another page", { id: 1, result: { entries: ["forged"] } }, false],
  ["says that another page is gone", { method: "Target.targetDestroyed", params: { targetId: "target of S" } }, false],
  ["ends another page's session", { method: "Target.detachedFromTarget", params: { sessionId: "S" } }, false],
  [
    "has another page for a frame",
    { method: "Target.attachedToTarget", params: { sessionId: "S", targetInfo: {} } },
    true,
  ],
  ["says what nobody understands", { method: "Page.frameNavigated" }, true],
] as const) {
  test(`a page whose process was taken over and ${what} harms nobody else`, async () => {
    const output = new PassThrough();
    const { browser } = new PipeClient(new PassThrough().resume(), output);
    const other = await attach(browser, output, "S");
    const hostile = await attach(browser, output, "H");
    hostile.on("Page.frameNavigated", ({ frame }) => assert.ok(frame.url));
    const answer = other.send("Page.getNavigationHistory");
    output.write(`${JSON.stringify({ ...message, sessionId: "H" })}\0`);
    output.write('{"id":1,"result":{"entries":[]},"sessionId":"S"}\0');
    assert.deepEqual(await answer, { entries: [] });
    assert.equal(hostile.ended, ends);
  });
}

test("a page whose process was taken over and tells of frames without end takes no place from others", async () => {
  const output = new PassThrough();
  const { browser } = new PipeClient(new PassThrough().resume(), output);
  const hostile = await attach(browser, output, "H");
  const tellOfFrames = (from: number, to: number) => {
    for (let number = from; number < to; number++) {
      const params = { sessionId: `F${number}`, targetInfo: { targetId: `f${number}` } };
      output.write(`${JSON.stringify({ method: "Target.attachedToTarget", params, sessionId: "H" })}\0`);
    }
  };
  tellOfFrames(0, 1990);
  const others: Session[] = [];
  for (let number = 0; number < 20; number++) others.push(await attach(browser, output, `S${number}`));
  tellOfFrames(1990, 2010);
  assert.equal(hostile.ended, true);
  assert.ok(others.every(({ ended }) => !ended));
});

test("a page that answers nothing isn't asked without end", async () => {
  const output = new PassThrough();
  const input = new PassThrough();
  const { browser } = new PipeClient(input, output);
  const session = await attach(browser, output, "S");
  const asked = Array.from({ length: 50_000 }, () => session.send("Runtime.evaluate", { expression: "0" }));
  await assert.rejects(Promise.all(asked), { message: "The page answers nothing" });
  assert.ok(input.readableLength < 2_000_000, `${input.readableLength} bytes wait for it`);
});

test("only the person who runs the desktop can read what was said to its engines", (t) => {
  const log = join(temporaryDirectory(t), "engine.log");
  const program = `import { PassThrough } from "node:stream";
    import { PipeClient } from "${new URL("./pipe-client.ts", import.meta.url)}";
    new PipeClient(new PassThrough(), new PassThrough()).browser.send("Storage.getCookies");`;
  const env = { ...process.env, QUILLMOOR_ENGINE_LOG: log };
  execFileSync(process.execPath, ["--input-type=module", "--eval", program], { env });
  assert.equal(statSync(log).mode & 0o777, 0o600);
});
