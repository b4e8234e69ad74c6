import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import type { Page } from "../../contract/page.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import type { EnginePage } from "../page/page.ts";
import { PASTE_KEY } from "../page-world/clipboard-keys.ts";
import { becomes, click, press, realRuntime, run, useEngineOfTabs } from "../real-runtime.fixture.ts";
import { show } from "./guest.fixture.ts";
import { PersonClipboard } from "./person-clipboard.ts";

const PICTURES = {
  png: "image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAMAAAACCAIAAAASFvFNAAAAEElEQVR4nGP4z8AARAwQCgAf7gP9i18U1AAAAABJRU5ErkJggg==",
  svg: `image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="3" height="2"/>`,
};

const real = realRuntime(useEngineOfTabs);
let site: PageServer;

before(async () => {
  site = await servePages({
    "/": "<!doctype html><body style='margin: 0'></body>",
    "/fields": `<!doctype html><style>body { margin: 0 } body > * { position: absolute; width: 180px; height: 30px }</style>
      <input style="top: 0" type="password"><div style="top: 40px" contenteditable></div>
      <script>
        heard = [];
        document.onpaste = async ({ isTrusted, clipboardData: { types, files } }) => {
          const sizes = [...files].map((file) => createImageBitmap(file).then(({ width, height }) => [file.name, width, height]));
          heard.push([isTrusted, ...types, ...await Promise.all(sizes)].join());
        };
      </script>`,
    "/framing": (request, response) => {
      response.setHeader("content-type", "text/html");
      response.end(`<!doctype html><body style="margin: 0"><input style="display: block; height: 100px">
        <iframe src="http://b.localhost:${request.socket.localPort}/copy" allow="clipboard-write"></iframe>
        <script>let copied = false; onmessage = () => { copied = true; };</script>`);
    },
    "/copy": `<!doctype html><button style="position: fixed; inset: 0" onclick="copy()">Copy</button>
      <script>const copy = () => navigator.clipboard.writeText("word").then(() => parent.postMessage("", "*"));</script>`,
  });
});
after(() => site.close());

test("a page gets pictures and texts as from the engine's own clipboard, also where it may not copy itself", async (t) => {
  // As the desktop allows its own page.
  real.runtime.partition().setPermissions({ check: () => true, request: () => true });
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/fields"));
  const { document } = page as EnginePage;
  for (const picture of Object.values(PICTURES)) {
    await document!.copy({ texts: { "text/plain": "caption" }, pictures: [`data:${picture}`] });
    await click(page, 50, 15);
    await press(page, "Ctrl+v", "!");
    await becomes(guest, `document.querySelector("input").value === "caption!"`);
    await run(guest, `document.querySelector("input").value = ""`);
  }
  await becomes(guest, "heard.length === 2");
  const pasted = "true,text/plain,Files,image.png,3,2";
  assert.deepEqual(await run(guest, "heard"), [pasted, pasted]);
});

test("whoever copies and pastes at once gets what they have copied, also in another tab", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/fields"));
  const other = await show(page, site.url("/fields"), { left: 300, tab: "2" });
  for (const [word, paste] of [
    ["one", "Ctrl+v"],
    ["two", "Ctrl+v"],
    // The same key of a Russian keyboard.
    ["six", "Ctrl+м"],
  ] as const) {
    await click(page, 50, 55);
    // The second "cut" finds nothing to take.
    await press(page, ...word, "Ctrl+a", "Ctrl+x", "Ctrl+x", paste, paste);
    await becomes(guest, `document.querySelector("div").textContent === "${word.repeat(2)}"`);
    await press(page, "Ctrl+a", "Ctrl+x");
    await click(page, 350, 55);
    await press(page, "Ctrl+a", "Ctrl+v");
    await becomes(other, `document.querySelector("div").textContent === "${word.repeat(2)}"`);
  }
});

test("what a button in a frame of another site copies can be pasted", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  real.runtime
    .partition("persist:quillmoor-browser:browser-3")
    .setPermissions({ check: () => true, request: () => true });
  const guest = await show(page, site.url("/framing"), { tab: "3" });
  await real.runtime.writeClipboard({ text: "old" });
  // The engine finds the frame once it has drawn it.
  while (!(await run(guest, "copied"))) await click(page, 50, 150);
  await click(page, 50, 50);
  await press(page, "Ctrl+v", "!");
  await becomes(guest, `document.querySelector("input").value.endsWith("!")`);
  assert.equal(await run(guest, `document.querySelector("input").value`), "word!");
});

