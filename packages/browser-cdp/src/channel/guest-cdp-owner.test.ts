import assert from "node:assert/strict";
import { test } from "node:test";
import type { FakePage } from "@quillmoor/desktop-runtime/testing/fake-page";
import { FakeRuntime } from "@quillmoor/desktop-runtime/testing/fake-runtime";
import { type CdpOwnerOptions, createGuestCdpOwner } from "./guest-cdp-owner.ts";

async function open(options?: CdpOwnerOptions) {
  const page = await new FakeRuntime().openPage();
  const owner = createGuestCdpOwner(page, options);
  return { page, owner, debug: page.debugger };
}

function attachFrame(page: FakePage, sessionId: string, parent?: string): void {
  const targetInfo = { type: "iframe", targetId: `target of ${sessionId}` };
  page.debugger.emit("message", "Target.attachedToTarget", { sessionId, targetInfo }, parent);
}

function detachFrame(page: FakePage, sessionId: string, parent?: string): void {
  page.debugger.emit("message", "Target.detachedFromTarget", { sessionId }, parent);
}

/** Leaves a command unanswered. Done when one was sent. */
function hold(page: FakePage, method: string): Promise<void> {
  return new Promise((sent) => {
    page.debugger.reply(method, () => {
      sent();
      return new Promise(() => {});
    });
  });
}

const sentTo = (page: FakePage, session?: string) =>
  page.debugger.sent.filter(({ sessionId }) => sessionId === session).map(({ method }) => method);

test("a page is prepared before the first command, and each frame before it runs", async () => {
  const { page, owner } = await open({ initializeTarget: (send) => send("Emulation.setFocusEmulationEnabled") });
  await owner.send("Page.enable");
  assert.deepEqual(sentTo(page), ["Emulation.setFocusEmulationEnabled", "Target.setAutoAttach", "Page.enable"]);

  attachFrame(page, "a");
  await owner.send("Page.enable", {}, "a");
  assert.deepEqual(sentTo(page, "a"), [
    "Emulation.setFocusEmulationEnabled",
    "Target.setAutoAttach",
    "Runtime.runIfWaitingForDebugger",
    "Page.enable",
  ]);
  assert.deepEqual(owner.targetSessions(), [{ sessionId: "a", targetId: "target of a" }]);
});

test("a frame that can't be prepared runs all the same, and is told of once", async () => {
  const failures: unknown[] = [];
  const { page, owner, debug } = await open({ onFailure: (error) => failures.push(error) });
  await owner.ready;
  debug.reply("Target.setAutoAttach", () => {
    throw new Error("No");
  });
  attachFrame(page, "a");
  const refusal = { code: "CDP_COMMAND_FAILED", message: "No", outcome: "not-dispatched" };
  await assert.rejects(owner.send("Page.enable", {}, "a"), refusal);
  assert.equal(sentTo(page, "a").at(-1), "Runtime.runIfWaitingForDebugger");
  assert.equal(failures.length, 1);
  await owner.send("Page.enable");
});

test("a frame takes those inside it with it, and the commands for them", async () => {
  const { page, owner } = await open();
  attachFrame(page, "a");
  attachFrame(page, "b", "a");
  attachFrame(page, "c");
  const sent = hold(page, "Page.enable");
  const lost = owner.send("Page.enable", {}, "b");
  await sent;
  const goesOn = owner.send("DOM.enable", {}, "c");
  detachFrame(page, "a");
  const gone = { code: "STALE_TARGET", message: "Browser frame was detached", outcome: "unknown" };
  await assert.rejects(lost, gone);
  await goesOn;
  const never = { code: "STALE_TARGET", message: "Browser frame is not attached", outcome: "not-dispatched" };
  await assert.rejects(owner.send("DOM.enable", {}, "b"), never);
});

test("a command says how it was cut off, and whether it had gone out", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { page, owner } = await open();
  const held = hold(page, "Page.reload");
  const abort = new AbortController();
  const late = owner.send("Page.reload", {}, undefined, { timeoutMs: 120_000 });
  const cancelled = owner.send("Page.reload", {}, undefined, { signal: abort.signal });
  const refused = owner.send("Page.reload", {}, undefined, {
    validate() {
      throw Object.assign(new Error("Mine"), { code: "MINE", outcome: "unknown" });
    },
  });
  await assert.rejects(refused, { code: "MINE", message: "Mine", outcome: "not-dispatched" });
  await held;

  abort.abort();
  await assert.rejects(cancelled, { code: "CDP_ABORTED", message: "Browser command cancelled", outcome: "unknown" });
  t.mock.timers.tick(60_000);
  const message = "Browser command timed out: Page.reload";
  await assert.rejects(late, { code: "CDP_TIMEOUT", message, outcome: "unknown" });

  const early = owner.send("Page.enable", {}, undefined, { timeoutMs: 0 });
  t.mock.timers.tick(1);
  const before = {
    code: "CDP_TIMEOUT",
    message: "Browser command timed out before dispatch",
    outcome: "not-dispatched",
  };
  await assert.rejects(early, before);
  assert.equal(sentTo(page).includes("Page.enable"), false);
});

