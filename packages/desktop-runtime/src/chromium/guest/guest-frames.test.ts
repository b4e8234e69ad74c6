import assert from "node:assert/strict";
import { after, before, type TestContext, test } from "node:test";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { becomes, click, press, realRuntime, run, useEngineOfTabs } from "../real-runtime.fixture.ts";
import { show } from "./guest.fixture.ts";

const real = realRuntime(useEngineOfTabs);
let site: PageServer;

before(async () => {
  site = await servePages({
    "/": "<!doctype html><body style='margin: 0'></body>",
    "/framing": (request, response) => {
      response.setHeader("content-type", "text/html");
      response.end(`<!doctype html><style>iframe { position: absolute; top: 100px; left: 0; border: 0; scale: 0.5 }</style>
        <iframe src="http://b.localhost:${request.socket.localPort}/map" width="300" height="200"></iframe>
        <script>const told = []; onmessage = ({ data }) => told.push(data);</script>`);
    },
    "/door": (request, response) => {
      response.setHeader("content-type", "text/html");
      response.end(`<!doctype html><body style="margin: 0">
        <iframe src="http://b.localhost:${request.socket.localPort}/out"></iframe>`);
    },
    "/out": `<!doctype html><a target="_top" href="/plain" style="position: fixed; inset: 0">out</a>`,
    "/plain": `<!doctype html><body style="height: 100vh" onmousedown="document.title = 'heard'">`,
    "/letter": (request, response) => {
      response.setHeader("content-type", "text/html");
      response.end(`<!doctype html><body style="margin: 0"><input style="display: block; height: 100px">
        <iframe src="http://b.localhost:${request.socket.localPort}/field"></iframe>
        <script>let written = null; onmessage = ({ data }) => { written = data; };</script>`);
    },
    // It takes its time, as on a busy machine. It tells what is written there, once it has painted.
    "/field": `<!doctype html><input style="position: fixed; inset: 0" oninput="tell()"><script>
      const tell = () => parent.postMessage(document.querySelector("input").value, "*");
      onfocus = onmousedown = () => { for (const end = performance.now() + 150; performance.now() < end; ); };
      requestAnimationFrame(() => requestAnimationFrame(tell));
    </script>`,
    "/map": `<!doctype html><script>
      for (const type of ["mousemove", "mouseout", "mousedown", "mouseup", "wheel"])
        addEventListener(type, ({ clientX, clientY }) => parent.postMessage(type + " " + clientX + " " + clientY, "*"));
      requestAnimationFrame(() => requestAnimationFrame(() => parent.postMessage("painted", "*")));
    </script>`,
  });
});
after(() => site.close());

/** A guest with the mouse over a frame of another site, at half of its size. */
async function overMap(t: TestContext) {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/framing", "a.localhost"));
  const mouse = (type: string, y: number, button = "left") =>
    page.debugger.send("Input.dispatchMouseEvent", { type, x: 150, y, button, clickCount: 1 });
  // The engine finds a frame once it has drawn it.
  while (!(await run(guest, "told.some((each) => each.startsWith('mouse'))"))) await mouse("mouseMoved", 200, "none");
  return { page, guest, mouse };
}

test("a frame of another site in which a button was pressed hears where it is let go, also outside of it", async (t) => {
  const { guest, mouse } = await overMap(t);
  await mouse("mousePressed", 200);
  await mouse("mouseMoved", 50);
  await mouse("mouseReleased", 50);
  await becomes(guest, "told.at(-1).startsWith('mouseup')");
  assert.equal(await run(guest, "told.at(-1)"), "mouseup 150 -200");
});

test("a page and its frame of another site both hear when the mouse goes from one to the other", async (t) => {
  const { guest, mouse } = await overMap(t);
  await becomes(guest, "document.querySelector('iframe').matches(':hover')");
  await mouse("mouseMoved", 50, "none");
  await becomes(guest, "told.at(-1).startsWith('mouseout')");
});

test("a wheel that turns over a frame of another site is the frame's, and the page's once the frame is hidden", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/framing", "a.localhost"));
  const notch = { type: "mouseWheel", x: 150, y: 200, deltaX: 0, deltaY: 120 };
  await run(guest, `onwheel = () => told.push("own wheel")`);
  await becomes(guest, "told.includes('painted')");
  // The mouse was never there before.
  await page.debugger.send("Input.dispatchMouseEvent", notch);
  await becomes(guest, "told.some((each) => each.includes('wheel'))");
  assert.deepEqual(await run(guest, "told.filter((each) => each.includes('wheel'))"), ["wheel 150 100"]);
  await run(guest, "document.body.style.height = '3000px'; scrollTo(0, 70)");
  await page.debugger.send("Input.dispatchMouseEvent", { ...notch, y: 100 });
  await becomes(guest, "told.filter((each) => each.includes('wheel')).length === 2");
  assert.equal(await run(guest, "told.findLast((each) => each.includes('wheel'))"), "wheel 150 40");
  await run(guest, "document.querySelector('iframe').style.display = 'none'");
  await page.debugger.send("Input.dispatchMouseEvent", notch);
  await becomes(guest, "told.includes('own wheel')");
});

test("what is typed right after a click into a frame of another site is written there", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/letter", "a.localhost"));
  await becomes(guest, "written !== null");
  await click(page, 50, 50);
  await press(page, "a");
  await becomes(guest, "document.querySelector('input').value === 'a'");
  const mouse = { x: 50, y: 150, button: "left", clickCount: 1 };
  await page.debugger.send("Input.dispatchMouseEvent", { ...mouse, type: "mouseMoved", button: "none" });
  await Promise.all([
    page.debugger.send("Input.dispatchMouseEvent", { ...mouse, type: "mousePressed" }),
    press(page, "b"),
  ]);
  await becomes(guest, "(written + document.querySelector('input').value).length === 2");
  assert.equal(await run(guest, "written"), "b");
});

test("what is typed before the person leaves a slow frame, and once they are back, is written there", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/letter", "a.localhost"));
  await becomes(guest, "written !== null");
  await click(page, 50, 150);
  await press(page, "a");
  await run(page, "document.activeElement.blur(); 0");
  await becomes(guest, "written === 'a'");
  await run(page, `document.querySelector("quillmoor-guest").focus(); 0`);
  await press(page, "b");
  await becomes(guest, "written === 'ab'");
});

test("a page that a frame of its own site has led to hears the person, also if it has no script", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  await show(page, site.url("/door", "a.localhost"));
  const tells = (name: string) => run(page, `document.querySelector("quillmoor-guest").getAttribute("guest-${name}")`);
  while ((await tells("url")) !== site.url("/plain", "b.localhost")) await click(page, 50, 50);
  while ((await tells("title")) !== "heard") await click(page, 50, 50);
});
