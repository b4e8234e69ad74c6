import assert from "node:assert/strict";
import { Session as Inspector } from "node:inspector";
import { after, before, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { Page } from "../../contract/page.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import type { Session } from "../engine/pipe-client.ts";
import { show, shows, visit } from "../guest/guest.fixture.ts";
import { arrival, becomes, click, press, realRuntime, run } from "../real-runtime.fixture.ts";
import type { EnginePage } from "./page.ts";
import { PageDocument } from "./page-document.ts";

const real = realRuntime();
let site: PageServer;

before(async () => {
  site = await servePages({
    "/": "<!doctype html><body style='margin: 0'></body>",
    "/field": "<!doctype html><body style='margin: 0'><input style='width: 180px; height: 30px'>",
    "/next": "<!doctype html><title>Next</title>",
  });
});
after(() => site.close());

/** Runs where only our own script should, as in a page whose process was taken over. */
async function takeOver(guest: Page, expression: string): Promise<void> {
  const { document, session } = guest as EnginePage;
  await (await session).send("Runtime.evaluate", { expression, contextId: document!.context, userGesture: true });
}

test("whatever a page's process says harms nobody, and leads nowhere", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/field"));
  await real.runtime.writeClipboard({ text: "mine" });
  const wanted: string[] = [];
  guest.on("navigate", (url) => wanted.push(url) === 0);
  const kinds = ["hello", "look", "title", "leave", "permission", "call", "message", "closed", "answer", "copied"];
  const others = ["selected", "hover", "drag", "press", "list", "picker", "go", "end", "guest", "painted", "left", "x"];
  for (const rest of ["", "?", "null", "{}", site.url("/next")]) {
    const texts = [...kinds, ...others, "zoom"].map((kind) => `.${kind} ${rest}`);
    await takeOver(
      guest,
      `quillmoorCopy({ texts: { "text/plain": "theirs" }, pictures: [] });
       for (const text of ${JSON.stringify(texts)}) quillmoorTell(text);
       quillmoorTell(".title Here")`,
    );
    await becomes(page, `document.querySelector("quillmoor-guest").getAttribute("guest-title") === "Here"`);
  }
  assert.deepEqual(wanted, []);
  await click(page, 50, 15);
  await press(page, "Ctrl+v");
  await becomes(guest, `document.querySelector("input").value === "mine"`);
});

test("a page whose process was taken over has its own address for the person, and one question at a time", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/field"));
  const session = await (guest as EnginePage).session;
  const [frameId, url] = [session.targetId!, "http://bank.localhost/"];
  session.hear("Page.frameNavigated", { frame: { id: frameId, loaderId: "forged", url } });
  session.hear("Page.navigatedWithinDocument", { frameId, url });
  for (const message of ["1", "2"])
    session.hear("Page.javascriptDialogOpening", { type: "alert", message, url, frameId });
  await becomes(page, `document.querySelector("quillmoor-dialog") !== null`);
  await takeOver(guest, `quillmoorTell(".title Here")`);
  await becomes(page, `document.querySelector("quillmoor-guest").getAttribute("guest-title") === "Here"`);
  const seen = `[document.querySelector("quillmoor-guest").getAttribute("guest-url"),
    document.querySelectorAll("quillmoor-dialog").length]`;
  assert.deepEqual(await run(page, seen), [site.url("/field"), 1]);
});

test("a page that wants to be loaded again and again is left for another address", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/field"));
  const source = `if (location.pathname === "/field") setInterval(() => quillmoorTell(".go reload"))`;
  const session = await (guest as EnginePage).session;
  await session.send("Page.addScriptToEvaluateOnNewDocument", { source, worldName: "quillmoor" });
  await takeOver(guest, source);
  await click(page, 50, 15);
  await visit(page, site.url("/next"));
  await arrival(guest, site.url("/next"));
});

test("a page that is busy with wishes, and answers nothing, is left for another address", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/field"));
  const session = await (guest as EnginePage).session;
  takeOver(guest, `for (;;) quillmoorTell(".list ")`).catch(() => {}); // It ends with the page.
  while (session.open.size < 10_000) await setImmediate();
  await visit(page, site.url("/next"));
  await shows(page, site.url("/next"));
});

test("a page hears the person, however long its address is", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url(`/field#${"x".repeat(100_000)}`));
  await click(page, 50, 15);
  await press(page, "a");
  await becomes(guest, `document.querySelector("input").value === "a"`);
});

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
