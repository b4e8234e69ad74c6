import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import type { Protocol } from "devtools-protocol";
import type { Page } from "../../contract/page.ts";
import type { Question } from "../../contract/runtime.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import type { EnginePage } from "../page/page.ts";
import { becomes, press, realRuntime, run } from "../real-runtime.fixture.ts";

const real = realRuntime();
let site: PageServer;

before(async () => {
  // A policy of the page stops neither the dialogs nor their looks.
  const policy = `<meta http-equiv="content-security-policy" content="default-src 'self'; script-src 'unsafe-inline'">`;
  site = await servePages({ "/": `<!doctype html>${policy}<body contenteditable></body>` });
});
after(() => site.close());

const QUESTION: Question = {
  kind: "warning",
  message: "Quit <b>now</b>?",
  buttons: ["Quit", "Stay"],
  defaultButton: 1,
  cancelButton: 1,
  checkbox: "Don't ask again",
};
const shown = `document.querySelector("quillmoor-dialog") !== null`;

for (const [keys, answer] of [
  [["Enter"], { response: 1, checkboxChecked: false }],
  [["Escape"], { response: 1, checkboxChecked: false }],
  [["Shift+Tab", "Shift+Tab", " ", "Tab", "Enter"], { response: 0, checkboxChecked: true }],
  [["Shift+Tab", "Shift+Tab", " ", "Enter"], { response: 1, checkboxChecked: true }],
  [["Tab", "Tab", "Enter"], { response: 0, checkboxChecked: false }],
] as const) {
  test(`a question is answered with ${keys.join(", ")}, and not by a script of the page`, async (t) => {
    const page = await real.openPage(t, site.url("/"));
    const answered = real.runtime.ask(QUESTION, page.window!);
    await becomes(page, shown);
    await run(page, `document.querySelector("quillmoor-dialog").click()`);
    await press(page, ...keys);
    assert.deepEqual(await answered, answer);
    await becomes(page, `!(${shown})`);
  });
}

test("whoever is writing as a question comes answers it only after a pause", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  await press(page, "H", "i");
  const answered = real.runtime.ask({ ...QUESTION, defaultButton: 0 }, page.window!);
  await becomes(page, shown);
  const enter = { type: "keyDown", key: "Enter", windowsVirtualKeyCode: 13, text: "\r" };
  await page.debugger.send("Input.dispatchKeyEvent", enter);
  await press(page, "Escape");
  assert.equal((await answered).response, 1);
});

test("a double click that brings a question doesn't answer it", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const answered = real.runtime.ask(QUESTION, page.window!);
  await becomes(page, shown);
  const [quit, stay] = await boxesOf(page, "BUTTON");
  for (const [box, later] of [
    [quit!, 0],
    [stay!, 1],
  ] as const) {
    const at = { x: box[0]! + 5, y: box[1]! + 5, button: "left", clickCount: 1, timestamp: Date.now() / 1000 + later };
    for (const type of ["mousePressed", "mouseReleased"]) {
      await page.debugger.send("Input.dispatchMouseEvent", { ...at, type });
    }
  }
  assert.equal((await answered).response, 1);
});

test("however long a question is, its first line and its buttons stay in sight", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const answered = real.runtime.ask({ ...QUESTION, detail: "\n".repeat(500) }, page.window!);
  await becomes(page, shown);
  const height = (await run(page, "innerHeight")) as number;
  for (const name of ["H1", "BUTTON"]) {
    const [box] = await boxesOf(page, name);
    const [top, bottom] = [box![1]!, box![5]!];
    assert.ok(top >= 0 && bottom <= height, `${name} is at ${top} to ${bottom} of ${height}`);
  }
  await press(page, "Escape");
  await answered;
});

test("a menu gives the item that was chosen, and passes over those that are disabled", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const items = ["Cut", "Copy", "Paste"].map((label) => ({ label, enabled: label !== "Copy" }));
  const menu = page.window!.popUpMenu(items, { x: 5000, y: 10 });
  await becomes(page, shown);
  await press(page, "ArrowDown", "Enter");
  assert.equal(await menu.chosen, 2);
});

