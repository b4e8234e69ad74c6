import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { BrowserPermissionPolicy } from "../browser/permissions/browser-permission-policy.ts";
import { DesktopServerConnections } from "../servers/desktop-server-connections.ts";
import { openDesktop, type TestDesktopOptions } from "../testing/open-desktop.ts";
import { setMainPagePermissions } from "./main-page-permissions.ts";
import { createMainWindow } from "./main-window.ts";
import { initialWindowAppearance } from "./window-appearance.ts";

/** A desktop that has just made its main window. */
async function open(context: TestContext, options: TestDesktopOptions & { devWorktreeLabel?: string } = {}) {
  const opened = await openDesktop(context, options);
  const { desktop, runtime } = opened;
  Object.assign(desktop, {
    sitePermissions: {} as BrowserPermissionPolicy,
    currentWindowAppearance: initialWindowAppearance(runtime),
    servers: new DesktopServerConnections(runtime, { parent: () => null, revoked() {}, loginTitle: () => "" }),
  });
  await createMainWindow(desktop);
  const window = runtime.windows.at(-1)!;
  context.after(() => window.destroy());
  return { ...opened, window, page: window.page, origin: desktop.rendererOrigin! };
}

test("the workbench stays in its window, and the web outside", async (context) => {
  const { desktop, runtime, page, origin } = await open(context);
  assert.deepEqual([desktop.mainPage, page.url()], [page, origin]);
  await page.follow(`${origin}/settings/general`);
  for (const elsewhere of ["https://elsewhere.example/", `${origin}0/`]) await page.follow(elsewhere);
  assert.equal(page.url(), `${origin}/settings/general`);
  for (const url of ["https://a.example/", "http://b.example/", "file:///etc/passwd"]) page.openWindow(url);
  assert.deepEqual(runtime.openedUrls, ["https://a.example/", "http://b.example/"]);
});

test("the title says whose source tree this is", async (context) => {
  const { window, page } = await open(context, { devWorktreeLabel: "blue" });
  assert.equal(window.title, "Quillmoor [blue]");
  for (const [title, shown] of [
    ["Helper", "Helper [blue]"],
    ["Helper [blue]", "Helper [blue]"],
  ] as const) {
    page.title = title;
    assert.equal(window.title, shown);
  }
});

test("what belonged to a page ends with it", async (context) => {
  const { desktop, window, page, origin } = await open(context);
  const released = context.mock.method(desktop.servers, "releaseRenderer");
  const before = released.mock.callCount();
  await page.follow(`${origin}/threads/1`);
  page.crash();
  assert.equal(released.mock.callCount(), before + 2);
  window.destroy();
  await new Promise(setImmediate);
  assert.equal(released.mock.callCount(), before + 3);
  assert.deepEqual([desktop.mainWindow, desktop.mainPage, desktop.mainWindowFrameBinding], [null, null, null]);
});

test("a window whose page doesn't load is destroyed, and a quitting desktop makes none", async (context) => {
  const { desktop, runtime, window } = await open(context);
  const count = runtime.windows.length;
  context.mock.method(window.page.partition, "fetch", () => Promise.reject(new Error("Refused")), { times: 1 });
  await assert.rejects(createMainWindow(desktop), { message: "Refused" });
  assert.equal(runtime.windows.length, count);
  context.mock.getter(desktop.lifecycle, "quitting", () => true);
  await createMainWindow(desktop);
  assert.equal(runtime.windows.length, count);
});

test("the workbench may copy, fill the screen and listen, and nobody else anything", async (context) => {
  const { desktop, runtime, page } = await open(context);
  setMainPagePermissions(desktop);
  const other = await runtime.openPage(page.url());
  const audio = { mediaTypes: ["audio" as const] };
  for (const [permission, ask, allowed] of [
    ["clipboard-sanitized-write", {}, true],
    ["fullscreen", {}, true],
    ["media", audio, true],
    ["media", { mediaTypes: ["audio", "video"] }, false],
    ["media", {}, false],
    ["geolocation", {}, false],
    ["fullscreen", { url: "https://elsewhere.example/" }, false],
  ] as const) {
    const asked = { url: `${desktop.rendererOrigin}/`, ...ask } as object;
    assert.equal(await page.requestPermission(permission, asked), allowed, permission);
    assert.equal(page.checkPermission(permission, asked), allowed, permission);
    assert.equal(await other.requestPermission(permission, asked), false, permission);
  }
});
