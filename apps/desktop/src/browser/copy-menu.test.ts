import assert from "node:assert/strict";
import { test } from "node:test";
import { openBrowser } from "./browser.fixture.ts";

const [FIRST, SECOND] = ["1".repeat(20), "2".repeat(20)] as const;
const COPY = { id: "copy", label: "Copy", enabled: true };
const LINK = { id: "copy-link", label: "Copy link", enabled: true };

test("the chosen entry is the answer, and one menu is open at a time", async (context) => {
  const { runtime, page, bridge } = await openBrowser(context);
  const { show, cancel } = bridge.remoteBrowserMenu;
  const { menus } = page.window!;
  const first = show(FIRST, -50, 10_000, [COPY, LINK]);
  assert.deepEqual((await menus.next()).at, { x: 0, y: page.window!.contentSize().height - 1 });
  const second = show(SECOND, 3.6, 4.2, [LINK, COPY]);
  assert.equal(await first, null);
  const menu = await menus.next();
  assert.deepEqual(menu.at, { x: 4, y: 4 });
  cancel(FIRST);
  await new Promise(setImmediate);
  menu.choose("Copy link");
  assert.equal(await second, "copy-link");

  const third = show(FIRST, 0, 0, [COPY]);
  await menus.next();
  cancel(FIRST);
  assert.equal(await third, null);
  const fourth = show(SECOND, 0, 0, [COPY]);
  await menus.next();
  runtime.emit("windowBlur");
  assert.equal(await fourth, null);
});

for (const [message, ...args] of [
  ["Invalid browser menu", "1".repeat(19), 0, 0, [COPY]],
  ["Invalid browser menu", FIRST, Number.NaN, 0, [COPY]],
  ["Invalid browser menu", FIRST, 0, 0, []],
  ["Invalid browser menu", FIRST, 0, 0, [COPY, LINK, COPY]],
  ["Invalid browser menu item", FIRST, 0, 0, [COPY, COPY]],
  ["Invalid browser menu item", FIRST, 0, 0, [{ ...COPY, id: "paste" }]],
  ["Invalid browser menu item", FIRST, 0, 0, [{ ...COPY, label: "" }]],
  ["Invalid browser menu item", FIRST, 0, 0, [{ ...COPY, enabled: "yes" }]],
] as const) {
  test(`no menu opens for ${JSON.stringify(args)}`, async (context) => {
    const { page, bridge } = await openBrowser(context);
    await assert.rejects(bridge.remoteBrowserMenu.show(...args), { message });
    assert.equal(page.window!.menus.all.length, 0);
  });
}

test("the clipboard gets what the page copies, as text, HTML or both", async (context) => {
  const { runtime, bridge } = await openBrowser(context);
  const { writeClipboard } = bridge.remoteBrowserMenu;
  for (const data of [{ text: "" }, { text: "a", html: "<b>a</b>" }]) {
    await writeClipboard(data);
    assert.deepEqual(runtime.clipboard, data);
  }
  const tooLong = { text: "x".repeat(40_000), html: "x".repeat(30_000) };
  for (const data of [{}, { text: 1 }, { text: "a", image: "b" }, tooLong, null]) {
    await assert.rejects(writeClipboard(data), { message: "Invalid clipboard data" });
  }
});
