import assert from "node:assert/strict";
import type { ServerResponse } from "node:http";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "../../contract/page.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import type { EnginePartition } from "../engine/partition.ts";
import type { EnginePage } from "../page/page.ts";
import { arrival, becomes, click, press, realRuntime, run, useEngineOfTabs } from "../real-runtime.fixture.ts";
import { go, painted, send, show, shows, visit } from "./guest.fixture.ts";

/** Longer than a page or the engine may take for anything. */
const SLOW_MS = 3500;

/** A question lies over the page. */
const ASKED = `document.querySelector("quillmoor-dialog") !== null`;

/** The person closes the tab. */
const CLOSE = `{ const guest = document.querySelector("quillmoor-guest");
  globalThis.isClosed = new Promise((resolve) => guest.addEventListener("guest-closed", () => resolve(0)));
  guest.dispatchEvent(new Event("guest-close")); }`;

const real = realRuntime(useEngineOfTabs);
let site: PageServer;
/** What keeps the answer at "/held" back. */
let hold: ((response: ServerResponse) => void) | null = null;

before(async () => {
  site = await servePages({
    "/": "<!doctype html><body style='margin: 0'></body>",
    "/red": "<!doctype html><body style='background: #ff0000'></body>",
    "/blue": "<!doctype html><body style='background: #0000ff'></body>",
    "/link": `<!doctype html><a style="position: fixed; inset: 0" href="/next">next</a>`,
    "/next": "<!doctype html><title>There</title>",
    "/editor": `<!doctype html><style>body > * { position: absolute; width: 180px; height: 30px }</style>
      <input style="top: 40px"><a style="top: 120px" href="/next">next</a>
      <script>onbeforeunload = (event) => event.preventDefault();</script>`,
    "/order": `<!doctype html><form method="post" action="/ordered"></form>`,
    "/ordered": "<!doctype html>Thanks",
    "/export": (_request, response) => void response.writeHead(200, { "content-type": "application/zip" }).end("PK"),
    "/styled": `<!doctype html><title>Styled</title><link rel="stylesheet" href="/held">
      <body style="height: 100vh" onmousedown="globalThis.pressed ??= event.clientY"></body>`,
    "/scripted": `<!doctype html><title>Scripted</title><body><script type="module" src="/held"></script>`,
    "/worked": "<!doctype html>",
    "/worker.js": (_request, response) => {
      response.setHeader("content-type", "text/javascript");
      response.end("onfetch = (event) => event.respondWith(fetch(event.request))");
    },
    "/held": (_request, response) => {
      // Else a step back finds it in the engine's cache, and nothing holds it.
      response.setHeader("cache-control", "no-store");
      if (hold === null) response.end("held");
      else hold(response);
    },
    "/advertised": (request, response) => {
      response.end(`<!doctype html><iframe src="http://b.localhost:${request.socket.localPort}/insists">`);
    },
    "/insists": "<!doctype html><script>for (;;) alert(0);</script>",
    "/clings": `<!doctype html><a style="position: fixed; inset: 0" href="/next">there</a>
      <script>onbeforeunload = () => { for (;;); }</script>`,
    "/framing": (request, response) => {
      response.end(`<!doctype html><iframe src="http://b.localhost:${request.socket.localPort}/clings">`);
    },
    "/letter": `<!doctype html><style>body > * { position: absolute; width: 180px; height: 30px }</style>
      <button style="top: 40px" onclick="location.href = 'mailto:somebody@localhost'; confirm('Sent?')">send</button>
      <a style="top: 340px" href="/held?linked">elsewhere</a>`,
    "/late": (_request, response) => void setTimeout(() => response.end("late"), 3000),
  });
});
after(() => site.close());

/** Done when this has led to "/held": the server keeps the answer back until the result is called. */
async function untilHeld(go: Promise<unknown>): Promise<() => void> {
  const asked = new Promise<() => void>((resolve) => {
    hold = (response) => resolve(() => response.end("held"));
  });
  await go;
  const release = await asked;
  return () => {
    hold = null;
    release();
  };
}

