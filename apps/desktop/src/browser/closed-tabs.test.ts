import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { browserMetadataKeys } from "@quillmoor/workbench-runtime/browser-metadata-keys";
import { openBrowser, SITE } from "./browser.fixture.ts";

/** Tabs that were open once, each with a cookie. */
async function openWithClosedTabs(context: TestContext, ...storageIds: string[]) {
  const browser = await openBrowser(context);
  const { runtime, bridge } = browser;
  const partition = (id: string) => runtime.partition(`persist:quillmoor-browser:${id.replace(":", "-")}`);
  for (const id of storageIds) {
    await partition(id).setCookie({ url: SITE, name: "a", value: "1", httpOnly: false, sameSite: "lax" });
  }
  const write = (key: string, value: unknown) => bridge.browserState.write(key, JSON.stringify(value));
  await write(browserMetadataKeys.retiredStorage, storageIds);
  return {
    ...browser,
    keepsData: async (id: string) => (await partition(id).cookies(SITE)).length > 0,
    setOpen: (...ids: string[]) => write(browserMetadataKeys.storage, { ...ids }),
    retired: async () => JSON.parse((await bridge.browserState.read())[browserMetadataKeys.retiredStorage]),
  };
}

test("a clean-up takes what closed tabs have left, and nothing of a tab that is open under either name", async (context) => {
  const { runtime, bridge, openTab, keepsData, setOpen, retired } = await openWithClosedTabs(
    context,
    "browser:closed",
    "browser-listed",
    "browser:shown",
  );
  await setOpen("browser:listed");
  await openTab("browser-shown");
  const done = bridge.browser.clearClosedData();
  const asked = await runtime.questions.next();
  assert.equal(asked.question.message, "清理 1 个已关闭标签的网站数据？");
  asked.press("清理");
  assert.deepEqual(await done, { cleared: 1 });
  assert.equal(await keepsData("browser:closed"), false);
  assert.ok((await keepsData("browser-listed")) && (await keepsData("browser:shown")));
  assert.deepEqual(await retired(), ["browser-listed", "browser:shown"]);
});

test("tabs that are opened or closed during the clean-up keep their data, or are remembered for the next one", async (context) => {
  const { runtime, bridge, openTab, keepsData, retired } = await openWithClosedTabs(context, "browser-a", "browser-b");
  const done = bridge.browser.clearClosedData();
  const asked = await runtime.questions.next();
  await openTab("browser-a");
  await bridge.browserState.write(
    browserMetadataKeys.retiredStorage,
    JSON.stringify(["browser-a", "browser-b", "browser-c", 7]),
  );
  asked.press("清理");
  assert.deepEqual(await done, { cleared: 1 });
  assert.deepEqual([await keepsData("browser-a"), await keepsData("browser-b")], [true, false]);
  assert.deepEqual(await retired(), ["browser-c", 7]);
});

test("nothing is cleared unless the person agrees, or while the lists make no sense", async (context) => {
  const { runtime, bridge, keepsData } = await openWithClosedTabs(context, "browser-a");
  const done = bridge.browser.clearClosedData();
  (await runtime.questions.next()).dismiss();
  assert.deepEqual(await done, { cleared: 0 });
  assert.ok(await keepsData("browser-a"));
  await bridge.browserState.write(browserMetadataKeys.storage, "7");
  await assert.rejects(bridge.browser.clearClosedData(), { message: "Invalid browser storage" });
  await bridge.browserState.write(browserMetadataKeys.storage, "{}");
  await bridge.browserState.write(browserMetadataKeys.retiredStorage, "{}");
  await assert.rejects(bridge.browser.clearClosedData(), { message: "Invalid retired browser storage" });
});
