import assert from "node:assert/strict";
import { test } from "node:test";
import { browserMetadataKeys } from "@quillmoor/workbench-runtime/browser-metadata-keys";
import { openBrowser } from "./browser.fixture.ts";

const { tabs, pages } = browserMetadataKeys;

test("the page's browser state is kept, and older names of it are carried over", async (context) => {
  const { storage, bridge } = await openBrowser(context);
  const { read, write } = bridge.browserState;
  assert.deepEqual(await read(), {});
  storage.write(
    "state",
    JSON.stringify({ "zorn.browser-tabs.v1": "[1]", "zorn.browser-pages.v1": "{}", [pages]: 7, other: "x" }),
  );
  assert.deepEqual(await read(), { [tabs]: "[1]" });
  await write(pages, "{}");
  assert.deepEqual(JSON.parse(storage.read("state")!), { [pages]: "{}", [tabs]: "[1]" });
});

test("state that the page can't read back is refused, and changes nothing", async (context) => {
  const { storage, bridge } = await openBrowser(context);
  const { read, write } = bridge.browserState;
  const refused = { message: "Invalid browser metadata write" };
  await assert.rejects(write("zorn.browser-tabs.v1", "[]"), refused);
  await assert.rejects(write(tabs, []), refused);
  await assert.rejects(write(tabs, "[1"));
  assert.equal(storage.read("state"), null);
  storage.write("state", "[]");
  await assert.rejects(read(), { message: "Invalid browser metadata" });
});