test("a click on what the person still sees presses nothing in the page that is about to take its place", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/link"));
  await run(guest, `document.querySelector("a").href = "/styled"; 0`);
  const release = await untilHeld(click(page, 50, 135));
  await becomes(page, `document.querySelector("quillmoor-guest").getAttribute("guest-title") === "Styled"`);
  await click(page, 50, 135);
  release();
  await painted(guest);
  await click(page, 50, 50);
  await becomes(guest, "globalThis.pressed !== undefined");
  assert.equal(await run(guest, "pressed"), 50);
});

test("a tab has the title of a page whose scripts are still awaited, and no address before its first page", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const element = `document.querySelector("quillmoor-guest")`;
  const shown = show(page, site.url("/held"));
  const releasePage = await untilHeld(Promise.resolve());
  assert.equal(await run(page, `${element}.hasAttribute("guest-url")`), false);
  releasePage();
  await shown;
  const releaseScript = await untilHeld(visit(page, site.url("/scripted")));
  await becomes(page, `${element}.getAttribute("guest-title") === "Scripted"`);
  releaseScript();
});

test("a reload while a tab's first page is awaited still leads to that page", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const shown = show(page, site.url("/held"));
  const release = await untilHeld(Promise.resolve());
  await go(page, "reload");
  release();
  await shown;
});

test("the question of a page goes when the page does", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/link"));
  for (const call of [`setAttribute("src", "${site.url("/next")}")`, "remove()"]) {
    await run(guest, `setTimeout(() => confirm("Really?")); 0`);
    await becomes(page, ASKED);
    await run(page, `document.querySelector("quillmoor-guest").${call}`);
    await becomes(page, `!(${ASKED})`);
    if (!guest.destroyed) await arrival(guest, site.url("/next"));
  }
});

test("the question of a frame goes when its page takes the frame away, and the page stays", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  await run(guest, `document.body.innerHTML = '<iframe src="${site.url("/insists", "b.localhost")}">'; 0`);
  await becomes(page, ASKED);
  await run(guest, `document.querySelector("iframe").remove()`);
  await becomes(page, `!(${ASKED})`);
  await visit(page, site.url("/next"));
  await arrival(guest, site.url("/next"));
});

test("a page that asks without end can be silenced, and asks again once the person has sent it somewhere", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/link"));
  await run(
    page,
    `globalThis.asked = 0;
     new MutationObserver((changes) => {
       for (const { addedNodes } of changes) for (const { localName } of addedNodes) asked += localName === "quillmoor-dialog";
     }).observe(document.documentElement, { childList: true }); 0`,
  );
  await run(guest, "setTimeout(() => { for (;;) alert(0); }); 0");
  await becomes(page, "asked === 1");
  await press(page, "Enter");
  await becomes(page, "asked === 2");
  await press(page, "Shift+Tab", " ", "Tab", "Enter");
  await becomes(page, `!(${ASKED})`);
  // On a busy machine, another page may take the place of this one.
  const again = new Promise<Page>((resolve) => {
    guest.on("loaded", () => resolve(guest));
    page.on("guestAttached", resolve);
  });
  await go(page, "reload");
  const next = await again;
  if (!next.debugger.attached) next.debugger.attach("1.3");
  await arrival(next, site.url("/link"));
  assert.equal(await run(page, "asked"), 2);
  await run(next, "setTimeout(() => alert(0)); 0");
  await becomes(page, "asked === 3");
});

test("a page that hangs is left for another address, and by a reload", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  for (const step of [`setAttribute("src", "${site.url("/blue")}")`, `dispatchEvent(new Event("guest-reload"))`]) {
    guest.debugger.send("Runtime.evaluate", { expression: "for (;;);" }).catch(() => {});
    await send(page, guest, step);
    assert.equal(guest.url(), site.url("/blue"));
    assert.equal(await run(guest, "1 + 1"), 2);
  }
});

