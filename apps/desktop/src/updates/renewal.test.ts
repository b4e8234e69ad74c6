/*
 * Lets a desktop process replace the AppImage it takes itself for, with a new program that works,
 * with one that exits at once, and with a kill in the middle. Each test opens its own machine and
 * feed, starts the desktop and drives its page through `invoke`: check, then download, then
 * install. The answer to install isn't awaited, because the page goes away with its process. What
 * counts afterwards is the exit code, the text in the place of the AppImage and the state that the
 * next desktop tells from the same profile.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, watch, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { DrivenPage } from "@quillmoor/stand-ins/engine-driver";
import { ReleaseFeed } from "@quillmoor/stand-ins/release-feed";
import { TestMachine, until } from "../testing/test-machine.ts";
import type { DesktopUpdateState } from "./desktop-update-state.ts";

/** A machine whose desktop takes itself for an AppImage, and a feed that offers the next one, which may be broken. */
async function openMachine(context: TestContext, { broken = false } = {}) {
  const feed = await ReleaseFeed.start();
  const directory = mkdtempSync(join(tmpdir(), "qm-app-"));
  context.after(async () => {
    await feed.close();
    rmSync(directory, { recursive: true, force: true });
  });
  const appImage = join(directory, "Quillmoor.AppImage");
  // runningAppImage accepts APPIMAGE only if the executable lies inside APPDIR. The folder of this
  // Node executable meets that for a desktop run by the same one, though nothing is mounted.
  Object.assign(process.env, {
    QUILLMOOR_UPDATE_FEED_ORIGIN: feed.origin,
    QUILLMOOR_SIMULATE_UPDATE_MODE: "in-place",
    QUILLMOOR_SIMULATE_APP_VERSION: "1.1.0",
    APPIMAGE: appImage,
    APPDIR: dirname(process.execPath),
  });
  const machine = await TestMachine.open(context);
  // The next version is a shell script that runs this same desktop.mjs as 1.2.0, or ends with code
  // 3 before it gets there. "$@" passes on the switches, among them the --replaces mark by which
  // the old process knows its successor. The comment at the script's end adds 20 << 20 =
  // 20,971,520 bytes.
  const program = join(machine.profile, "../desktop.mjs");
  // Large enough to take a while to be copied.
  const next = `#!/bin/sh
${broken ? "exit 3" : ""}
QUILLMOOR_SIMULATE_APP_VERSION=1.2.0 exec "${process.execPath}" "${program}" "$@"
${"#".repeat(20 << 20)}`;
  feed.publish("stable", "1.2.0", next);
  writeFileSync(appImage, "The old program");

  const openPage = async () => {
    const page = await DrivenPage.open(join(machine.profile, "engine/main"), /^http:/);
    context.after(() => page.close());
    await page.holds("'quillmoorDesktop' in globalThis");
    return (type: string) =>
      page.evaluate<DesktopUpdateState>(`quillmoorDesktop.updates.invoke({ type: "${type}", manual: true })`);
  };
  const start = async () => {
    const desktop = machine.start();
    // The race lets a failure of the desktop end the wait when no page comes.
    return { desktop, invoke: await Promise.race([openPage(), desktop.failure()]) };
  };
  /** Waits for the desktop that takes over from one that was being replaced. */
  const openNextPage = async () => {
    const stateFile = join(machine.profile, "updates/update-state.json");
    const attempted = () => JSON.parse(readFileSync(stateFile, "utf8")).attemptedInstallVersion;
    // Old and new desktop share this file. A null here is taken as the sign that the new one has
    // taken over, and only then is a page looked for.
    await until("next desktop", () => attempted() === null || undefined);
    return openPage();
  };
  return { machine, appImage, next, start, openNextPage };
}

test("a desktop renews itself, and the new one goes on in its profile", async (context) => {
  const { appImage, next, start, openNextPage } = await openMachine(context);
  const { desktop, invoke } = await start();
  assert.equal((await invoke("check")).available?.version, "1.2.0");
  assert.equal((await invoke("download")).phase, "ready");
  // The page goes away under its question.
  invoke("install").catch(() => {});
  assert.equal(await desktop.ended, 0, desktop.log);
  // Not assert.equal, which would work out a difference between two texts of 20 MiB when it fails.
  assert.ok(readFileSync(appImage, "utf8") === next);
  assert.equal(statSync(appImage).mode & 0o777, 0o755);
  assert.deepEqual(readdirSync(dirname(appImage)), ["Quillmoor.AppImage"]);

  // The command is sent for the state it answers, since there is no download left to cancel.
  const { currentVersion, lastInstallFailedVersion } = await (await openNextPage())("cancel-download");
  assert.deepEqual([currentVersion, lastInstallFailedVersion], ["1.2.0", null]);
});

test("a desktop that can't be replaced ends, and the next start says which version failed", async (context) => {
  const { machine, appImage, start } = await openMachine(context, { broken: true });
  const { desktop, invoke } = await start();
  await invoke("check");
  await invoke("download");
  invoke("install").catch(() => {});
  // The script's code 3 makes the start fail after the desktop has stopped, so the old process
  // ends with 1 instead of going on.
  assert.equal(await desktop.ended, 1);
  assert.match(desktop.log, /Quillmoor failed to update/);
  assert.equal(readFileSync(appImage, "utf8"), "The old program");
  await machine.untilEnginesEnd();
  // The staged release outlives the failure: the phase is ready again, next to the version that
  // failed.
  const { phase, lastInstallFailedVersion } = await (await start()).invoke("cancel-download");
  assert.deepEqual([phase, lastInstallFailedVersion], ["ready", "1.2.0"]);
});

test("a desktop that is killed while it replaces itself leaves a whole program, and starts again", async (context) => {
  const { machine, appImage, next, start, openNextPage } = await openMachine(context);
  const { desktop, invoke } = await start();
  await invoke("check");
  await invoke("download");
  // Watching begins before the install, or the first change in the folder could be missed.
  const replacing = watch(dirname(appImage));
  invoke("install").catch(() => {});
  await once(replacing, "change");
  replacing.close();
  // It copies the program, stops, puts the copy in place and starts it.
  await pause(Math.random() * 1500);
  desktop.signal("SIGKILL");
  await desktop.ended;
  const program = readFileSync(appImage, "utf8");
  assert.ok(program === "The old program" || program === next);
  // The new program may run already, and then gets this launch.
  machine.start();
  await openNextPage();
  // A killed process doesn't reach its own cleanup, so a copy may lie there until a later desktop
  // has removed it. Hence the waiting instead of a single look.
  await until("folder without copies", () => readdirSync(dirname(appImage)).length === 1 || undefined);
});
