/*
 * Runs the desktop's account code against a daemon made for the test, whose secrets are numbered
 * by how many attachments it has seen, so a cookie value tells which attachment set it. Each test
 * calls `open` first, which leaves the origin unset, and then `ensureLoopbackHost`, which serves
 * the page, attaches the account and sets the cookies. From there the tests follow that state
 * through a repeated call, a lost connection, a cookie that fails and a missing daemon.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { DaemonJsonLineChannel } from "@quillmoor/daemon-ipc/daemon-json-line-channel";
import type { DesktopFrame } from "@quillmoor/daemon-ipc/frames";
import { Shown } from "@quillmoor/desktop-runtime/testing/shown";
import { openDaemon } from "../testing/open-daemon.ts";
import { openDesktop } from "../testing/open-desktop.ts";
import { readHumanSession } from "./desktop-account.ts";
import { ensureLoopbackHost } from "./loopback-host.ts";

/** A desktop without its loopback host, and a daemon that counts who attaches. */
async function open(context: TestContext) {
  const attached = new Shown<DaemonJsonLineChannel>();
  const { daemon, manager } = await openDaemon(context, {
    serve: (channel) =>
      channel.subscribeMessage((frame) => {
        if ((frame as DesktopFrame).type !== "account/attach") return;
        attached.add(channel);
        // The channel is added before these are built, so the first attachment counts itself and
        // gets `proof-1` and `session-1`.
        const secrets = {
          browserProof: `proof-${attached.all.length}`,
          sessionToken: `session-${attached.all.length}`,
        };
        channel.send({ type: "account/attached", ...secrets, endpoint: "/nowhere" });
      }),
  });
  const resourcesDirectory = mkdtempSync(join(tmpdir(), "qm-resources-"));
  mkdirSync(join(resourcesDirectory, "workbench"));
  writeFileSync(join(resourcesDirectory, "workbench/index.html"), "<h1>Workbench</h1>");
  const { desktop, runtime } = await openDesktop(context);
  const stateFile = join(resourcesDirectory, "loopback.json");
  // With the origin null, `ensureLoopbackHost` does its full work on the first call instead of
  // returning a ready origin.
  Object.assign(desktop, {
    daemonManager: manager,
    rendererOrigin: null,
    resourcesDirectory,
    devLoopbackStateFile: stateFile,
  });
  context.after(async () => {
    // The origin goes first: closing the attachment may start a new attempt to attach, which gives
    // up at once when the origin no longer matches.
    desktop.rendererOrigin = null;
    desktop.accountAttachment?.close();
    await desktop.loopbackHost?.close();
    rmSync(resourcesDirectory, { recursive: true });
  });
  const cookies = async () => {
    const all = await runtime.partition().cookies(desktop.rendererOrigin!);
    return Object.fromEntries(all.map(({ name, value }) => [name, value]));
  };
  return { daemon, desktop, runtime, attached, stateFile, cookies };
}

test("the workbench is served once, on an origin that carries the account", async (context) => {
  const { desktop, runtime, attached, stateFile, cookies } = await open(context);
  assert.equal(await readHumanSession(desktop), undefined);
  const origin = await ensureLoopbackHost(desktop);
  // The second call returns the stored origin early, so the daemon still counts a single
  // attachment.
  assert.equal(await ensureLoopbackHost(desktop), origin);
  assert.equal(attached.all.length, 1);
  assert.equal(readFileSync(stateFile, "utf8"), `{"loopbackOrigin":"${origin}"}\n`);
  assert.equal(await (await fetch(`${origin}/`)).text(), "<h1>Workbench</h1>");
  // The attachment names `/nowhere` as its endpoint, so the account route answers 503 while the
  // page itself is still served.
  assert.equal((await fetch(`${origin}/setup`)).status, 503);
  assert.deepEqual(await cookies(), { qm_desktop_owner: "proof-1", qm_human: "session-1" });
  assert.equal(await readHumanSession(desktop), "session-1");
  // Both cookies are set with `httpOnly`, so scripts on the page see none of them.
  assert.equal(runtime.partition().scriptCookies(origin), "");
});

test("a lost attachment is made anew with new cookies, until nobody needs one", async (context) => {
  const { desktop, attached, cookies } = await open(context);
  const origin = await ensureLoopbackHost(desktop);
  // Only `setTimeout` is mocked, so the waits below can still turn the event loop with the real
  // `setImmediate`.
  context.mock.timers.enable({ apis: ["setTimeout"] });
  const lose = async () => {
    const lost = desktop.accountAttachment;
    attached.all.at(-1)?.close();
    // The close listener clears the field and reaches its pause in the same turn, so the retry
    // timer already exists when this loop ends.
    while (desktop.accountAttachment === lost) await new Promise(setImmediate);
    assert.equal(desktop.accountAttachment, null);
  };
  await lose();
  assert.equal(await readHumanSession(desktop), undefined);
  // The first pause lasts 250 * 2 ** 0 = 250 ms, so 249 must not bring a second attachment and one
  // more must.
  context.mock.timers.tick(249);
  await new Promise(setImmediate);
  assert.equal(attached.all.length, 1);
  context.mock.timers.tick(1);
  // The field is set after both cookies, so they can be read as soon as this loop ends.
  while (!desktop.accountAttachment) await new Promise(setImmediate);
  assert.deepEqual(await cookies(), { qm_desktop_owner: "proof-2", qm_human: "session-2" });
  assert.equal(desktop.rendererOrigin, origin);

  await lose();
  // The retry is already pausing. It checks again on waking, finds another origin and returns, so
  // the count stays at two.
  desktop.rendererOrigin = null;
  context.mock.timers.tick(5000);
  await new Promise(setImmediate);
  assert.equal(attached.all.length, 2);
});

test("when a cookie can't be set, nothing is left of the host", async (context) => {
  const { desktop, runtime, attached, daemon } = await open(context);
  context.mock.method(runtime.partition(), "setCookie", () => Promise.reject(new Error("No engine")));
  await assert.rejects(ensureLoopbackHost(desktop), { message: "No engine" });
  assert.deepEqual([desktop.rendererOrigin, desktop.loopbackHost, desktop.accountAttachment], [null, null, null]);
  assert.equal(attached.all.length, 1);
  // The rejected cookie must also close the attachment. A connection left open would keep this
  // loop from ending.
  while (daemon.connections > 0) await new Promise(setImmediate);
});

test("without a daemon there is no workbench", async (context) => {
  const { desktop } = await open(context);
  desktop.daemonManager = null;
  await assert.rejects(ensureLoopbackHost(desktop), { message: "Quillmoor Daemon is not configured" });
});
