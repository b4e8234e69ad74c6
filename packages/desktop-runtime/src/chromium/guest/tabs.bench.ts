import assert from "node:assert/strict";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { reportRatio } from "@quillmoor/encoding/testing/compared-times";
import { openDesktopRuntime } from "../../open.ts";
import { servePages } from "../../testing/serve-pages.ts";
import { missingForWindows, openDisplay } from "../display.fixture.ts";
import { BareEngine } from "../engine/bare-engine.fixture.ts";
import { enginesIn, run } from "../real-runtime.fixture.ts";

const TABS = 10;
const ROUNDS = 15;
const ARTICLES = 300;

/** Nobody opens the next tab before the last one is there. What an engine gets ready meanwhile counts for it. */
const BETWEEN_TABS_MS = 500;
/** An engine gives back some of what a page needed to load. */
const SETTLING_MS = 3000;
/** A tab that shows nothing by then never will. */
const PATIENCE_MS = 30_000;

/** Opens a new tab, which is to show this address. */
type OpenTab = (url: string, number: number) => unknown;

const missing = missingForWindows();
if (missing === null) await compareTabs();
// Only the person's own Chromium holds several profiles.
else console.log(`Not measured: ${missing}`);

async function compareTabs(): Promise<void> {
  const endDisplay = await openDisplay();
  const directory = mkdtempSync(join(tmpdir(), "tabs-bench-"));
  const article = `<article><h2>A heading</h2><p>${"Some words of an article. ".repeat(20)}</p></article>`;
  let painted = () => {};
  const site = await servePages({
    "/": `<!doctype html><style>
        quillmoor-guest { width: 1000px; height: 700px } quillmoor-guest:not(:last-child) { display: none }
      </style><body></body>`,
    "/articles": `<!doctype html><title>Articles</title><script>
        new PerformanceObserver((painted) => {
          if (painted.getEntriesByName("first-contentful-paint").length > 0) fetch("/painted");
        }).observe({ type: "paint", buffered: true });
      </script>${article.repeat(ARTICLES)}`,
    "/painted": (_request, response) => {
      painted();
      response.end();
    },
  });

  const runtime = await openDesktopRuntime("quillmoor-bench");
  await runtime.takeProfile(directory, join(directory, "desktop.sock"));
  const { page } = runtime.createWindow({
    title: "Bench",
    bounds: { width: 1200, height: 800 },
    partition: runtime.partition(),
    bridgeScript: "",
  });
  page.debugger.attach("1.3");
  await page.load(site.url("/"));
  const ours: OpenTab = (url, number) =>
    run(
      page,
      `{ const guest = document.createElement("quillmoor-guest");
         guest.setAttribute("partition", "persist:quillmoor-browser:browser-${number}");
         guest.setAttribute("src", "${url}");
         document.body.append(guest); } 0`,
    );

  let chromium: BareEngine | undefined;
  const plain: OpenTab = (url) => {
    // As the desktop's, it draws its tabs unseen, and starts with the first one.
    chromium ??= new BareEngine(join(directory, "plain"), ["--ozone-platform=headless", "--window-size=1000,800"]);
    return chromium.send("Target.createTarget", { url });
  };

  let opened = 0;
  /** How long a new tab takes until its page has painted its articles. */
  const open = async (openTab: OpenTab): Promise<number> => {
    await pause(BETWEEN_TABS_MS);
    const shown = new Promise<void>((resolve) => {
      painted = resolve;
    });
    const number = ++opened;
    const start = performance.now();
    void openTab(site.url("/articles", `site-${number}.localhost`), number);
    await Promise.race([shown, pause(PATIENCE_MS, null, { ref: false }).then(() => assert.fail("A tab is empty"))]);
    return performance.now() - start;
  };
  /** How much more memory is in use once these tabs are there. */
  const weigh = async (openTab: OpenTab): Promise<number> => {
    const before = await memoryOf(directory);
    for (let count = 0; count < TABS; count++) await open(openTab);
    return (await memoryOf(directory)) - before;
  };

  const [ourMemory, plainMemory] = [await weigh(ours), await weigh(plain)];
  reportRatio(
    // With the program's own files, they may take 600 MB where plain Chromium takes 390.
    { what: `Memory for ${TABS} tabs`, plainly: "plain Chromium's", ratio: ourMemory / plainMemory, limit: 1.55 },
    `${ourMemory.toFixed()} MB`,
  );

  const [ourTimes, plainTimes]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    ourTimes.push(await open(ours));
    plainTimes.push(await open(plain));
  }
  const [ourTime, plainTime] = [median(ourTimes), median(plainTimes)];
  reportRatio(
    { what: "A new tab, until its page is there", plainly: "plain Chromium's", ratio: ourTime / plainTime, limit: 1.5 },
    `${ourTime.toFixed()} ms`,
  );

  await Promise.all([chromium?.end(), runtime.close(), site.close()]);
  endDisplay();
  rmSync(directory, { recursive: true, maxRetries: 5 });
}

/**
 * Of all engines in the directory, in MB. What several processes share counts once, and what is in the program's own files not
 * at all: that belongs to every Chromium on the machine, and who else runs one would change the result.
 */
async function memoryOf(directory: string): Promise<number> {
  await pause(SETTLING_MS);
  return enginesIn(directory).reduce((sum, pid) => sum + memoryOfProcess(pid), 0);
}

function memoryOfProcess(pid: number): number {
  try {
    const parts = [...readFileSync(`/proc/${pid}/smaps_rollup`, "utf8").matchAll(/^Pss_(?:Anon|Shmem):\s*(\d+)/gm)];
    return parts.reduce((sum, [, size]) => sum + Number(size) / 1024, 0);
  } catch {
    return 0; // It has ended meanwhile.
  }
}

function median(times: number[]): number {
  return times.sort((left, right) => left - right)[times.length >> 1]!;
}