test("the keys of any browser reload a page", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  await click(page, 50, 50);
  for (const key of ["F5", "Ctrl+r"]) {
    const again = new Promise<void>((resolve) => guest.on("loaded", resolve));
    await press(page, key);
    await again;
    await arrival(guest, site.url("/red"));
    await painted(guest);
  }
});

test("the address follows a page that moves within its document", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  await run(guest, `history.pushState(0, "", "/red?step=2"); 0`);
  await shows(page, site.url("/red?step=2"));
  await visit(page, site.url("/red?step=2#end"));
  await shows(page, site.url("/red?step=2#end"));
});

test("a page that warns of unsaved work is left only if the person wants that, and hears them if they stay", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  for (const path of ["/editor", "/next"]) {
    await visit(page, site.url(path));
    await arrival(guest, site.url(path));
  }
  await go(page, "back");
  await arrival(guest, site.url("/editor"));
  await painted(guest);
  let thinking = SLOW_MS;
  for (const leave of [
    () => go(page, "reload"),
    () => go(page, "back"),
    () => go(page, "forward"),
    () => visit(page, site.url("/blue")),
    () => click(page, 50, 135),
  ]) {
    await click(page, 50, 55);
    await press(page, "a");
    // Else the next key would still belong to the text, and answer nothing.
    await click(page, 50, 350);
    await leave();
    await becomes(page, ASKED);
    await pause(thinking);
    thinking = 0;
    await press(page, "Enter");
    await becomes(page, `!(${ASKED})`);
  }
  await becomes(guest, `document.querySelector("input").value === "aaaaa"`);
  await click(page, 50, 135);
  await becomes(page, ASKED);
  await press(page, "Shift+Tab", "Enter");
  await arrival(guest, site.url("/next"));
  await run(page, `document.querySelector("quillmoor-guest").style.width = "500px"; 0`);
  await becomes(guest, "innerWidth === 500");
});

test("a page warns of unsaved work again when the person chooses another address meanwhile", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  await visit(page, site.url("/editor"));
  await arrival(guest, site.url("/editor"));
  await painted(guest);
  await click(page, 50, 55);
  await go(page, "back");
  await becomes(page, `(globalThis.first = document.querySelector("quillmoor-dialog")) !== null`);
  await visit(page, site.url("/blue"));
  await becomes(page, `![null, first].includes(document.querySelector("quillmoor-dialog"))`);
  assert.equal(guest.url(), site.url("/editor"));
  await press(page, "Shift+Tab", "Enter");
  await arrival(guest, site.url("/blue"));
});

test("a page that hangs can be closed, and one with unsaved work warns of it, also out of sight", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const hanging = await show(page, site.url("/red"));
  await run(hanging, "setTimeout(() => { for (;;); }); 0");
  await run(page, `${CLOSE}; isClosed.then(() => document.querySelector("quillmoor-guest").remove())`);

  const guest = await show(page, site.url("/editor"));
  await click(page, 50, 55);
  await run(page, `document.querySelector("quillmoor-guest").style.display = "none"; 0`);
  await becomes(guest, "document.hidden");
  // As by a double click.
  await run(page, `${CLOSE}; ${CLOSE}; 0`);
  await becomes(page, ASKED);
  await press(page, "Enter");
  await becomes(page, `!(${ASKED})`);
  assert.equal(guest.url(), site.url("/editor"));
  await run(page, `${CLOSE}; 0`);
  await becomes(page, ASKED);
  await press(page, "Shift+Tab", "Enter");
  await run(page, "isClosed");
});

