import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import type { Protocol } from "devtools-protocol";
import type { Question } from "../../contract/runtime.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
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

test("a menu gives the item that was chosen, and passes over those that are disabled", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const items = ["Cut", "Copy", "Paste"].map((label) => ({ label, enabled: label !== "Copy" }));
  const menu = page.window!.popUpMenu(items, { x: 5000, y: 10 });
  await becomes(page, shown);
  await press(page, "ArrowDown", "Enter");
  assert.equal(await menu.chosen, 2);
});

for (const hangs of [false, true]) {
  const what = hangs ? "hangs" : "has no bridge";
  test(`over a page that ${what}, a question has a window of its own, and closing that cancels it`, async (t) => {
    const page = await real.openPage(t, site.url("/"), { bridge: hangs });
    if (hangs) page.debugger.send("Runtime.evaluate", { expression: "for (;;);" }).catch(() => {});
    const others = async () => {
      const { targetInfos } = (await page.debugger.send("Target.getTargets")) as Protocol.Target.GetTargetsResponse;
      return targetInfos.filter(({ title }) => title === "quillmoor-test");
    };
    // By then, the engine has got the script.
    let [own] = await others();
    const answered = real.runtime.ask(QUESTION, page.window!);
    while (own === undefined) [own] = await others();
    const attach = page.debugger.send("Target.attachToTarget", { targetId: own.targetId, flatten: true });
    const { sessionId } = (await attach) as Protocol.Target.AttachToTargetResponse;
    const isAsked = () =>
      page.debugger.send("Runtime.evaluate", { expression: shown }, sessionId).then(
        (answer) => (answer as Protocol.Runtime.EvaluateResponse).result.value === true,
        () => false, // Another document was coming.
      );
    while (!(await isAsked()));
    void page.debugger.send("Page.close", {}, sessionId).catch(() => {});
    assert.deepEqual(await answered, { response: 1, checkboxChecked: false });
    if (hangs) await page.debugger.send("Runtime.terminateExecution");
    assert.equal(await run(page, shown), false);
  });
}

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
