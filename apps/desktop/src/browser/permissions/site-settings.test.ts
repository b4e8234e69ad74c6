import assert from "node:assert/strict";
import { test } from "node:test";
import { openBrowser, SITE } from "../browser.fixture.ts";

test("the person sees what a site may do, and takes it back", async (context) => {
  const { runtime, bridge, openTab } = await openBrowser(context);
  const { siteSettings } = bridge.browser;
  const tab = await openTab();
  for (const [permission, button] of [
    ["geolocation", "允许"],
    ["notifications", "不允许"],
  ] as const) {
    const answer = tab.requestPermission(permission);
    (await runtime.questions.next()).press(button, true);
    await answer;
  }
  tab.emit("press");
  const open = tab.requestPermission("media", { mediaTypes: ["video"] });
  const camera = await runtime.questions.next();

  const dismissed = siteSettings(tab.id, "permissions");
  (await runtime.questions.next()).dismiss();
  assert.deepEqual(await dismissed, { changed: false });

  const changed = siteSettings(tab.id, "permissions");
  const asked = await runtime.questions.next();
  assert.equal(
    asked.question.detail,
    "camera: 未允许\nmicrophone: 未允许\ngeolocation: 已允许\nnotifications: 未允许\n" +
      "撤销后会重新加载页面，停止当前页面使用这些权限。",
  );
  const reloaded = new Promise<void>((resolve) => tab.on("navigationStart", () => resolve()));
  asked.press("撤销权限并重新加载");
  assert.deepEqual(await changed, { changed: true });
  await reloaded;
  assert.equal(tab.checkPermission("geolocation"), false);
  // What was asked before is refused, even if the person allows it now.
  camera.press("允许", true);
  assert.equal(await open, false);
  assert.equal(tab.checkPermission("media", { mediaTypes: ["video"] }), false);
  // The refusal is forgotten too.
  void tab.requestPermission("notifications");
  await runtime.questions.next();
});

test("a tab's data is cleared, and no other's", async (context) => {
  const { runtime, bridge, openTab } = await openBrowser(context);
  const [tab, other] = [await openTab("browser-1"), await openTab("browser-2")];
  const cookie = { url: SITE, name: "a", value: "1", httpOnly: false, sameSite: "lax" } as const;
  for (const { partition } of [tab, other]) await partition.setCookie(cookie);
  const changed = bridge.browser.siteSettings(tab.id, "clear-data");
  (await runtime.questions.next()).press("清除数据");
  assert.deepEqual(await changed, { changed: true });
  assert.deepEqual(await tab.partition.cookies(SITE), []);
  assert.equal((await other.partition.cookies(SITE)).length, 1);
});

test("settings are those of the site that the person saw", async (context) => {
  const { runtime, bridge, openTab } = await openBrowser(context);
  const { siteSettings } = bridge.browser;
  const blank = await openTab("browser-1", "");
  await assert.rejects(siteSettings(blank.id, "permissions"), { message: "当前页面没有网站权限" });
  assert.equal(runtime.questions.all.length, 0);

  const tab = await openTab();
  const changed = siteSettings(tab.id, "clear-data");
  const asked = await runtime.questions.next();
  await tab.follow("https://other.example/");
  asked.press("清除数据");
  await assert.rejects(changed, { message: "页面已改变，请重新操作" });
  await assert.rejects(siteSettings(tab.id, "all"), { message: "Invalid browser settings request" });
  tab.close();
  await assert.rejects(siteSettings(tab.id, "permissions"), { message: "Browser page is no longer available" });
});
