import { mkdtempSync, rmSync } from "node:fs";
import type { RequestListener } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, beforeEach } from "node:test";
import type { Page } from "@quillmoor/desktop-runtime/contract/page";
import { openDesktopRuntime } from "@quillmoor/desktop-runtime/open";
import { servePages } from "@quillmoor/desktop-runtime/testing/serve-pages";
import { useTestEngine } from "@quillmoor/desktop-runtime/testing/test-engine";

/** A test takes seconds. This is for a busy machine. */
const PATIENCE_MS = 5 * 60_000;

/** For the tests of a file. They go with its last one. */
export async function pagesForTests() {
  endWhenStuck();
  const real = await realPages();
  after(() => real.close());
  return real;
}

/** What an engine never answers would keep the process for ever, even if the test itself had a time limit. */
function endWhenStuck(): void {
  let stuck = "Opening the engine";
  const timer = setTimeout(() => {
    console.error(`${stuck}: no end in ${PATIENCE_MS / 1000} s`);
    process.exit(1);
  }, PATIENCE_MS).unref();
  beforeEach(({ name }) => {
    stuck = name;
    timer.refresh();
  });
}

/** A real engine, and pages for it. */
export async function realPages() {
  await useTestEngine();
  const profile = mkdtempSync(join(tmpdir(), "quillmoor-browser-"));
  const pages: Record<string, string | RequestListener> = {};
  const site = await servePages(pages);
  const runtime = await openDesktopRuntime("quillmoor-browser-test");
  await runtime.takeProfile(profile, join(profile, "desktop.sock"));

  return {
    /** The address of a page with this content. Each host that ends in ".localhost" is a site of its own. */
    serve(page: string | RequestListener, host?: string): string {
      const path = `/${Object.keys(pages).length}`;
      pages[path] = typeof page === "string" ? `<!doctype html>${page}` : page;
      return site.url(path, host);
    },

    /** Shows an address, as long as the test runs, or all tests. */
    async open(url: string, t?: { after(end: () => void): void }): Promise<Page> {
      const window = runtime.createWindow({
        title: "Test",
        bounds: { width: 900, height: 700 },
        partition: runtime.partition(),
      });
      t?.after(() => window.destroy());
      await window.page.load(url);
      return window.page;
    },

    async close(): Promise<void> {
      await runtime.close();
      await site.close();
      rmSync(profile, { recursive: true, force: true });
    },
  };
}
