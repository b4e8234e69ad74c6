import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before } from "node:test";
import { constants, inflateSync } from "node:zlib";
import type { Page } from "../contract/page.ts";
import type { WindowOptions } from "../contract/window.ts";
import { type OpenRuntime, openDesktopRuntime } from "../open.ts";
import { useTestEngine } from "../testing/test-engine.ts";
import { missingForWindows, openDisplay } from "./display.fixture.ts";

/** One runtime for all tests of a file, on the tests' engine if nothing else is prepared. What `prepare` gives ends that. */
export function realRuntime(prepare: () => Promise<unknown> = useTestEngine) {
  const profile = mkdtempSync(join(tmpdir(), "quillmoor-runtime-"));
  let runtime: OpenRuntime;
  let prepared: unknown;

  const open = async () => {
    runtime = await openDesktopRuntime("quillmoor-test");
    await runtime.takeProfile(profile, join(profile, "desktop.sock"));
  };
  before(async () => {
    prepared = await prepare();
    await open();
  });
  after(async () => {
    await runtime?.close();
    if (typeof prepared === "function") prepared();
    rmSync(profile, { recursive: true, force: true });
  });

  return {
    get runtime() {
      return runtime;
    },
    profile,
    /** As when the desktop quits, and somebody starts it again. */
    async restart(): Promise<void> {
      await runtime.close();
      await open();
    },
    /** A window that goes with the test. Scripts of its page find the bridge as `desktop`. */
    async openPage(
      t: { after(end: () => void): void },
      url: string,
      { bridge = true, ...options }: Partial<WindowOptions> & { bridge?: boolean } = {},
    ): Promise<Page> {
      const window = runtime.createWindow({
        title: "Test",
        bounds: { width: 900, height: 700 },
        partition: runtime.partition(),
        ...(bridge ? { bridgeScript: "globalThis.desktop = desktop;" } : {}),
        ...options,
      });
      t.after(() => window.destroy());
      window.page.debugger.attach("1.3");
      await window.page.load(url);
      return window.page;
    },
  };
}

/** Whether tabs are tried as people have them: in real windows, and in one engine that all of them share. */
export const isShared = missingForWindows() === null && process.env.QUILLMOOR_TEST_ENGINE !== "packaged";

/** For tests of tabs. Where Chromium isn't installed, each tab has a test's engine of its own. */
export const useEngineOfTabs = () => (isShared ? openDisplay() : useTestEngine());

/** The value of a script in the page. */
export async function run(page: Page, expression: string): Promise<unknown> {
  const options = { expression, awaitPromise: true, returnByValue: true, userGesture: true };
  const answer = (await page.debugger.send("Runtime.evaluate", options)) as {
    result: { value?: unknown };
    exceptionDetails?: { exception?: { description?: string } };
  };
  if (answer.exceptionDetails !== undefined) throw new Error(answer.exceptionDetails.exception?.description);
  return answer.result.value;
}

/** Done when a script of the page gives true; the page itself looks again and again. */
export async function becomes(page: Page, condition: string): Promise<void> {
  await run(
    page,
    `new Promise((resolve) => {
       const check = () => ((${condition}) ? resolve() : setTimeout(check, 5));
       check();
     })`,
  );
}

/** The person's mouse, over the page of a window. */
export async function click(page: Page, x: number, y: number, button = "left"): Promise<void> {
  const at = { x, y, button, clickCount: 1 };
  await page.debugger.send("Input.dispatchMouseEvent", { ...at, type: "mouseMoved", button: "none" });
  await page.debugger.send("Input.dispatchMouseEvent", { ...at, type: "mousePressed" });
  await page.debugger.send("Input.dispatchMouseEvent", { ...at, type: "mouseReleased" });
}

/** The person's keyboard: one key after another, each as `KeyboardEvent.key`, perhaps held with another: "Ctrl+c". */
export async function press(page: Page, ...keys: string[]): Promise<void> {
  for (const name of keys) {
    const [, held = "", key = ""] = /^(?:(Ctrl|Shift)\+)?(.+)$/.exec(name) ?? [];
    const text = key === "Enter" ? "\r" : key.length === 1 && held === "" ? key : undefined;
    const stroke = {
      key,
      // Nobody answers a question the moment it comes: it would pass that over.
      timestamp: Date.now() / 1000 + 1,
      modifiers: { Ctrl: 2, Shift: 8 }[held] ?? 0,
      windowsVirtualKeyCode: KEY_CODES[key] ?? key.toUpperCase().charCodeAt(0),
    };
    await page.debugger.send("Input.dispatchKeyEvent", { ...stroke, type: text ? "keyDown" : "rawKeyDown", text });
    await page.debugger.send("Input.dispatchKeyEvent", { ...stroke, type: "keyUp" });
  }
}

const KEY_CODES: Record<string, number> = {
  Enter: 13,
  Escape: 27,
  Tab: 9,
  ArrowDown: 40,
  ArrowRight: 39,
  ArrowUp: 38,
  Backspace: 8,
  м: 86,
};

/** Done when a page has loaded this address. */
export function arrival(page: Page, url: string): Promise<void> {
  return new Promise((resolve) => {
    const check = () => {
      if (page.url() !== url || page.loading) return;
      off();
      resolve();
    };
    const off = page.on("loaded", check);
    check();
  });
}

/** The colour that the person sees at a point of the page, as red, green and blue. */
export async function colourAt(page: Page, x: number, y: number): Promise<number[]> {
  const clip = { x, y, width: 1, height: 1, scale: 1 };
  const { data } = (await page.debugger.send("Page.captureScreenshot", { clip })) as { data: string };
  const png = Buffer.from(data, "base64");
  const start = png.indexOf("IDAT");
  const packed = png.subarray(start + 4, start + 4 + png.readUInt32BE(start - 4));
  const pixels = inflateSync(packed, { finishFlush: constants.Z_SYNC_FLUSH });
  return [...pixels.subarray(1, 4)];
}

/** The processes that keep their data in this directory. */
export function enginesIn(directory: string): number[] {
  return readdirSync("/proc")
    .map(Number)
    .filter((pid) => pid > 0 && commandLine(pid).includes(`--user-data-dir=${directory}`));
}

function commandLine(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, "utf8");
  } catch {
    return "";
  }
}
