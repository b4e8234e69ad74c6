import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import type { Page } from "../../contract/page.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { arrival, realRuntime, run } from "../real-runtime.fixture.ts";

const real = realRuntime();
let site: PageServer;

before(async () => {
  site = await servePages({
    "/": `<!doctype html><style>a { position: absolute; left: 0; width: 100px; height: 20px }</style>
      <a style="top: 0" href="/linked">linked</a><a style="top: 40px" href="mailto:somebody@localhost">mail</a>`,
    "/other": "<!doctype html>other",
    "/titled": `<!doctype html><title>first</title><img name="title">`,
    "/empty": (_request, response) => response.writeHead(204).end(),
    "/framed": (request, response) => {
      const frame = `http://b.localhost:${request.socket.localPort}/new-window`;
      response.end(`<!doctype html><body style="margin: 0"><iframe style="border: 0" src="${frame}"></iframe>`);
    },
    "/new-window": `<!doctype html><body style="margin: 0"><a target="_blank" href="/popup">open</a>`,
    "/nowhere": (_request, response) => response.writeHead(302).end("Nowhere"),
    "/stops": `<!doctype html><img src="/never"><script>stop()</script>`,
    "/never": () => {},
    "/unsaved": "<!doctype html><script>onbeforeunload = (event) => event.preventDefault()</script>",
    "/goes-on": `<!doctype html><script>location.replace("/other")</script>`,
  });
});
after(() => site.close());

const asked = (path: string) => site.requests.some(({ url }) => url === path);

async function clickWith(page: Page, y: number, { button = "left", modifiers = 0 } = {}): Promise<void> {
  for (const type of ["mousePressed", "mouseReleased"]) {
    await page.debugger.send("Input.dispatchMouseEvent", { type, x: 20, y, button, modifiers, clickCount: 1 });
  }
}

for (const [how, click, background] of [
  ["Ctrl", { modifiers: 2 }, true],
  ["the middle button", { button: "middle" }, true],
  ["Shift", { modifiers: 8 }, false],
] as const) {
  test(`a link that is clicked with ${how} tells of a new window, and opens none`, async (t) => {
    const page = await real.openPage(t, site.url("/"));
    const wish = new Promise((resolve) => page.on("newWindow", resolve));
    await clickWith(page, 10, click);
    assert.deepEqual(await wish, { url: site.url("/linked"), background });
    assert.equal(page.url(), site.url("/"));
    assert.equal(asked("/linked"), false);
  });
}

test("a frame of another site opens no window either, and the desktop hears where it wanted to go", async (t) => {
  const page = await real.openPage(t, site.url("/framed", "a.localhost"));
  let wish: unknown;
  page.on("newWindow", (request) => {
    wish = request;
  });
  // The frame may be there a little later than its page.
  while (wish === undefined) await clickWith(page, 10);
  assert.deepEqual(wish, { url: site.url("/popup", "b.localhost"), background: false });
  await page.load(site.url("/"));
  assert.equal(asked("/popup"), false);
});

test("the desktop is asked before a page goes to an address that is none of the web", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const wish = new Promise((resolve) =>
    page.on("navigate", (url) => {
      resolve(url);
      return true;
    }),
  );
  await clickWith(page, 50);
  assert.equal(await wish, "mailto:somebody@localhost");
  assert.equal(page.url(), site.url("/"));
});

test("a page that stops its own loading has loaded", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  await page.load(site.url("/stops"));
  assert.equal(page.url(), site.url("/stops"));
});

test("a redirect that leads nowhere is a page", async (t) => {
  const page = await real.openPage(t, site.url("/nowhere"));
  assert.equal(await run(page, "document.body.textContent"), "Nowhere");
});

test("an answer that is no document leaves the old one, and announces none", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  let started = 0;
  page.on("navigationStart", () => started++);
  await assert.rejects(page.load(site.url("/empty")));
  assert.equal(page.url(), site.url("/"));
  assert.equal(started, 0);
});

test("a page that goes on at once is loaded when it has arrived, and one goes back to where it began", async (t) => {
  const page = await real.openPage(t, site.url("/goes-on"));
  await arrival(page, site.url("/other"));
  assert.equal(await run(page, "history.length"), 1);
});

for (const [whose, warning] of [
  ["a page", ""],
  ["a page with something to lose", "onbeforeunload = (event) => event.preventDefault();"],
] as const) {
  test(`${whose} that goes elsewhere doesn't close, whoever begins it`, async (t) => {
    const page = await real.openPage(t, site.url("/"));
    let closing = 0;
    page.window?.on("closeRequest", () => ++closing > 0);
    for (const [script, path] of [
      [`location.href = "/other"`, "/other"],
      ["history.back()", "/"],
      ["history.forward()", "/other"],
      ["location.reload()", "/other"],
    ] as const) {
      const arrived = new Promise<void>((resolve) => {
        const off = page.on("navigationStart", () => {
          off();
          resolve(arrival(page, site.url(path)));
        });
      });
      await run(page, `${warning} ${script}; 0`);
      await arrived;
    }
    await page.load(site.url("/"));
    assert.equal(closing, 0);
  });
}

test("an address comes right after one that didn't answer, also from a page with something to lose", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const closed = await servePages({});
  await closed.close();
  for (let i = 0; i < 10; i++) {
    await page.load(site.url("/unsaved"));
    // Only what the person has used asks before it goes.
    await run(page, "0");
    await assert.rejects(page.load(closed.url("/")));
    await page.load(site.url("/other"));
    assert.equal(page.url(), site.url("/other"));
  }
});

test("an element that calls itself the title gives a window none", async (t) => {
  const titles: unknown[] = [];
  const titleFor = (title: string) => {
    titles.push(title);
    return title;
  };
  const page = await real.openPage(t, site.url("/titled"), { titleFor });
  await run(page, `document.querySelector("img").remove(); document.title = "second"; 0`);
  while (!titles.includes("second")) await run(page, "0");
  assert.ok(titles.every((title) => typeof title === "string"));
});
