import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import type { Page } from "../../contract/page.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { realRuntime, run } from "../real-runtime.fixture.ts";

const real = realRuntime();
let site: PageServer;

before(async () => {
  site = await servePages({
    "/": (request, response) =>
      response.end(`<iframe src="http://b.localhost:${request.socket.localPort}/frame"></iframe>`),
    "/frame": "<h1>inside</h1>",
  });
});
after(() => site.close());

/** A page whose frame has a process and a session of its own. */
async function openFramed(t: { after(end: () => void): void }): Promise<{ page: Page; frame: string }> {
  const page = await real.openPage(t, "about:blank");
  const attached = new Promise<string>((resolve) => {
    page.debugger.on("message", (method, params) => {
      if (method === "Target.attachedToTarget") resolve((params as { sessionId: string }).sessionId);
    });
  });
  await page.debugger.send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: false, flatten: true });
  await page.load(site.url("/", "a.localhost"));
  return { page, frame: await attached };
}

const detached = (page: Page, frame: string) =>
  new Promise<void>((resolve) => {
    page.debugger.on("message", (method, params) => {
      if (method === "Target.detachedFromTarget" && (params as { sessionId: string }).sessionId === frame) resolve();
    });
  });
const never = { expression: "new Promise(() => {})", awaitPromise: true };

test("a frame of another site answers on its session, and its open commands fail when it is removed", async (t) => {
  const { page, frame } = await openFramed(t);
  const text = { expression: "document.body.textContent", returnByValue: true };
  assert.deepEqual(await page.debugger.send("Runtime.evaluate", text, frame), {
    result: { type: "string", value: "inside" },
  });
  const gone = detached(page, frame);
  const open = assert.rejects(page.debugger.send("Runtime.evaluate", never, frame));
  await run(page, `document.querySelector("iframe").remove()`);
  await Promise.all([open, gone]);
  await assert.rejects(page.debugger.send("Runtime.evaluate", text, frame));
});

test("a frame that crashes is told as detached, and its page goes on", async (t) => {
  const { page, frame } = await openFramed(t);
  const gone = detached(page, frame);
  await assert.rejects(page.debugger.send("Page.crash", {}, frame));
  await gone;
  assert.equal(await run(page, "1 + 1"), 2);
});

test("a debugger attaches again after it was detached, and hears nothing in between", async (t) => {
  const page = await real.openPage(t, "about:blank");
  const heard: string[] = [];
  page.debugger.on("message", (method) => heard.push(method));
  await page.debugger.send("Runtime.enable");
  assert.ok(heard.includes("Runtime.executionContextCreated"));
  page.debugger.detach();
  heard.length = 0;
  await assert.rejects(page.debugger.send("Runtime.enable"), { message: "The debugger is not attached" });
  page.debugger.attach("1.3");
  assert.equal(await run(page, "2 + 2"), 4);
  assert.deepEqual(heard, []);
});