test("a reload sends a form again only if the person wants that", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/order"));
  await run(guest, "document.forms[0].submit(); 0");
  await arrival(guest, site.url("/ordered"));
  const reloaded = new Promise<void>((resolve) => guest.on("navigationStart", () => resolve()));
  for (const keys of [["Enter"], ["Shift+Tab", "Enter"]]) {
    await go(page, "reload");
    await becomes(page, ASKED);
    await press(page, ...keys);
    await becomes(page, `!(${ASKED})`);
  }
  await reloaded;
  await arrival(guest, site.url("/ordered"));
  // So do shops that want no order to come twice.
  await run(guest, `history.replaceState(0, "", location.href); 0`);
  await send(page, guest, `dispatchEvent(new Event("guest-reload"))`);
  const methods = site.requests.filter(({ url }) => url === "/ordered").map(({ method }) => method);
  assert.deepEqual(methods, ["POST", "POST", "GET"]);
});

test("the address of a file is asked for once, and the person reads where they are still", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  await run(
    page,
    `globalThis.told = new Promise((resolve) => {
       const options = { attributeFilter: ["guest-url"] };
       new MutationObserver(resolve).observe(document.querySelector("quillmoor-guest"), options);
     }); 0`,
  );
  await assert.rejects(guest.load(site.url("/export")));
  await run(page, "told.then(() => 0)");
  await shows(page, site.url("/red"));
  assert.equal(site.requests.filter(({ url }) => url === "/export").length, 1);
});

test("a tab keeps its history while the engine takes its time to say why an address has failed", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  const { browser } = await (guest.partition as EnginePartition).engine();
  const send = browser.send.bind(browser) as (...command: unknown[]) => Promise<unknown>;
  let hasFailed = false;
  browser.on("Fetch.requestPaused", ({ responseErrorReason }) => {
    hasFailed = responseErrorReason !== undefined;
  });
  // As it does with a certificate.
  t.mock.method(browser, "send", async (...command: unknown[]) => {
    if (hasFailed && command[0] === "Fetch.continueRequest") await pause(SLOW_MS);
    return send(...command);
  });
  await assert.rejects(guest.load("http://127.0.0.1:1/"));
  assert.equal(guest.destroyed, false);
});

test("a page isn't given up on a busy machine, where every page takes long", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  const engine = await (guest.partition as EnginePartition).engine();
  t.mock.method(engine, "pace", async () => SLOW_MS / 4);
  const { browser } = engine;
  const send = browser.send.bind(browser) as (...command: unknown[]) => Promise<unknown>;
  let isAnswered = false;
  browser.on("Fetch.requestPaused", ({ responseStatusCode }) => {
    isAnswered = responseStatusCode !== undefined;
  });
  t.mock.method(browser, "send", async (...command: unknown[]) => {
    if (isAnswered && command[0] === "Fetch.continueRequest") await pause(SLOW_MS);
    return send(...command);
  });
  await guest.load(site.url("/blue"));
  assert.equal(guest.destroyed, false);
});

test("a page that says why an address has failed stays when the person goes elsewhere and comes back", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  await assert.rejects(guest.load("http://127.0.0.1:1/"));
  await painted(guest);
  await run(guest, "globalThis.presses = 0; onmousedown = () => presses++; 0");
  await click(page, 50, 50);
  await becomes(guest, "presses === 1");
  await run(page, `document.body.append(document.createElement("input")); document.querySelector("input").focus(); 0`);
  await click(page, 50, 50);
  await becomes(guest, "presses === 2");
});

test("the last wish counts: an address after a step back, and each of several steps", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  for (const path of ["/blue", "/held", "/link"]) {
    await visit(page, site.url(path));
    await arrival(guest, site.url(path));
  }
  hold = () => {};
  await go(page, "back");
  await visit(page, site.url("/next"));
  await arrival(guest, site.url("/next"));
  hold = null;
  assert.equal(await run(guest, "history.length"), 5);
  for (const path of ["/link", "/held", "/blue", "/red"]) {
    await go(page, "back");
    await arrival(guest, site.url(path));
  }
});

test("an address is shown that is chosen while the page goes back to an empty one", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  await show(page, site.url("/red"));
  // When the engine forgets what it was told last, only it knows.
  for (let after = 0; after < 50; after += 5) {
    for (const url of ["about:blank", site.url("/editor")]) {
      await visit(page, url);
      await shows(page, url);
    }
    await go(page, "back");
    await pause(after);
    await visit(page, site.url("/next"));
    await shows(page, site.url("/next"));
  }
});