test("the person's clipboard stays as it is when nothing is copied", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/fields"));
  await click(page, 50, 55);
  await press(page, ..."old", "Ctrl+a", "Ctrl+x", "Ctrl+v");
  await becomes(guest, `document.querySelector("div").textContent === "old"`);
  await run(guest, "document.oncopy = (event) => event.preventDefault(); 0");
  for (const text of ["nothing selected", "forbidden"]) {
    await real.runtime.writeClipboard({ text });
    await press(page, "Ctrl+c", "Ctrl+v", "Ctrl+a");
    await becomes(guest, `document.querySelector("div").textContent.endsWith("${text}")`);
  }

  // As password managers do after a while.
  await real.runtime.writeClipboard({ text: "" });
  await click(page, 50, 15);
  await press(page, "Ctrl+v", "!");
  await becomes(guest, `document.querySelector("input").value === "!"`);
});

test("a page hears what the person pastes there, and nothing that was pasted or selected before", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/fields"));
  await real.runtime.writeClipboard({ text: "password" });
  await click(page, 50, 15);
  await press(page, "Ctrl+v");
  await becomes(guest, "heard.length === 1");
  await click(guest, 50, 55);
  await press(guest, ..."selected", "Ctrl+a");
  await run(
    guest,
    `dispatchEvent(new Event("quillmoor:copied"));
     // This takes all listeners from a page, also ours: the page's next one comes first.
     document.open();
     document.write("<input autofocus>");
     pasted = [];
     addEventListener("paste", ({ clipboardData }) => pasted.push(clipboardData.getData("text/plain")), true); 0`,
  );
  await click(guest, 50, 15, "middle");
  await real.runtime.writeClipboard({ text: "word" });
  await press(page, "Ctrl+v");
  await becomes(guest, `pasted.includes("word")`);
  assert.deepEqual(await run(guest, "pasted"), ["", "word"]);
});

test("what was copied and pasted in a tab is not left there for another, also when both do so at once", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/fields"));
  const other = await show(page, site.url("/fields"), { left: 300, tab: "2" });
  const hasText = (of: Page, text: string) => becomes(of, `document.querySelector("div").textContent === "${text}"`);
  for (const each of [page, other]) await click(each, 50, 55);
  for (const use of ["Ctrl+c", "Ctrl+v"]) {
    await press(page, ..."word", "Ctrl+a", use, "Ctrl+a", "!");
    await hasText(guest, "!");
    // As an agent would, and as the other page might if its process were taken over.
    await press(other, "Ctrl+v");
    await other.debugger.send("Input.dispatchKeyEvent", PASTE_KEY);
    assert.deepEqual(await run(other, "heard.splice(0)"), ["true", "true"]);
  }

  await press(page, "Backspace", ..."word");
  await press(other, ..."text");
  for (let end = "s"; end.length < 20; end += "s") {
    // What the person cuts and pastes, they paste. So do agents.
    await Promise.all([page, other].map((each) => press(each, "Ctrl+a", "Ctrl+x", "Ctrl+v", "s")));
    await hasText(guest, `word${end}`);
    await hasText(other, `text${end}`);
  }
});

test("a page that hangs at the person's keys keeps them from pasting elsewhere for a while only", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/fields"));
  const other = await show(page, site.url("/fields"), { left: 300, tab: "2" });
  await run(guest, `onkeydown = ({ key }) => { while (key === "v"); }; 0`);
  await real.runtime.writeClipboard({ text: "word" });
  await click(page, 50, 55);
  await press(page, "Ctrl+v");
  await click(page, 350, 55);
  await press(page, "Ctrl+v");
  await becomes(other, `document.querySelector("div").textContent === "word"`);
});

test("a page that copies without end keeps nobody from pasting elsewhere", async (t) => {
  const clipboard = new PersonClipboard(async () => {});
  let isOver = false;
  t.after(() => {
    isOver = true;
  });
  const copy = async () => {
    await setImmediate();
    if (!isOver) clipboard.expect(copy());
  };
  clipboard.expect(copy());
  const pasted = { texts: { "text/plain": "word" }, pictures: [], at: Date.now() };
  assert.equal(await clipboard.latest(pasted), pasted);
});
