import assert from "node:assert/strict";
import { mkdirSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { openUiPreferencesDatabase } from "@quillmoor/document-storage/older-desktop-stores";
import { fillDisk } from "@quillmoor/encoding/testing/replaced-fs";
import { openDesktopClientStorage } from "../storage/desktop-client-storage.ts";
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

for (const name of ["runtime", "private-storage"]) {
  test(`a start that fails on a file in the place of the directory ${name} says so, and no more`, async (context) => {
    const { desktop, runtime, profile } = loadProfile(context);
    const path = join(profile, name);
    mkdirSync(profile);
    writeFileSync(path, "");
    const started = claimProfile(desktop).then(() => startUp(desktop, []));
    await showFailedStart(desktop, await started.catch((error) => error));
    assert.equal(runtime.errors[0]?.text, `Quillmoor can't open ${path}: there is a file in its place.`);
  });
}

const REMEDY =
  "Put back a copy of it, or move quillmoor-desktop.sqlite* away to start without the drafts and settings in it.";

for (const [what, damage, reason] of [
  ["holds something else", (file) => writeFileSync(file, "x".repeat(5000)), `it is damaged. ${REMEDY}`],
  ["was cut off", (file) => truncateSync(file, 20_000), `it is damaged. ${REMEDY}`],
  ["has a damaged page", (file) => overwrite(file, 4096), `it is damaged. ${REMEDY}`],
  ["is a directory", replaceByDirectory, `unable to open database file. ${REMEDY}`],
  ["comes from a newer version", addMigration, "a newer Quillmoor has written it. Start that one."],
  ["is gone, and an older file isn't", leaveOlderFile, /quillmoor-ui.sqlite: .* or move quillmoor-ui.sqlite\* away/],
] as [string, (file: string) => unknown, string | RegExp][]) {
  test(`a start says what to do when its database ${what}, and no more`, async (context) => {
    const { desktop, runtime, profile } = loadProfile(context);
    await claimProfile(desktop);
    openDesktopClientStorage(profile).database.close();
    const file = join(profile, "quillmoor-desktop.sqlite");
    damage(file);
    await showFailedStart(desktop, await startUp(desktop, []).catch((error) => error));
    const text = runtime.errors[0]!.text;
    if (typeof reason === "string") assert.equal(text, `Quillmoor can't open ${file}: ${reason}`);
    else assert.match(text, reason);
  });
}

function overwrite(file: string, from: number): void {
  const bytes = readFileSync(file);
  writeFileSync(file, bytes.fill(0xa5, from, from + 4096));
}

function replaceByDirectory(file: string): void {
  rmSync(file);
  mkdirSync(file);
}

/** Whoever has moved a damaged database away may still have what it had taken in. */
function leaveOlderFile(file: string): void {
  const profile = dirname(file);
  openUiPreferencesDatabase(join(profile, "quillmoor-ui.sqlite")).database.close();
  openDesktopClientStorage(profile).database.close();
  rmSync(file);
}

function addMigration(file: string): void {
  const database = new DatabaseSync(file);
  database.exec(
    "INSERT INTO schema_migrations SELECT version + 1, 'later', checksum, applied_at FROM schema_migrations",
  );
  database.close();
}

test("a start that fails on a full disk says so, and no more", async (context) => {
  const { desktop, runtime, profile } = loadProfile(context);
  fillDisk(context);
  await showFailedStart(desktop, new Error("Quillmoor Daemon did not become ready"));
  assert.equal(runtime.errors[0]?.text, `There is no space left on the disk of ${profile}.`);
});
