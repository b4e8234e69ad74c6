import assert from "node:assert/strict";
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { fillDisk } from "@quillmoor/encoding/testing/replaced-fs";
import { loadProfile } from "../testing/load-profile.ts";
import { claimProfile, showFailedStart, startUp } from "./start-up.ts";

test("a profile that another desktop has gets no store from us", async (context) => {
  const { desktop, runtime, profile } = loadProfile(context);
  runtime.profileTaken = true;
  assert.equal(await claimProfile(desktop), false);
  assert.deepEqual(readdirSync(profile), ["runtime"]);
});

test("the next launch hands over its link, but waits for the profile of a desktop that quits", async (context) => {
  const { desktop, runtime } = loadProfile(context);
  await claimProfile(desktop);
  assert.equal(runtime.emit("secondLaunch", ["--verbose", "quillmoor://pair/1", "quillmoor://pair/2"]), false);
  assert.deepEqual(desktop.pendingRelayPairUrls, ["quillmoor://pair/1"]);
  context.mock.getter(desktop.lifecycle, "quitting", () => true);
  assert.equal(runtime.emit("secondLaunch", ["quillmoor://pair/3"]), true);
  assert.equal(desktop.pendingRelayPairUrls.length, 1);
});

test("whoever quits during the start-up ends that too", async (context) => {
  const { desktop, runtime } = loadProfile(context);
  await claimProfile(desktop);
  context.mock.getter(desktop.lifecycle, "quitting", () => desktop.productStorage !== null);
  await startUp(desktop, []);
  assert.deepEqual([desktop.clientDatabase, desktop.tray, runtime.windows], [null, null, []]);
});

test("a thin desktop doesn't start with a server that others could read", async (context) => {
  const { desktop, runtime } = loadProfile(context, "--server-url=http://server.example");
  await claimProfile(desktop);
  await assert.rejects(startUp(desktop, []), { message: "Use an HTTPS server origin or a loopback HTTP origin" });
  assert.deepEqual([desktop.daemonManager, runtime.windows], [null, []]);
});

test("the next launch waits for the profile of a desktop whose start has failed", async (context) => {
  const { desktop, runtime } = loadProfile(context);
  await claimProfile(desktop);
  await showFailedStart(desktop, "No daemon");
  assert.deepEqual(runtime.errors, [{ title: "Quillmoor failed to start", text: "No daemon" }]);
  assert.equal(runtime.emit("secondLaunch", []), true);
});

test("a start that fails on a display of somebody else says what to do, and no more", async (context) => {
  const { desktop, runtime } = loadProfile(context);
  await showFailedStart(desktop, Object.assign(new Error("Start it elsewhere"), { code: "NO_SCREEN" }));
  assert.equal(runtime.errors[0]?.text, "Start it elsewhere");
});

test("a start that fails on a file in the place of a directory says so, and no more", async (context) => {
  const { desktop, runtime, profile } = loadProfile(context);
  mkdirSync(profile);
  writeFileSync(join(profile, "runtime"), "");
  await showFailedStart(desktop, await claimProfile(desktop).catch((error) => error));
  assert.equal(
    runtime.errors[0]?.text,
    `Quillmoor can't open ${join(profile, "runtime")}: there is a file in its place.`,
  );
});

test("a start that fails on a full disk says so, and no more", async (context) => {
  const { desktop, runtime, profile } = loadProfile(context);
  fillDisk(context);
  await showFailedStart(desktop, new Error("Quillmoor Daemon did not become ready"));
  assert.equal(runtime.errors[0]?.text, `There is no space left on the disk of ${profile}.`);
});
