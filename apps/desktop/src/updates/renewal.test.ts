import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, statSync, watch, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { ReleaseFeed } from "@quillmoor/stand-ins/release-feed";
import { TestMachine, until } from "../testing/test-machine.ts";
import type { DesktopUpdateState } from "./desktop-update-state.ts";

/** A machine whose desktop takes itself for an AppImage, and a feed that offers the next one. */
async function openMachine(context: TestContext) {
  const feed = await ReleaseFeed.start();
  const directory = mkdtempSync(join(tmpdir(), "qm-app-"));
  context.after(async () => {
    await feed.close();
    rmSync(directory, { recursive: true, force: true });
  });
  const appImage = join(directory, "Quillmoor.AppImage");
  Object.assign(process.env, {
    QUILLMOOR_UPDATE_FEED_ORIGIN: feed.origin,
    QUILLMOOR_SIMULATE_UPDATE_MODE: "in-place",
    QUILLMOOR_SIMULATE_APP_VERSION: "1.1.0",
    APPIMAGE: appImage,
    APPDIR: dirname(process.execPath),
  });
  const machine = await TestMachine.open(context);
  const program = join(machine.profile, "../desktop.mjs");
  // Large enough to take a while to be copied.
  const next = `#!/bin/sh
QUILLMOOR_SIMULATE_APP_VERSION=1.2.0 exec "${process.execPath}" "${program}" "$@"
${"#".repeat(20 << 20)}`;
  feed.publish("stable", "1.2.0", next);
  writeFileSync(appImage, "The old program");

  const start = async () => {
    const desktop = machine.start();
    const page = await machine.page();
    await page.holds("'quillmoorDesktop' in globalThis");
    const invoke = (type: string) =>
      page.evaluate<DesktopUpdateState>(`quillmoorDesktop.updates.invoke({ type: "${type}", manual: true })`);
    return { desktop, invoke };
  };
  /** What the last desktop to start has found of its updates. */
  const stored = () => JSON.parse(readFileSync(join(machine.profile, "updates/update-state.json"), "utf8"));
  return { machine, appImage, next, start, stored };
}

test("a desktop renews itself, and the new one goes on in its profile", async (context) => {
  const { machine, appImage, next, start, stored } = await openMachine(context);
  const { desktop, invoke } = await start();
  assert.equal((await invoke("check")).available?.version, "1.2.0");
  assert.equal((await invoke("download")).phase, "ready");
  // The page goes away under its question.
  invoke("install").catch(() => {});
  assert.equal(await desktop.ended, 0, desktop.log);
  assert.ok(readFileSync(appImage, "utf8") === next);
  assert.equal(statSync(appImage).mode & 0o777, 0o755);

  await until("renewed desktop", () => stored().staged === null || undefined);
  const page = await machine.page();
  await page.holds("'quillmoorDesktop' in globalThis");
  const state = await page.evaluate<DesktopUpdateState>("quillmoorDesktop.updates.getState()");
  assert.deepEqual([state.currentVersion, state.lastInstallFailedVersion], ["1.2.0", null]);
});

test("a desktop that can't be replaced ends, and the next start says which version failed", async (context) => {
  const { appImage, start } = await openMachine(context);
  const { desktop, invoke } = await start();
  await invoke("check");
  await invoke("download");
  rmSync(dirname(appImage), { recursive: true });
  invoke("install").catch(() => {});
  assert.equal(await desktop.ended, 1);
  assert.match(desktop.log, /Quillmoor failed to update/);
  const state = await (await start()).invoke("cancel-download");
  assert.deepEqual([state.phase, state.lastInstallFailedVersion], ["ready", "1.2.0"]);
});

test("a desktop that is killed while it replaces itself leaves a whole program, and starts again", async (context) => {
  const { appImage, next, start } = await openMachine(context);
  const { desktop, invoke } = await start();
  await invoke("check");
  await invoke("download");
  const replacing = watch(dirname(appImage));
  invoke("install").catch(() => {});
  await once(replacing, "change");
  replacing.close();
  await pause(Math.random() * 200);
  desktop.signal("SIGKILL");
  await desktop.ended;
  const program = readFileSync(appImage, "utf8");
  assert.ok(program === "The old program" || program === next);
  await start();
});
