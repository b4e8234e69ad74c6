import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { openWorkbench } from "../testing/open-workbench.ts";
import {
  openDesktopSettings,
  receiveProductUrl,
  registerDesktopProtocol,
  registerProductUrlRequests,
} from "./product-urls.ts";

/**
 * Listens on the three channels that tell the page something and records their values in one list,
 * so a test can check the order across channels.
 */
async function open(context: TestContext) {
  const opened = await openWorkbench(context);
  registerProductUrlRequests(opened.desktop);
  const { side } = opened.page;
  const seen: unknown[] = [];
  for (const channel of ["relay-pair-url", "relay-hub-enroll-url", "open-settings"]) {
    side.on(`quillmoor:${channel}`, (value) => seen.push(value));
  }
  return { ...opened, seen, collect: (channel: string) => side.invoke(`quillmoor:${channel}`) };
}

/**
 * `receiveProductUrl` doesn't hand out its promise, so a test lets the pending promise callbacks
 * run before it looks.
 */
const settled = () => new Promise(setImmediate);

test("a link for the page is told at once, and collected once", async (context) => {
  const { desktop, seen, collect } = await open(context);
  receiveProductUrl(desktop, "quillmoor://pair/x");
  await settled();
  receiveProductUrl(desktop, "quillmoor://enroll-hub?a");
  await settled();
  // "machines" comes before the second link because an enrolment link first opens that section of
  // the settings and is sent only afterwards.
  assert.deepEqual(seen, ["quillmoor://pair/x", "machines", "quillmoor://enroll-hub?a"]);
  assert.deepEqual(await collect("relay-consume-pair-urls"), ["quillmoor://pair/x"]);
  assert.deepEqual(await collect("relay-consume-pair-urls"), []);
  assert.deepEqual(await collect("relay-consume-hub-enroll-urls"), ["quillmoor://enroll-hub?a"]);
});

test("eight links of a kind wait, the oldest first, and of the settings the last section", async (context) => {
  const { desktop, page, seen, collect } = await open(context);
  page.loading = true;
  for (let link = 1; link <= 9; link++) receiveProductUrl(desktop, `quillmoor://enroll-hub/${link}`);
  // Each enrolment link has already set the pending section to "machines" before its first await,
  // so this later call wins and "updates" is what waits.
  await openDesktopSettings(desktop, "updates");
  await settled();
  assert.deepEqual(seen, []);
  assert.equal(await collect("consume-pending-settings"), "updates");
  assert.equal(await collect("consume-pending-settings"), null);
  const waiting = (await collect("relay-consume-hub-enroll-urls")) as string[];
  // Of links 1 to 9 the newest eight are kept: 1 is dropped, index 0 holds 2 and index 7 holds 9.
  assert.deepEqual(
    [waiting.length, waiting[0], waiting[7]],
    [8, "quillmoor://enroll-hub/2", "quillmoor://enroll-hub/9"],
  );
});

test("the page's acknowledgement settles a request, another page's doesn't", async (context) => {
  const { desktop, runtime, page } = await open(context);
  await openDesktopSettings(desktop, "updates");
  // The second page uses the same channel, but it isn't the main page, so the guard drops its
  // message and the section stays pending.
  (await runtime.openPage()).side.post("quillmoor:ack-open-settings");
  await settled();
  assert.equal(desktop.pendingSettingsSection, "updates");
  page.side.post("quillmoor:ack-open-settings");
  await settled();
  assert.equal(desktop.pendingSettingsSection, null);
});

test("a link that can't be shown waits, and the log doesn't have it", async (context) => {
  const { desktop, collect } = await open(context);
  const log = context.mock.method(console, "error", () => {});
  // The link is stored before the window is shown, so this failure costs only the event, and the
  // page can still collect the link.
  context.mock.method(desktop.lifecycle, "show", () => Promise.reject(new Error("No window")));
  receiveProductUrl(desktop, "quillmoor://pair/secret");
  await settled();
  assert.equal(log.mock.callCount(), 1);
  assert.doesNotMatch(log.mock.calls[0]!.arguments.join(), /secret/);
  assert.deepEqual(await collect("relay-consume-pair-urls"), ["quillmoor://pair/secret"]);
});

test("other links are for the product extension, and wait for it", async (context) => {
  const { desktop } = await open(context);
  const given: string[] = [];
  receiveProductUrl(desktop, "quillmoor://login/1");
  assert.deepEqual(desktop.pendingProductUrls, ["quillmoor://login/1"]);

  desktop.desktopProductReady = true;
  receiveProductUrl(desktop, "quillmoor://login/2");
  const answer = Promise.resolve(true);
  const receiveUrl = (url: string) => {
    given.push(url);
    return answer;
  };
  desktop.desktopProductSession = { receiveUrl, cancelInteractions() {}, dispose() {} };
  receiveProductUrl(desktop, "quillmoor://login/3");
  // No wait is needed, as the session is called before the first await. The answer isn't kept
  // while a main window exists; once that is gone, the very same promise is.
  assert.deepEqual([given, desktop.startupCallbackFlight], [["quillmoor://login/3"], null]);
  desktop.mainWindow = null;
  receiveProductUrl(desktop, "quillmoor://login/4");
  assert.equal(desktop.startupCallbackFlight, answer);
});

test("a system that refuses the links is no success", async (context) => {
  const { desktop, runtime } = await open(context);
  await registerDesktopProtocol(desktop);
  assert.deepEqual(runtime.schemes, ["quillmoor"]);
  runtime.refusesSchemes = true;
  // A regular expression is matched against the error as a string, hence the leading "Error: ".
  await assert.rejects(registerDesktopProtocol(desktop), /^Error: Could not register the desktop login callback/);
});
