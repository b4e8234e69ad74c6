import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { PORTAL_URL } from "../product/identity.ts";
import { openDesktop } from "../testing/open-desktop.ts";
import { registerRelayRequests } from "./relay-requests.ts";

/** The page of a desktop whose daemon has the answers. */
async function openRelay(context: TestContext, answers: Record<string, unknown> | null = {}) {
  const sent: unknown[][] = [];
  const relay = (action: string, payload: unknown) => {
    sent.push([action, payload]);
    return answers?.[action];
  };
  const opened = await openDesktop(context, answers ? { relay } : {});
  registerRelayRequests(opened.desktop);
  return {
    ...opened,
    sent,
    invoke: (action: unknown, payload?: unknown) => opened.page.invoke("quillmoor:relay-invoke", action, payload),
  };
}

const invalidOrigin = { message: "Invalid Dudiv Ive origin" };

test("the page gets the daemon's answer, and how the machine sleeps with it", async (t) => {
  const { desktop, sent, invoke } = await openRelay(t, {
    enable: { enrolled: true, connected: true, hubClaimed: false, onBattery: "?", pid: 7 },
  });
  assert.deepEqual(await invoke("enable", { name: "Desk" }), {
    enrolled: true,
    connected: true,
    hubClaimed: false,
    pid: 7,
    portalClaimed: false,
    sleepProtectionMode: "ac",
    sleepBlockerActive: true,
    onBattery: false,
  });
  assert.deepEqual([sent, desktop.relayConnectedState], [[["enable", { name: "Desk" }]], true]);
});

test("the page sets the sleep protection, which the daemon knows nothing of", async (t) => {
  const { sent, invoke } = await openRelay(t, { status: { enrolled: true } });
  const status = (await invoke("set-sleep-protection", { mode: "off" })) as Record<string, unknown>;
  assert.deepEqual([status.sleepProtectionMode, status.sleepBlockerActive], ["off", false]);
  assert.deepEqual(sent, [["status", { ensureInvite: false }]]);
  await assert.rejects(invoke("set-sleep-protection"), { message: "Invalid sleep protection mode" });
});

test("a change of the compute machines is followed by a look at the status", async (t) => {
  const { desktop, sent, invoke } = await openRelay(t, {
    "hub-machines/enroll": { machine: 1 },
    status: { hubMachinesActiveCount: 1 },
  });
  assert.deepEqual(await invoke("hub-machines/enroll", {}), { machine: 1 });
  assert.deepEqual(sent, [
    ["hub-machines/enroll", {}],
    ["status", { localOnly: true }],
  ]);
  assert.equal(desktop.hubMachinesActiveCount, 1);
});

test("a few lists that would fill the line to the daemon for hours are refused at once", async (t) => {
  const { sent, invoke } = await openRelay(t);
  let doubled: unknown[] = [];
  for (let level = 0; level < 40; level++) doubled = [doubled, doubled];
  const gaps: unknown[] = [];
  gaps[2 ** 24] = 1;
  for (const payload of [{ doubled }, { gaps }]) {
    await assert.rejects(invoke("status", payload), { message: "This request is too long for the daemon" });
  }
  assert.deepEqual(sent, []);
});

for (const claimUrl of ["https://hub.example/claim?code=1", "http://127.0.0.1:99/claim"]) {
  test(`the person is led to ${claimUrl}`, async (t) => {
    const { runtime, invoke } = await openRelay(t, { "create-claim-url": { claimUrl } });
    assert.deepEqual(await invoke("open-claim-url"), { claimUrl });
    assert.deepEqual(runtime.openedUrls, [claimUrl]);
  });
}

for (const claimUrl of [
  undefined,
  "no address",
  "file:///etc/passwd",
  "http://hub.example/",
  "http://[::1]/",
  "https://ann:secret@hub.example/",
]) {
  test(`the person is never led to ${claimUrl}`, async (t) => {
    const { runtime, invoke } = await openRelay(t, { "create-claim-url": { claimUrl } });
    await assert.rejects(invoke("open-claim-url"), invalidOrigin);
    if (claimUrl !== "no address") await assert.rejects(invoke("open-hub-origin", { origin: claimUrl }), invalidOrigin);
    assert.deepEqual(runtime.openedUrls, []);
  });
}

test("without a daemon the portal and the hub open, and nothing else works", async (t) => {
  const { runtime, invoke } = await openRelay(t, null);
  assert.deepEqual(await invoke("open-portal"), { ok: true });
  assert.deepEqual(await invoke("open-hub-origin", { origin: "http://127.0.0.1:80/a?b" }), { ok: true });
  assert.deepEqual(runtime.openedUrls, [PORTAL_URL, "http://127.0.0.1"]);
  const unavailable = { message: "Quillmoor Daemon is not available" };
  await assert.rejects(invoke("status"), unavailable);
  await assert.rejects(invoke("set-sleep-protection"), unavailable);
  await assert.rejects(invoke("shutdown"), { message: "Invalid relay control action" });
  await assert.rejects(invoke(["status"]), { message: "Invalid relay control action" });
});
