import assert from "node:assert/strict";
import { test } from "node:test";
import { openDesktop } from "../testing/open-desktop.ts";
import { openRemoteWindow } from "./remote-window.ts";
import { serverPartition } from "./server-partition.ts";

const ORIGIN = "https://server.example";

test("a remote window goes anywhere on the web, and new windows open in the browser", async (context) => {
  const { desktop, runtime } = await openDesktop(context);
  await openRemoteWindow(desktop, `${ORIGIN}/`);
  const window = runtime.windows[1]!;
  assert.deepEqual([window.title, window.page.url()], [`Quillmoor · ${ORIGIN}`, ORIGIN]);
  await window.page.follow("http://elsewhere.example/");
  await window.page.follow("quillmoor://pair/x");
  assert.equal(window.page.url(), "http://elsewhere.example/");
  for (const url of ["https://a.example/", "file:///etc/passwd"]) window.page.openWindow(url);
  assert.deepEqual(runtime.openedUrls, ["https://a.example/"]);
  assert.equal(await window.page.requestPermission("media", { mediaTypes: ["audio"] }), false);

  await openRemoteWindow(desktop, ORIGIN);
  await openRemoteWindow(desktop, `${ORIGIN}:444`);
  const [, , second, other] = runtime.windows;
  assert.equal(second?.page.partition, window.page.partition);
  assert.notEqual(other?.page.partition, window.page.partition);
  window.close();
  await new Promise(setImmediate);
  assert.deepEqual([...desktop.remoteWindows], [second, other]);
});

test("an address that is no server's makes no window, and none is left that doesn't load", async (context) => {
  const { desktop, runtime } = await openDesktop(context);
  await assert.rejects(openRemoteWindow(desktop, "http://server.example"), TypeError);
  const failure = new Error("No route");
  context.mock.method(serverPartition(runtime, ORIGIN), "fetch", () => Promise.reject(failure));
  await assert.rejects(openRemoteWindow(desktop, ORIGIN), failure);
  assert.equal(runtime.windows.length, 1);
});
