import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { missingForWindows, openDisplay } from "@quillmoor/desktop-runtime/chromium/display.fixture";
import type { AppWindow } from "@quillmoor/desktop-runtime/contract/window";
import { openDesktopRuntime } from "@quillmoor/desktop-runtime/open";
import { DesktopState } from "../desktop-state.ts";
import { createDesktopLifecycle } from "../lifecycle/create-lifecycle.ts";
import { openFilePrivateStorage } from "../storage/private-storage.ts";
import { until } from "../testing/test-machine.ts";
import { bindMainWindow } from "./bind-main-window.ts";
import { readStoredMainWindowFrame, windowConstructorBounds } from "./main-window-frame.ts";
import { placeWindow } from "./open-window.ts";

/** Main windows of one profile on a real display, one after another. */
async function openProfile(context: TestContext) {
  context.after(await openDisplay());
  const profile = mkdtempSync(join(tmpdir(), "qm-windows-"));
  const productStorage = await openFilePrivateStorage(join(profile, "private-storage"));
  const start = async () => {
    const runtime = await openDesktopRuntime("quillmoor-test");
    await runtime.takeProfile(profile, join(profile, "desktop.sock"));
    const desktop = new DesktopState(runtime, { productStorage });
    desktop.lifecycle = createDesktopLifecycle(desktop, async () => {});
    return { runtime, desktop };
  };
  let { runtime, desktop } = await start();
  context.after(async () => {
    await runtime.close();
    rmSync(profile, { recursive: true, maxRetries: 5 });
  });
  const open = async () => {
    const placement = await placeWindow(desktop, { main: true });
    const bounds = windowConstructorBounds(placement);
    const window = runtime.createWindow({ title: "Main", bounds, partition: runtime.partition() });
    bindMainWindow(desktop, window, placement);
    await window.page.load("data:text/html,<title>Main</title>");
    return window;
  };
  return {
    open,
    restart: async () => {
      await runtime.close();
      ({ runtime, desktop } = await start());
    },
    frame: () => readStoredMainWindowFrame(productStorage),
    store: (frame: object) => productStorage.write("main-window-frame", JSON.stringify(frame)),
  };
}

function xdotool(...words: string[]): string {
  const search = ["search", "--onlyvisible", "--name", "^Main$"];
  const { status, stdout } = spawnSync("xdotool", [...search, ...words], { encoding: "utf8" });
  // There is no such window yet, or it went during the search.
  return status === 0 ? stdout : "";
}

const hasSize = (size: string) => xdotool("getwindowgeometry").includes(size) || undefined;

function close(window: AppWindow): Promise<void> {
  const closed = new Promise<void>((resolve) => window.on("closed", resolve));
  window.destroy();
  return closed;
}

test("a real window comes back where the person left it, also maximised", {
  skip: missingForWindows() ?? false,
}, async (context) => {
  const { open, restart, frame, store } = await openProfile(context);
  const first = await open();
  const place = { x: 150, y: 90, width: 700, height: 650 };
  await until("stored place", () => {
    // Again and again: a slow engine may still be opening the window, and puts it into its first place then.
    xdotool("windowsize", "700", "650", "windowmove", "150", "90");
    return (frame()?.x === place.x && frame()?.width === place.width) || undefined;
  });
  await close(first);

  const second = await open();
  await until("window in its size", () => hasSize("700x650"));
  second.maximize();
  await until("stored state", () => frame()?.maximized || undefined);
  second.hide();
  await until("hidden window", () => second.minimized || undefined);
  second.show();
  await until("shown window", () => second.maximized || undefined);
  await close(second);
  assert.deepEqual(frame(), { ...place, maximized: true });

  const third = await open();
  await until("maximised window", () => third.maximized || undefined);
  assert.deepEqual(third.normalBounds(), place);
  await close(third);

  // The engine has its own memory of how windows were, and starts with that of its first one.
  store({ ...place, maximized: false });
  await open();
  await until("window in its size", () => hasSize("700x650"));
  store({ ...place, maximized: true });
  await restart();
  const fifth = await open();
  await until("maximised window", () => fifth.maximized || undefined);
  store({ ...place, width: 600, maximized: false });
  await restart();
  await open();
  await until("window in its new size", () => hasSize("600x650"));
});
