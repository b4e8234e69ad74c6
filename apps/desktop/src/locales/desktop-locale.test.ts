import assert from "node:assert/strict";
import { test } from "node:test";
import { FakeRuntime } from "@quillmoor/desktop-runtime/testing/fake-runtime";
import { DESKTOP_STORES } from "@quillmoor/document-storage/desktop-stores";
import { openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { DesktopState } from "../desktop-state.ts";
import { DesktopUiPreferenceStore } from "../storage/desktop-ui-preference-store.ts";
import { applyStoredLocale, createDesktopLocaleRuntime, registerLocaleRequests } from "./desktop-locale.ts";

const ready = { id: "desktop.tray.update.ready", defaultMessage: "Restart to Update (v{version})" };
const english = "Restart to Update (v1.2)";
const chinese = "重启以更新至 v1.2";

function openDesktop(languages: string[]) {
  const runtime = new FakeRuntime();
  runtime.languages = languages;
  const uiPreferences = new DesktopUiPreferenceStore(
    openManagedDatabase({ path: ":memory:", migrations: DESKTOP_STORES["desktop-client"]! }),
  );
  const locale = createDesktopLocaleRuntime();
  const desktop = new DesktopState(runtime, { locale, uiPreferences, rendererOrigin: "http://127.0.0.1:4000" });
  registerLocaleRequests(desktop);
  return {
    runtime,
    desktop,
    uiPreferences,
    text: () => locale.getSnapshot().intl.formatMessage(ready, { version: "1.2" }),
  };
}

for (const [stored, shown] of [
  [undefined, chinese],
  ['""', chinese],
  ["7", chinese],
  ['"en-GB"', english],
] as const) {
  test(`a Chinese system shows "${shown}" when ${stored ?? "nothing"} is stored as the choice`, async () => {
    const { desktop, uiPreferences, text } = openDesktop(["zh-Hans-CN", "en"]);
    if (stored) uiPreferences.compareAndSet("locale.override", 0, stored);
    await applyStoredLocale(desktop);
    assert.equal(text(), shown);
  });
}

test("the page learns the system's language and chooses the application's", async () => {
  const { runtime, desktop, text } = openDesktop(["ru-RU"]);
  const page = await runtime.openPage("http://127.0.0.1:4000/");
  desktop.mainPage = page;
  assert.equal(await page.side.invoke("quillmoor:system-locale"), "ru-RU");
  await page.side.invoke("quillmoor:application-locale", "zh_TW");
  assert.equal(text(), chinese);
  await assert.rejects(page.side.invoke("quillmoor:application-locale", 7), { message: "Invalid application locale" });
  await page.side.invoke("quillmoor:application-locale", "");
  assert.equal(text(), english);
  runtime.languages = [];
  assert.match(String(await page.side.invoke("quillmoor:system-locale")), /^[a-z]{2}/);
});
