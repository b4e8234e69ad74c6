import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { openBrowser, SITE } from "./browser.fixture.ts";
import type { BrowserAutomationLease } from "./guest-automation.ts";

/** A tab, and an agent behind the workbench page that wants to work there. */
async function openDrivenTab(context: TestContext) {
  const { bridge, openTab } = await openBrowser(context);
  const tab = await openTab();
  const { connectAutomation, invokeAutomation, cancelAutomation, releaseAutomation } = bridge.browser;
  let requests = 0;
  return {
    tab,
    connect: () => connectAutomation(tab.id),
    /** The lease of a new client. */
    join: async (): Promise<string> => ((await connectAutomation(tab.id)).value as BrowserAutomationLease).lease,
    invoke: (lease: string, method: string, input = {}, request = requestId(++requests)) =>
      invokeAutomation(tab.id, lease, request, method, input),
    cancel: (lease: string, request: string) => cancelAutomation(tab.id, lease, request),
    release: (lease: string) => releaseAutomation(tab.id, lease),
  };
}

const requestId = (number: number) => String(number).padStart(36, "0");
const failed = (code: string, message: string, outcome = "not-dispatched") => ({
  ok: false,
  error: { code, message, retryable: false, outcome },
});
const EXPIRED = failed("DOCUMENT_CHANGED", "Browser automation client expired");
const BUSY = failed("AUTOMATION_BUSY", "Browser automation request limit reached");
const CANCELLED = failed("CDP_ABORTED", "Browser command cancelled");

test("eight clients can work in a tab, and a ninth once one has left", async (context) => {
  const { connect, join, release } = await openDrivenTab(context);
  const leases = await Promise.all(Array.from({ length: 8 }, join));
  const refused = failed("AUTOMATION_BUSY", "Too many browser automation clients");
  assert.deepEqual(await connect(), refused);
  assert.deepEqual(await release(leases[0]!), { ok: true });
  assert.deepEqual((await Promise.all([connect(), connect()])).map(({ ok }) => ok).sort(), [false, true]);
});

test("a client is there for one document, also when that goes while it connects", async (context) => {
  const { tab, connect, join, invoke } = await openDrivenTab(context);
  const lease = await join();
  const { promise: prepared, resolve } = Promise.withResolvers<void>();
  tab.crash();
  tab.debugger.reply("Target.setAutoAttach", () => prepared);
  const connecting = connect();
  await tab.follow(SITE);
  resolve();
  assert.deepEqual(await connecting, failed("DOCUMENT_CHANGED", "Browser document changed"));
  assert.deepEqual(await invoke(lease, "inspect"), EXPIRED);
  tab.close();
  assert.deepEqual(await connect(), failed("BROWSER_ERROR", "Browser page is no longer available"));
});

test("requests are told apart, limited and cancelled one by one", async (context) => {
  const { tab, join, invoke, cancel, release } = await openDrivenTab(context);
  tab.debugger.reply("Page.getFrameTree", () => new Promise(() => {}));
  const lease = await join();
  const running = Array.from({ length: 16 }, (_, index) => invoke(lease, "inspect", {}, requestId(index)));
  assert.deepEqual(await invoke(lease, "inspect"), BUSY);
  await cancel(lease, requestId(0));
  assert.deepEqual(await running[0], CANCELLED);
  assert.deepEqual(await invoke(lease, "inspect", {}, requestId(1)), BUSY);
  const again = invoke(lease, "inspect", {}, requestId(0));
  await release(lease);
  for (const ended of await Promise.all([...running.slice(1), again])) assert.deepEqual(ended, EXPIRED);
});

test("only who looks may go on once the person has turned away from the tab", async (context) => {
  const { tab, join, invoke } = await openDrivenTab(context);
  const lease = await join();
  const lost = failed("CONTROL_LOST", "Browser input focus changed");
  assert.deepEqual(await invoke(lease, "press", { key: "Enter" }), lost);
  tab.focused = true;
  tab.debugger.reply("Page.getFrameTree", () => {
    tab.focused = false;
  });
  assert.deepEqual(await invoke(lease, "press", { key: "Enter" }), lost);
  assert.equal((await invoke(lease, "inspect")).error.code, "BROWSER_ERROR"); // There are no frames.
  assert.ok(!tab.debugger.sent.some(({ method }) => method.startsWith("Input.")));
  assert.equal(tab.backgroundThrottling, true);
});

test("a tab is awake from the first to the last who needs it, also while a client connects", async (context) => {
  const { tab, connect, join, invoke } = await openDrivenTab(context);
  const held = () => {
    const { promise, resolve } = Promise.withResolvers<void>();
    return { reply: () => promise, release: resolve };
  };
  const preparing = held();
  tab.debugger.reply("Target.setAutoAttach", preparing.reply);
  const connecting = connect();
  await new Promise(setImmediate);
  assert.equal(tab.backgroundThrottling, false);
  preparing.release();
  await connecting;
  assert.equal(tab.backgroundThrottling, true);

  const looking = held();
  tab.debugger.reply("Page.getFrameTree", looking.reply);
  const inspecting = invoke(await join(), "inspect");
  await connect();
  assert.equal(tab.backgroundThrottling, false);
  looking.release();
  await inspecting;
  assert.equal(tab.backgroundThrottling, true);
});

test("a crashed tab gets a new owner, once for all who connect", async (context) => {
  const { tab, connect, join } = await openDrivenTab(context);
  await join();
  tab.crash();
  tab.debugger.reply("Target.setAutoAttach", () => {
    throw new Error("No renderer");
  });
  assert.equal((await connect()).ok, false);
  tab.debugger.reply("Target.setAutoAttach", () => ({}));
  await tab.follow(SITE);
  const prepared = () => tab.debugger.sent.filter(({ method }) => method === "Target.setAutoAttach").length;
  const before = prepared();
  const replies = await Promise.all([connect(), connect(), connect()]);
  assert.ok(
    replies.every(({ ok }) => ok),
    JSON.stringify(replies),
  );
  assert.equal(prepared(), before + 1);
});

test("whatever the arguments are, the page gets a reply", async (context) => {
  const { bridge, desktop, openTab } = await openBrowser(context);
  const { connectAutomation, invokeAutomation, cancelAutomation, releaseAutomation } = bridge.browser;
  const { id } = await openTab();
  const lease = requestId(1);
  for (const guestId of [0, -1, 1.5, "1", undefined]) {
    const reply = failed("INVALID_CALLER", "Invalid browser automation caller");
    assert.deepEqual(await connectAutomation(guestId), reply);
    assert.deepEqual(await releaseAutomation(guestId, lease), reply);
  }
  const invalid = (message: string) => failed("INVALID_ARGUMENT", message);
  assert.deepEqual(await releaseAutomation(id, "x".repeat(35)), invalid("Invalid browser automation client"));
  assert.deepEqual(await releaseAutomation(id, lease), { ok: true });
  assert.deepEqual(await cancelAutomation(id, lease, lease), { ok: true });
  const request = invalid("Invalid browser automation request identity");
  assert.deepEqual(await cancelAutomation(id, lease, null), request);
  for (const [method, input] of [
    ["inspect", null],
    ["inspect", []],
    ["constructor", {}],
  ]) {
    const reply = await invokeAutomation(id, lease, lease, method, input);
    assert.deepEqual(reply, invalid("Invalid browser automation request"));
  }
  assert.deepEqual(await invokeAutomation(id, lease, lease, "inspect", {}), EXPIRED);
  desktop.browserGuests = null;
  assert.deepEqual(await connectAutomation(id), failed("PAGE_CLOSED", "Browser page unavailable"));
});
