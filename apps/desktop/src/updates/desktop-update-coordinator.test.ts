/*
 * Drives the update coordinator through `invoke` against a feed that the test controls, and
 * compares the state it answers with the files on disk and the requests the feed has seen. A
 * release is published first, then come check, download and install, since each step works on what
 * the one before has left in the coordinator. Faults are set on the feed just before the step that
 * is to meet them. A restart is a second coordinator over the same directory, so `close` has to
 * come first where its state file matters.
 */
import assert from "node:assert/strict";
import { readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import type { DesktopUpdateState, StagedDesktopUpdate } from "./desktop-update-state.ts";
import { openUpdates } from "./updates.fixture.ts";

const MINUTE = 60_000;

test("a release is found, downloaded, kept over a restart and installed", async (t) => {
  const phases: string[] = [];
  // The state is sent more often than the phase changes, for instance with progress, so a repeated
  // phase is dropped. The restarted coordinator reports into the same list.
  const onChange = ({ phase }: DesktopUpdateState) => void (phase === phases.at(-1) || phases.push(phase));
  const { feed, updates, updatesDirectory, downloads, start } = await openUpdates(t, { onChange });
  feed.publish("stable", "1.2.0", "Program 1.2.0", { notes: "Faster" });
  const { available } = await updates.invoke({ type: "check", manual: true });
  assert.deepEqual([available?.version, available?.tag, available?.notes], ["1.2.0", "v1.2.0", "Faster"]);
  assert.equal((await updates.invoke({ type: "download" })).stagedVersion, "1.2.0");
  // Staging doesn't wait for the state file to be written. `close` does, so the restart finds the
  // release there.
  await updates.close();

  const requests = feed.requests.length;
  let staged: StagedDesktopUpdate | undefined;
  const restarted = await start({
    async applyStagedInstall(update) {
      staged = update;
      return "installed";
    },
  });
  assert.equal(restarted.getState().available?.notes, "Faster");
  // The file is already there.
  await restarted.invoke({ type: "download" });
  // "installed" leaves the phase at "installing" and the install pending for good, which is what
  // turns away the check and the new channel below.
  await restarted.invoke({ type: "install" });
  assert.equal(readFileSync(staged!.filePath, "utf8"), "Program 1.2.0");
  assert.equal(statSync(staged!.filePath).mode & 0o777, 0o600);
  // Nothing changes any more while the process ends.
  await restarted.invoke({ type: "check", manual: true });
  await restarted.invoke({ type: "set-channel", channel: "beta" });
  assert.equal(restarted.getState().channel, "stable");
  // Neither the second download nor the late check reached the feed: the first found the staged
  // file with the right digest, the other returned early.
  assert.equal(feed.requests.length, requests);
  assert.deepEqual(phases, ["idle", "checking", "available", "downloading", "verifying", "ready", "installing"]);

  // Kept as the install left it, with 1.2.0 as the attempted version. The next start writes the
  // file anew without that attempt, so the bytes are put back for the second start.
  const stateFile = readFileSync(join(updatesDirectory, "update-state.json"));
  // Still the old version after an attempt at 1.2.0 means that the install failed. The release
  // stays staged for another try.
  const failed = (await start()).getState();
  assert.deepEqual([failed.phase, failed.lastInstallFailedVersion], ["ready", "1.2.0"]);
  writeFileSync(join(updatesDirectory, "update-state.json"), stateFile);
  const renewed = (await start({ currentVersion: "1.2.0" })).getState();
  assert.deepEqual([renewed.phase, renewed.stagedVersion, renewed.lastInstallFailedVersion], ["idle", null, null]);
  assert.deepEqual(readdirSync(downloads), []);
});

for (const [code, message, answer] of [
  ["network", "Update feed returned HTTP 500", { status: 500 }],
  ["invalid-manifest", "Release channel tag does not match version", { fields: { tag: "1.2.0" } }],
  ["network", "Update feed must use HTTPS without embedded credentials", { releasesOrigin: "http://10.0.0.1" }],
  ["network", "Update feed must use HTTPS without embedded credentials", { releasesOrigin: "https://me:pw@a.example" }],
  ["network", "Update feed must use HTTPS without embedded credentials", { allowHttpLoopback: false }],
] as const) {
  test(`only who asks hears "${message}" (${JSON.stringify(answer)})`, async (t) => {
    // `status` and `fields` shape what the feed answers, and whatever remains goes to the
    // coordinator as options. The defaults give every row of the table the same shape.
    const { status = null, fields = {}, ...options } = { status: null, fields: {}, ...answer };
    const { feed, updates } = await openUpdates(t, options);
    feed.publish("stable", "1.2.0", "Program", fields);
    feed.status = status;
    // A failed automatic check settles back to "idle" without an error. The same failure is
    // reported below because `manual` is set.
    const automatic = await updates.invoke({ type: "check" });
    assert.deepEqual([automatic.phase, automatic.errorCode], ["idle", null]);
    const manual = await updates.invoke({ type: "check", manual: true });
    assert.deepEqual([manual.phase, manual.errorCode, manual.errorMessage], ["error", code, message]);
  });
}

for (const [code, message, answer] of [
  ["download-failed", "Download failed (HTTP 503)", { status: 503 }],
  ["download-failed", "other side closed", { delivery: "cut off" }],
  ["checksum-mismatch", "Downloaded installer failed SHA-256 verification", { delivery: "wrong digest" }],
  ["checksum-mismatch", "Downloaded payload exceeded declared artifact size", { delivery: "one byte too many" }],
] as const) {
  test(`a download that ends with "${message}" leaves what was staged before`, async (t) => {
    const { feed, updates, downloads } = await openUpdates(t);
    for (const version of ["1.2.0", "1.3.0"]) {
      feed.publish("stable", version, `Program ${version}`);
      await updates.invoke({ type: "check" });
      // Set between check and download, because a status of 503 would otherwise fail the check,
      // and 1.3.0 would never be offered.
      if (version === "1.3.0") Object.assign(feed, answer);
      await updates.invoke({ type: "download" });
    }
    const { phase, errorCode, errorMessage, stagedVersion, progress } = updates.getState();
    assert.deepEqual([phase, errorCode, errorMessage], ["error", code, message]);
    assert.deepEqual([stagedVersion, progress], ["1.2.0", null]);
    // The new file replaces the staged one only after it is verified, and the cleanup afterwards
    // removes everything but the staged file, the partial one included.
    assert.deepEqual(
      readdirSync(downloads).map((name) => readFileSync(join(downloads, name), "utf8")),
      ["Program 1.2.0"],
    );
  });
}

test("a release that doesn't fit on the disk is not even begun", async (t) => {
  const { feed, updates } = await openUpdates(t);
  // The largest safe integer, about 9 petabytes, is more than the disk has free. The declared size
  // alone must stop the download, before any request for the file.
  const artifact = { name: "Quillmoor", url: `${feed.origin}/huge`, sha256: "0".repeat(64), size: 2 ** 53 - 1 };
  feed.publish("stable", "1.2.0", "", { platforms: { darwinUniversalZip: artifact } });
  await updates.invoke({ type: "check" });
  const { errorCode, errorMessage } = await updates.invoke({ type: "download" });
  assert.deepEqual(
    [errorCode, errorMessage],
    ["download-failed", "There is not enough space on the disk for the update"],
  );
  assert.ok(!feed.requests.includes("/huge"));
});

test("a download that is cancelled midway leaves nothing, and can be begun again", async (t) => {
  const half = Promise.withResolvers<void>();
  const { feed, updates, downloads } = await openUpdates(t, {
    // Half of the 8 bytes of "Program.". The first progress report is never held back by the
    // interval between reports, so this state does arrive.
    onChange: ({ progress }) => progress?.bytesDownloaded === 4 && half.resolve(),
  });
  feed.publish("stable", "1.2.0", "Program.");
  feed.delivery = "stalled";
  await updates.invoke({ type: "check" });
  // Both are asked for before either is awaited, so the second joins the first. Strict equality
  // below shows that they even get the same state object.
  const [first, second] = [updates.invoke({ type: "download" }), updates.invoke({ type: "download" })];
  await half.promise;
  await updates.invoke({ type: "cancel-download" });
  assert.equal(await second, await first);
  assert.deepEqual([(await first).phase, (await first).errorCode], ["available", null]);
  assert.deepEqual(readdirSync(downloads), []);
  feed.delivery = "whole";
  assert.equal((await updates.invoke({ type: "download" })).phase, "ready");
});

test("what the desktop can't install opens in the browser, once", async (t) => {
  const opened: string[] = [];
  const { feed, updates } = await openUpdates(t, {
    mode: "disabled",
    openExternalUrl: async (url) => void opened.push(url),
  });
  feed.publish("stable", "1.2.0", "Program");
  // Without `manual` a disabled coordinator doesn't ask the feed at all, so the published release
  // goes unnoticed.
  assert.equal((await updates.invoke({ type: "check" })).phase, "idle");
  const { available } = await updates.invoke({ type: "check", manual: true });
  assert.equal(available?.downloadArtifact, null);
  // With no artifact to download, both calls turn to the browser and share one pending opening,
  // hence a single address.
  await Promise.all([updates.invoke({ type: "download" }), updates.invoke({ type: "download" })]);
  assert.deepEqual(opened, [available?.browserArtifact.url]);
  assert.equal(updates.getState().phase, "available");
});

test("a release that reaches only some is offered to the others when they ask", async (t) => {
  const { feed, updates } = await openUpdates(t);
  // At 0 percent the outcome doesn't hang on the bucket, which is drawn at random from 0 to 99.
  feed.publish("stable", "1.2.0", "Program", { rolloutPercent: 0 });
  assert.equal((await updates.invoke({ type: "check" })).phase, "idle");
  assert.equal((await updates.invoke({ type: "check", manual: true })).phase, "available");
});

test("of the last run counts what still makes sense", async (t) => {
  const { updates, updatesDirectory, start } = await openUpdates(t);
  // A valid version goes first, so that the null that follows is a change and not the initial
  // value.
  await updates.invoke({ type: "dismiss", version: "1.2.0" });
  assert.equal((await updates.invoke({ type: "dismiss", version: "the next" })).dismissedVersion, null);
  await updates.close();
  const path = join(updatesDirectory, "update-state.json");
  const stored = () => JSON.parse(readFileSync(path, "utf8"));
  // Loading writes the cleaned state back, and `close` waits for that, so `stored` then shows what
  // the coordinator made of the text.
  const restartWith = async (text: string) => {
    writeFileSync(path, text);
    const restarted = await start();
    await restarted.close();
    return restarted.getState();
  };
  const { rolloutBucket } = stored();
  assert.ok(Number.isInteger(rolloutBucket) && rolloutBucket >= 0 && rolloutBucket < 100);

  // One field of each kind: a choice and a dismissal that hold, a bucket out of range that becomes
  // 99, and a staged release too incomplete to keep.
  const state = {
    explicitChannel: "beta",
    rolloutBucket: 250,
    dismissedVersion: "1.3.0",
    staged: { version: "1.2.0" },
  };
  const { channel, dismissedVersion, stagedVersion } = await restartWith(JSON.stringify(state));
  assert.deepEqual([channel, dismissedVersion, stagedVersion, stored().rolloutBucket], ["beta", "1.3.0", null, 99]);
  const outdated = { explicitChannel: "stable", dismissedVersion: "1.1.0" };
  assert.equal((await restartWith(JSON.stringify(outdated))).dismissedVersion, null);
  // The running version is on the stable channel by default, so "stable" isn't kept as a choice of
  // its own.
  assert.equal(stored().explicitChannel, null);
  for (const damaged of ["", "{", "[]", "null"]) {
    await restartWith(damaged);
    assert.equal(stored().schemaVersion, 1);
  }
});

test("the feed is asked soon after the start, every six hours, and after a long sleep", async (t) => {
  // Must come before the coordinator starts its timers. `setImmediate` stays real, since `asked`
  // needs it to let promises run.
  t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
  const { mock } = t.mock.method(globalThis, "fetch", async () => new Response(null, { status: 404 }));
  const { updates } = await openUpdates(t);
  const asked = async (minutes: number) => {
    const before = mock.callCount();
    t.mock.timers.tick(minutes * MINUTE);
    // The next periodic timer is set only after the check is done. Without these turns the
    // following tick could come before that timer exists.
    for (let turn = 0; turn < 5; turn += 1) await setImmediate();
    return mock.callCount() - before;
  };
  const afterSleep = async (minutes: number) => {
    // Moves the clock without firing timers, as a sleep does.
    t.mock.timers.setTime(Date.now() + minutes * MINUTE);
    const before = mock.callCount();
    updates.notifySystemResume();
    await setImmediate();
    return mock.callCount() - before;
  };
  // The first check is due after half a minute: 0.49 minutes are too few, and 0.01 more complete
  // it.
  assert.deepEqual([await asked(0.49), await asked(0.01)], [0, 1]);
  // The interval is 360 minutes, give or take 15. Counted from the start, 344.5 minutes are before
  // the earliest moment, 345, and 375.5 are past the latest, 375.
  assert.deepEqual([await asked(344), await asked(31)], [0, 1]);
  // The next timer counts from the last check, so 344 minutes are again too few and 344 + 31 = 375
  // just enough.
  assert.deepEqual([await asked(344), await asked(31)], [0, 1]);
  // An answer must be 60 minutes old: 29 don't suffice, 29 + 31 do. The 404 counts as an answer,
  // or the first resume would already ask.
  assert.deepEqual([await afterSleep(29), await afterSleep(31)], [0, 1]);
  await updates.close();
  assert.deepEqual([await asked(400), await afterSleep(60)], [0, 0]);
});
