import assert from "node:assert/strict";
import { test } from "node:test";
import { openBrowser, SITE } from "./browser.fixture.ts";

const PARTITION = "persist:quillmoor-browser:browser-1";

for (const [partition, src] of [
  ["", SITE],
  ["persist:quillmoor-browser:browser-", SITE],
  ["quillmoor-browser:browser-1", SITE],
  ["persist:quillmoor-browser:browser-1/..", SITE],
  [`persist:quillmoor-server-${"0".repeat(64)}`, SITE],
  [PARTITION, "about:blank#x"],
  [PARTITION, "file:///etc/passwd"],
  [PARTITION, "https://me:secret@shop.example/"],
] as const) {
  test(`no tab opens ${src} in "${partition}"`, async (context) => {
    const { page, guests } = await openBrowser(context);
    await assert.rejects(page.addGuest({ partition, src }));
    assert.deepEqual(guests.pages, []);
  });
}

test("a tab goes to web pages only, and what it wants in a new window is told to the workbench page", async (context) => {
  const { bridge, openTab } = await openBrowser(context);
  const tab = await openTab("browser-1", "");
  assert.equal(tab.url(), "about:blank");
  await tab.follow(SITE);
  for (const url of ["file:///etc/passwd", "javascript:0", "quillmoor://pair", "https://me:secret@shop.example/"]) {
    await tab.follow(url);
  }
  assert.equal(tab.url(), SITE);

  const opened: unknown[] = [];
  bridge.browser.onNewWindow((event: unknown) => opened.push(event));
  for (const url of ["about:blank", "data:text/html,x", SITE]) tab.openWindow(url);
  tab.openWindow(SITE, true);
  await new Promise(setImmediate);
  assert.deepEqual(opened, [
    { guestId: tab.id, url: SITE, background: false },
    { guestId: tab.id, url: SITE, background: true },
  ]);
});

test("a page opens one tab for each click or key, soon after it", async (context) => {
  const { bridge, openTab } = await openBrowser(context);
  const tab = await openTab();
  let now = performance.now();
  context.mock.method(performance, "now", () => now);
  const opened: string[] = [];
  bridge.browser.onNewWindow(({ url }: { url: string }) => opened.push(new URL(url).pathname));
  const open = (path: string) => tab.emit("newWindow", { url: SITE + path, background: false });
  open("unasked");
  tab.emit("press");
  now += 3000;
  open("asked");
  open("second");
  tab.emit("press");
  now += 5001;
  open("late");
  await new Promise(setImmediate);
  assert.deepEqual(opened, ["/asked"]);
});

test("the pointer over a tab is followed for the one who asked last", async (context) => {
  const { bridge, openTab } = await openBrowser(context);
  const { trackPointer, onPointer } = bridge.browser;
  const tab = await openTab();
  const seen: unknown[] = [];
  onPointer((event: unknown) => seen.push(event));
  tab.movePointer({ x: 0, y: 0 });
  await trackPointer(tab.id, "first", true);
  await trackPointer(tab.id, "second", true);
  await trackPointer(tab.id, "first", false);
  tab.movePointer({ x: 3, y: 4 }, true);
  await trackPointer(tab.id, "second", false);
  tab.movePointer({ x: 5, y: 6 });
  await new Promise(setImmediate);
  assert.deepEqual(seen, [{ guestId: tab.id, trackingId: "second", x: 3, y: 4, leave: true }]);
  await assert.rejects(trackPointer(999, "x", true), { message: "Browser page is no longer available" });
  await assert.rejects(trackPointer(tab.id, "x".repeat(101), true), {
    message: "Invalid browser pointer tracking request",
  });
});