test("an address that is chosen twice is asked for once, and has loaded when it is there", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  const release = await untilHeld(visit(page, site.url("/held")));
  const before = site.requests.length;
  const loaded = guest.load(site.url("/held"));
  // By its answer, the engine has heard the second wish too.
  await guest.debugger.send("Page.getNavigationHistory");
  release();
  await loaded;
  assert.equal(guest.url(), site.url("/held"));
  assert.equal(site.requests.length, before);
});

test("a new document is known as the person's choice, or as the page's own", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  const sent: boolean[] = [];
  guest.on("navigationStart", (wasSent) => sent.push(wasSent));
  for (const [where, leave] of [
    ["/blue", () => visit(page, site.url("/blue"))],
    ["/link", () => run(guest, `location.href = "/link"; 0`)],
    ["/blue", () => go(page, "back")],
  ] as const) {
    await leave();
    await arrival(guest, site.url(where));
  }
  assert.deepEqual(sent, [true, false, true]);
});

test("a page can be used while the next one's server is silent, and its own ways count less", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/letter"));
  const release = await untilHeld(visit(page, site.url("/held")));
  await click(page, 50, 50);
  await becomes(page, ASKED);
  release();
  await arrival(guest, site.url("/held"));
});

test("a link that is clicked while another address is awaited is the newer wish", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/letter"));
  await untilHeld(visit(page, site.url("/held")));
  const release = await untilHeld(click(page, 50, 350));
  release();
  await arrival(guest, site.url("/held?linked"));
});

test("a page that hangs carries out an old click in vain: the address that was chosen since counts", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/link"));
  guest.debugger.send("Runtime.evaluate", { expression: "for (;;);" }).catch(() => {});
  await click(page, 50, 135);
  await visit(page, site.url("/blue"));
  await shows(page, site.url("/blue"));
});

test("a key that is pressed while a page hangs makes no older click newer than the address", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/clings"));
  const clicked = new Promise<void>((resolve) => {
    guest.debugger.on("message", (method) => {
      if (method === "Page.frameRequestedNavigation") resolve();
    });
  });
  await guest.debugger.send("Page.enable");
  await click(page, 50, 50);
  await clicked;
  await visit(page, site.url("/blue"));
  await press(page, "Escape");
  await shows(page, site.url("/blue"));
});

/** Also those that the engine has ready for its next pages. A page that is on its way can't be told to crash. */
async function killRenderers(guest: Page): Promise<void> {
  const { browser } = await (guest.partition as EnginePartition).engine();
  const { processInfo } = await browser.send("SystemInfo.getProcessInfo");
  for (const { type, id } of processInfo) if (type === "renderer") process.kill(id, "SIGKILL");
}

async function killEngine(guest: Page): Promise<void> {
  process.kill((await (guest.partition as EnginePartition).engine()).process.pid, "SIGKILL");
}

for (const [how, end] of [
  ["crashes", killRenderers],
  ["loses its engine", killEngine],
  ["closes itself", (guest: Page) => guest.debugger.send("Page.close")],
] as const) {
  test(`an address is shown although the page before it ${how} meanwhile`, async (t) => {
    const page = await real.openPage(t, site.url("/"));
    const guest = await show(page, site.url("/red"));
    await untilHeld(visit(page, site.url("/held")));
    hold = null;
    end(guest).catch(() => {}); // The answer goes with the page.
    await shows(page, site.url("/held"));
  });
}

