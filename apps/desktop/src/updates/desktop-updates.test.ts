/*
 * Drives the update service as a page would, over a fake runtime and a local release feed.
 * Requests are registered first, so those that come before the service starts are seen to fail.
 * Once it runs, malformed actions are refused. A manual check then has to give the same state
 * through its answer and the getter, and its phases through the change event.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { FakeRuntime } from "@quillmoor/desktop-runtime/testing/fake-runtime";
import { ReleaseFeed } from "@quillmoor/stand-ins/release-feed";
import { DesktopState } from "../desktop-state.ts";
import { PRODUCTION } from "../product/identity.ts";
import { resolveDesktopDirectoryPlan } from "../profile/directory-plan.ts";
import type { DesktopUpdateState } from "./desktop-update-state.ts";
import { registerUpdateRequests, startDesktopUpdates } from "./desktop-updates.ts";

test("the page drives the updates and sees how they stand", async (t) => {
  const directory = mkdtempSync(join(tmpdir(), "quillmoor-desktop-updates-"));
  const feed = await ReleaseFeed.start();
  t.after(async () => {
    await desktop.desktopUpdates?.close();
    await feed.close();
    rmSync(directory, { recursive: true });
  });
  // The whole environment is replaced for this test. The blanks around the origin and the slash
  // after it must not spoil the addresses built from it.
  t.mock.property(process, "env", {
    QUILLMOOR_UPDATE_FEED_ORIGIN: ` ${feed.origin}/ `,
    QUILLMOOR_SIMULATE_UPDATE_MODE: "in-place",
    QUILLMOOR_SIMULATE_APP_VERSION: "1.0.0",
  });
  const runtime = new FakeRuntime({ platform: "darwin" });
  const desktop = new DesktopState(runtime, {
    platform: "darwin",
    rendererOrigin: "http://127.0.0.1",
    desktopPaths: resolveDesktopDirectoryPlan({
      appDataDirectory: directory,
      homeDirectory: directory,
      product: PRODUCTION,
    }),
  });
  registerUpdateRequests(desktop);
  const page = await runtime.openPage();
  desktop.mainPage = page;
  const invoke = (action: unknown) => page.side.invoke("quillmoor:updates-invoke", action);
  // The service is looked up before the action is examined, so even null gets this message.
  await assert.rejects(invoke(null), { message: "Desktop update service is not initialized" });
  await startDesktopUpdates(desktop);
  await assert.rejects(invoke([]), { message: "Invalid desktop update action" });
  // Plain objects inherit a member called toString, so a bare lookup by type would find something
  // here.
  await assert.rejects(invoke({ type: "toString" }), { message: "Unsupported desktop update action" });

  const seen: string[] = [];
  page.side.on("quillmoor:updates-state-changed", (state) => seen.push((state as DesktopUpdateState).phase));
  feed.publish("stable", "1.2.0", "Program");
  const state = await invoke({ type: "check", manual: true });
  assert.deepEqual(await page.side.invoke("quillmoor:updates-get-state"), state);
  assert.equal((state as DesktopUpdateState).available?.version, "1.2.0");
  assert.deepEqual(seen, ["checking", "available"]);
  // The request count is read in the same turn: waking up sends nothing at once after a check.
  runtime.power.emit("resume");
  assert.equal(feed.requests.length, 1);
});
