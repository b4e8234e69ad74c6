import assert from "node:assert/strict";
import { after, before, describe, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import type { Page } from "../../contract/page.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { missingForWindows, openDisplay } from "../display.fixture.ts";
import { show } from "../guest/guest.fixture.ts";
import { becomes, click, press, realRuntime, run } from "../real-runtime.fixture.ts";

/** What keeps a page's own process busy, however much that is. These pages are there all the time. */
const BUSY = [
  `for (;;);`,
  `const context = document.body.appendChild(document.createElement("canvas")).getContext("2d");
   const paint = () => {
     for (let n = 0; n < 5000; n++) context.fillRect(Math.random() * 300, Math.random() * 100, 50, 50);
     requestAnimationFrame(paint);
   };
   paint();`,
];

/** What a page does `again` and again, each a bother that the engine can bear. */
const BOTHERS = {
  hangs: `for (;;);`,
  asks: `for (;;) alert(0);`,
  "writes long lines to the console": `again(() => { for (let i = 0; i < 200; i++) console.log("x".repeat(10_000) + n); });`,
  "fills itself with frames": `again(() => document.body.append(document.createElement("iframe")));`,
  "loads another page": `again(() => { location.href = "/?" + n; });`,
  "changes its title": `again(() => { document.title = n; });`,
};

/** With these, the engine has more to do than it can. */
const FLOODS = {
  "takes addresses of a megabyte": `again(() => history.pushState(0, "", "?" + "x".repeat(1_000_000) + n));`,
};

/** Without the rests that a timer makes. */
const AGAIN = `
  let n = 0;
  const again = (step) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port2.postMessage(0);
      for (let i = 0; i < 20; i++, n++) step();
    };
    port2.postMessage(0);
  };`;

const missing = missingForWindows();

if (missing !== null) test("a page that keeps the engine busy is ended alone", { skip: missing });
else describe("somebody who types hardly notices that another tab's page", testTabs);

function testTabs(): void {
  const real = realRuntime(openDisplay);
  let site: PageServer;
  let guard: Worker;
  let page: Page;
  let letter: Page;
  const ended = new Set<Page>();
  /** One may be ended just as its test is over. */
  const bothers = new Set<Page>();

  before(async () => {
    guard = new Worker(new URL("../guest/process-guard.fixture.ts", import.meta.url));
    site = await servePages({ "/": "<!doctype html><body></body>", "/letter": "<!doctype html><input>" });
    page = await real.openPage({ after: () => {} }, site.url("/"));
    letter = await open("letter", 0, "/letter");
    await click(page, 50, 15);
    for (const [number, script] of BUSY.entries()) await begin(await open(`busy-${number}`, 300), script);
  });
  after(async () => {
    await site.close();
    await guard.terminate();
  });

  async function open(tab: string, left: number, path = "/"): Promise<Page> {
    const guest = await show(page, site.url(path), { tab, left });
    guest.on("rendererGone", () => void ended.add(guest));
    return guest;
  }

  const begin = (guest: Page, script: string) => run(guest, `setTimeout(() => { ${AGAIN} ${script} }); 0`);

  /** Who sees no letter waits with the next one: an engine that falls behind more and more would never come to the last. */
  async function typeUntil(isEnough: (letters: number) => boolean): Promise<void> {
    let text = "";
    while (!isEnough(text.length)) {
      await press(page, "a");
      text += "a";
      await becomes(letter, `document.querySelector("input").value === "${text}"`);
      await pause(50);
    }
    await run(letter, `document.querySelector("input").value = ""`);
  }

  const element = `[...document.querySelectorAll("quillmoor-guest")].at(-1)`;
  for (const [what, script] of Object.entries({ ...BOTHERS, ...FLOODS })) {
    test(`${what}${what in FLOODS ? " until it is ended" : ""}`, async () => {
      const bother = await open(what.replaceAll(" ", "-"), 600);
      bothers.add(bother);
      // A question would have the person's keys, unless the desktop knows that nobody sees the page.
      if (what === "asks") {
        await run(page, `${element}.style.display = "none"`);
        await becomes(bother, "document.hidden");
      }
      await begin(bother, script);
      // Titles bring the engine behind so slowly that they never do on a busy machine.
      const enough = what === "changes its title" ? 150 : 20;
      await typeUntil((letters) => (what in FLOODS ? ended.has(bother) : letters === enough));
      assert.deepEqual(
        [...ended].filter((each) => !bothers.has(each)),
        [],
      );
      await run(page, `${element}.remove()`);
    });
  }
}