test("an element hears that its page has closed itself, and not that it was lost", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  for (const [end, isClosed] of [
    [(guest: Page) => guest.debugger.send("Page.crash"), false],
    [(guest: Page) => run(guest, "close()"), true],
  ] as const) {
    const guest = await show(page, site.url("/red"));
    await run(
      page,
      `globalThis.heard = false;
       document.querySelector("quillmoor-guest").addEventListener("guest-closed", () => { heard = true; }); 0`,
    );
    const gone = new Promise<void>((resolve) => {
      for (const event of ["rendererGone", "destroyed"] as const) guest.on(event, resolve);
    });
    end(guest).catch(() => {}); // The answer goes with the page.
    await gone;
    if (isClosed) await becomes(page, "heard");
    assert.equal(await run(page, "heard"), isClosed);
    await run(page, `document.querySelector("quillmoor-guest").remove()`);
  }
});

test("a page closes the tab that another one has opened, also after several steps, and never the person's own", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const opener = await show(page, site.url("/red"));
  const wanted = new Promise((resolve) => opener.on("newWindow", resolve));
  await run(opener, `open("/blue"); 0`);
  await wanted;
  for (const [tab, mayClose] of [
    ["opened", true],
    ["own", false],
  ] as const) {
    const guest = await show(page, site.url("/blue"), { tab });
    const closed = new Promise<void>((resolve) => guest.on("destroyed", resolve));
    await run(guest, `location.href = "/next"; 0`);
    await arrival(guest, site.url("/next"));
    const later = run(guest, "close(); new Promise((resolve) => setTimeout(resolve))").catch(() => {}); // It may go with the page.
    await (mayClose ? closed : later);
    assert.equal(guest.destroyed, mayClose);
  }
});

test("a page is left although a frame of another site hangs when it is asked", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  await show(page, site.url("/framing", "a.localhost"));
  await visit(page, site.url("/blue"));
  await shows(page, site.url("/blue"));
});

test("a page is left while a frame of another site asks again and again", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  // When a question and the next document meet, only the engine knows.
  for (let after = 0; after < 200; after += 20) {
    await visit(page, site.url("/advertised"));
    await shows(page, site.url("/advertised"));
    await pause(after);
    await visit(page, site.url("/red"));
    await shows(page, site.url("/red"));
  }
  assert.equal(guest.destroyed, false);
});

test("a page that hangs once it has begun to go elsewhere is left for another address", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  const begun = new Promise<void>((resolve) => guest.on("navigationStart", () => resolve()));
  await run(guest, `setTimeout(() => { location.href = "/next"; setTimeout(() => { for (;;); }); }); 0`);
  await begun;
  await visit(page, site.url("/blue"));
  await shows(page, site.url("/blue"));
});

test("a tab waits for a server that is silent, also behind a service worker", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/worked"), { tab: "served" });
  await run(
    guest,
    "navigator.serviceWorker.register('/worker.js').then(() => navigator.serviceWorker.ready).then(() => 0)",
  );
  await visit(page, site.url("/late"));
  await arrival(guest, site.url("/late"));
});

test("a page that hangs while the next one takes its place is left also by the impatient, and doesn't go on unseen", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = (await show(page, site.url("/red"))) as EnginePage;
  const session = await guest.session;
  const ended = new Promise<void>((resolve) => session.on("ended", resolve));
  const wanted = site.url("/next");
  // They lose patience just when the page is about to be given up.
  const chooseAgain = async () => {
    await visit(page, wanted);
    return 0;
  };
  t.mock.method(await guest.engine, "pace", chooseAgain, { times: 1 });
  await run(guest, "onpagehide = () => { for (;;); }; 0");
  await visit(page, site.url("/blue"));
  await becomes(page, `document.querySelector("quillmoor-guest").getAttribute("guest-title") === "There"`);
  await ended;
});

test("a person can go back from a page that has crashed", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  await send(page, guest, `setAttribute("src", "${site.url("/blue")}")`);
  const crashed = new Promise<void>((resolve) => guest.on("rendererGone", resolve));
  guest.debugger.send("Page.crash").catch(() => {});
  await crashed;
  await send(page, guest, `dispatchEvent(new Event("guest-back"))`);
  assert.equal(guest.url(), site.url("/red"));
});
