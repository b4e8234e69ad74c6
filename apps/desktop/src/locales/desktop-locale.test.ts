import assert from "node:assert/strict";
import { test } from "node:test";
import { createDesktopLocaleRuntime } from "./desktop-locale.ts";

test("a Chinese system has the desktop's texts in Chinese", async () => {
  const runtime = createDesktopLocaleRuntime();
  await runtime.update({ localeSource: "SYSTEM", systemLocale: "zh-Hans-CN" });
  const { intl, phase } = runtime.getSnapshot();
  assert.equal(phase, "ready");
  const ready = { id: "desktop.tray.update.ready", defaultMessage: "Restart to Update (v{version})" };
  assert.equal(intl.formatMessage(ready, { version: "1.2" }), "重启以更新至 v1.2");
});