/** The corners of these elements, also of those in a question. */
async function boxesOf(page: Page, name: string): Promise<Protocol.DOM.Quad[]> {
  const { debugger: engine } = page;
  await engine.send("DOM.enable");
  const all = await engine.send("DOM.getFlattenedDocument", { depth: -1, pierce: true });
  const found = (all as Protocol.DOM.GetFlattenedDocumentResponse).nodes.filter(({ nodeName }) => nodeName === name);
  const boxes = found.map(({ nodeId }) => engine.send("DOM.getBoxModel", { nodeId }));
  return (await Promise.all(boxes)).map((box) => (box as Protocol.DOM.GetBoxModelResponse).model.border);
}

/** Done when a window of its own asks the question. Gives what closes that. */
async function ownWindow(page: Page): Promise<() => void> {
  const { debugger: engine } = page;
  let own: Protocol.Target.TargetInfo | undefined;
  while (own === undefined) {
    const { targetInfos } = (await engine.send("Target.getTargets")) as Protocol.Target.GetTargetsResponse;
    own = targetInfos.find(({ title }) => title === "quillmoor-test");
  }
  const attach = engine.send("Target.attachToTarget", { targetId: own.targetId, flatten: true });
  const { sessionId } = (await attach) as Protocol.Target.AttachToTargetResponse;
  const isAsked = () =>
    engine.send("Runtime.evaluate", { expression: shown }, sessionId).then(
      (answer) => (answer as Protocol.Runtime.EvaluateResponse).result.value === true,
      () => false, // Another document was coming.
    );
  while (!(await isAsked()));
  return () => void engine.send("Page.close", {}, sessionId).catch(() => {});
}

for (const hangs of [false, true]) {
  const what = hangs ? "hangs" : "has no bridge";
  test(`over a page that ${what}, a question has a window of its own, and closing that cancels it`, async (t) => {
    const page = await real.openPage(t, site.url("/"), { bridge: hangs });
    if (hangs) page.debugger.send("Runtime.evaluate", { expression: "for (;;);" }).catch(() => {});
    // By then, the engine has got the script.
    await page.debugger.send("Target.getTargets");
    const answered = real.runtime.ask(QUESTION, page.window!);
    const close = await ownWindow(page);
    close();
    assert.deepEqual(await answered, { response: 1, checkboxChecked: false });
    if (hangs) await page.debugger.send("Runtime.terminateExecution");
    assert.equal(await run(page, shown), false);
  });
}

test("a question outlives a page that goes just when it is about to be asked there", async (t) => {
  const [page, other] = [await real.openPage(t, site.url("/")), await real.openPage(t, site.url("/"))];
  const document = (page as EnginePage).document!;
  t.mock.method(document, "condition", async () => {
    const left = new Promise<void>((resolve) => document.on("left", resolve));
    page.debugger.send("Page.crash").catch(() => {});
    await left;
    return "awake";
  });
  const answered = real.runtime.ask(QUESTION, page.window!);
  const close = await Promise.race([ownWindow(other), answered]);
  assert.ok(typeof close === "function", "nobody was asked");
  close();
  await answered;
});

test("the clipboard gets both forms of one item, whatever the page does with copies", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  await run(
    page,
    `addEventListener("copy", (event) => { event.clipboardData.setData("text/plain", "no"); event.preventDefault(); }, true); 0`,
  );
  await real.runtime.writeClipboard({ text: "plain", html: "<b>bold</b>" });
  await run(
    page,
    `globalThis.pasted = new Promise((resolve) => addEventListener("paste", ({ clipboardData }) =>
       resolve([clipboardData.getData("text/plain"), clipboardData.getData("text/html")])));
     document.body.focus(); 0`,
  );
  await press(page, "Ctrl+v");
  const [text, html] = (await run(page, "pasted")) as string[];
  assert.equal(text, "plain");
  assert.match(html!, /<b>bold<\/b>/);
});