test("commands wait for those that belong together", async () => {
  const { page, owner } = await open();
  const jobs = ["first", "second"].map((name) =>
    owner.configure(async (send) => {
      await send(`${name}.a`);
      await send(`${name}.b`);
    }),
  );
  await Promise.all([...jobs, owner.send("last")]);
  assert.deepEqual(sentTo(page).slice(1), ["first.a", "first.b", "second.a", "second.b", "last"]);
});

for (const [why, end, code, message] of [
  ["crashed", (page: FakePage) => page.crash(), "PAGE_CLOSED", "Browser renderer exited"],
  [
    "lost its debugger",
    (page: FakePage) => page.debugger.detach(),
    "CDP_DISCONNECTED",
    "Browser debugger disconnected",
  ],
  ["closed", (page: FakePage) => page.close(), "PAGE_CLOSED", "Browser page is closed"],
] as const) {
  test(`a page that has ${why} fails all commands, and lets go of the debugger`, async () => {
    const { page, owner } = await open();
    const held = hold(page, "Page.reload");
    const underWay = owner.send("Page.reload");
    await held;
    end(page);
    await assert.rejects(underWay, { code, message, outcome: "unknown" });
    await assert.rejects(owner.send("Page.enable"), { code, message, outcome: "not-dispatched" });
    assert.throws(() => owner.subscribe(() => {}), { code });
    assert.equal(owner.retired, true);
    assert.equal(page.debugger.attached, false);
  });
}

test("a page has one owner at a time, and the next when the last command of the first has ended", async () => {
  const { page, owner, debug } = await open();
  assert.throws(() => createGuestCdpOwner(page), { code: "CDP_OWNER_EXISTS" });
  const held = hold(page, "Page.reload");
  const lost = owner.send("Page.reload");
  await held;
  const disposed = owner.dispose();
  assert.throws(() => createGuestCdpOwner(page), { code: "CDP_OWNER_EXISTS" });
  await assert.rejects(lost, { code: "PAGE_CLOSED", message: "Browser CDP owner was disposed", outcome: "unknown" });
  await disposed;
  assert.equal(debug.attached, false);
  await createGuestCdpOwner(page).send("Page.enable");
});

test("an owner that couldn't start says why, and leaves", async () => {
  const failures: { code: string; cause: unknown }[] = [];
  const refusal = new Error("No");
  const { page, owner } = await open({
    initializeTarget: () => Promise.reject(refusal),
    onFailure: (error) => failures.push(error as (typeof failures)[0]),
  });
  await assert.rejects(owner.ready, { message: "No" });
  await assert.rejects(owner.send("Page.enable"), { code: "CDP_INITIALIZATION_FAILED" });
  assert.equal(failures[0]?.code, "CDP_INITIALIZATION_FAILED");
  assert.equal(page.debugger.attached, false);
});

test("a debugger that was attached before stays attached", async () => {
  const page = await new FakeRuntime().openPage();
  page.debugger.attach("1.3");
  const owner = createGuestCdpOwner(page);
  await owner.ready;
  await owner.dispose();
  assert.equal(page.debugger.attached, true);
});

test("whoever listens hears all that the page tells, also when another one fails", async () => {
  const failures: unknown[] = [];
  const { page, owner } = await open({ onFailure: (error) => failures.push(error) });
  await owner.ready;
  const heard: object[] = [];
  owner.subscribe(() => {
    throw new Error("Mine");
  });
  const off = owner.subscribe((event) => heard.push(event));
  attachFrame(page, "a");
  page.debugger.emit("message", "Page.loadEventFired", undefined, "a");
  off();
  page.debugger.emit("message", "Page.loadEventFired", undefined, "a");
  assert.deepEqual(heard[1], { method: "Page.loadEventFired", params: {}, sessionId: "a", targetId: "target of a" });
  assert.equal(heard.length, 2);
  assert.equal(failures.length, 3);
});
