import assert from "node:assert/strict";
import { test } from "node:test";
import { FakeRuntime } from "@quillmoor/desktop-runtime/testing/fake-runtime";
import { DesktopState } from "../desktop-state.ts";
import {
  applyNativeWindowAppearance,
  getMacWindowButtonPosition,
  initialWindowAppearance,
  registerWindowRequests,
  syncMacWindowButtonPosition,
} from "./window-appearance.ts";

async function openDesktop(platform: "linux" | "darwin") {
  const runtime = new FakeRuntime({ platform });
  const currentWindowAppearance = initialWindowAppearance(runtime);
  const desktop = new DesktopState(runtime, {
    platform,
    currentWindowAppearance,
    rendererOrigin: "http://127.0.0.1:4000",
  });
  registerWindowRequests(desktop);
  const page = await runtime.openPage("http://127.0.0.1:4000/");
  desktop.mainPage = page;
  desktop.mainWindow = page.window;
  return { runtime, desktop, page: page.side, window: page.window! };
}

const dark = { themeSource: "dark", resolvedTheme: "dark" };

test("the window follows the page's theme", async () => {
  const { runtime, desktop, page, window } = await openDesktop("linux");
  assert.deepEqual(desktop.currentWindowAppearance, { themeSource: "system", resolvedTheme: "light" });
  page.post("quillmoor:set-window-appearance", dark);
  await null;
  assert.deepEqual([runtime.themeSource, window.background], ["dark", "#181818"]);
  page.post("quillmoor:set-window-appearance", { ...dark, backgroundColor: "#AbCdEf" });
  await null;
  assert.equal(window.background, "#AbCdEf");
});

for (const appearance of [
  null,
  [dark],
  { ...dark, themeSource: "blue" },
  { ...dark, opaqueWindows: 1 },
  { ...dark, backgroundColor: "red" },
]) {
  test(`an appearance is ignored when it is ${JSON.stringify(appearance)}`, async () => {
    const { runtime, page } = await openDesktop("linux");
    page.post("quillmoor:set-window-appearance", appearance);
    await null;
    assert.equal(runtime.themeSource, "system");
  });
}

test("on macOS only the focused window is translucent, unless the page wants none to be", async () => {
  const { desktop, page, window } = await openDesktop("darwin");
  const look = () => [window.background, window.mac?.material];
  page.post("quillmoor:set-window-appearance", dark);
  await null;
  assert.deepEqual(look(), ["#00000000", "menu"]);
  window.blur();
  applyNativeWindowAppearance(window, desktop.currentWindowAppearance, "darwin");
  assert.deepEqual(look(), ["#181818", null]);
  window.focus();
  page.post("quillmoor:set-window-appearance", { ...dark, opaqueWindows: true });
  await null;
  assert.deepEqual(look(), ["#181818", null]);
});

test("the page asks whether its window is full screen and has the focus", async () => {
  const { page, window } = await openDesktop("linux");
  const ask = () => [page.ask("quillmoor:get-window-fullscreen"), page.ask("quillmoor:window-focused")];
  assert.deepEqual(ask(), [false, true]);
  window.setFullScreen(true);
  window.blur();
  assert.deepEqual(ask(), [true, false]);
});

test("the buttons of macOS stay in the middle of the title bar", async () => {
  assert.deepEqual(getMacWindowButtonPosition(), { x: 16, y: 16 });
  const { window } = await openDesktop("darwin");
  window.mac?.setZoom(1.25);
  syncMacWindowButtonPosition(window);
  assert.deepEqual(window.mac?.buttons, { x: 16, y: 22 });
});
