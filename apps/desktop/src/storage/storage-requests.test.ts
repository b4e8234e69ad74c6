/*
 * Tests the storage requests from the page's side, over the same channels that the workbench uses.
 * One test lets a child process save through the fixture, kills it and reads the same directory
 * here; the other listens for the change messages that follow a save.
 */
import assert from "node:assert/strict";
import { fork } from "node:child_process";
import { once } from "node:events";
import { test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { connectors, draft, openStoragePage } from "./storage-requests.fixture.ts";

test("what the page has saved is there after the desktop was killed", async (t) => {
  const directory = temporaryDirectory(t);
  // A process of its own, since SIGKILL leaves it no chance to close the database or write
  // anything more.
  const desktop = fork(new URL("./storage-requests.fixture.ts", import.meta.url), [directory]);
  await once(desktop, "message");
  desktop.kill("SIGKILL");
  // Waits for the end of the child, so that the database isn't opened here while the child still
  // has it.
  await once(desktop, "close");
  const { page, close } = await openStoragePage(directory);
  t.after(close);
  const load = async (channel: string, ...args: unknown[]) =>
    (await page.invoke(`quillmoor:${channel}`, ...args)) as Record<string, unknown>;
  // The preference comes back as JSON text, so its quotes belong to the expected value, while the
  // other stores return parsed values.
  assert.equal((await load("ui-preference-load", "locale.override")).valueJson, '"zh-CN"');
  assert.deepEqual((await load("extension-data-read", "notes")).value, ["kept"]);
  assert.deepEqual((await load("connector-configuration-load")).value, connectors);
  assert.equal((await load("client-resource-read", draft)).value, "half a sen");
  assert.deepEqual(await load("client-resource-list-local", "server", "composer-draft"), [draft]);
  // Clears by namespace and name alone, without the id, and the draft with id 1 goes with it.
  await load("client-resource-clear-local", "server", "composer-draft");
  assert.equal(await load("client-resource-read", draft), null);
});

test("a page hears of its own changes, and of none that came too late", async (t) => {
  const { page, close } = await openStoragePage(temporaryDirectory(t));
  t.after(close);
  const heard: unknown[] = [];
  for (const name of ["ui-preference", "extension-data", "connector-configuration"]) {
    page.on(`quillmoor:${name}-changed`, (value) => heard.push([name, value]));
  }
  // Both rounds expect revision 0. The first finds nothing stored and wins; the second comes too
  // late and must not be announced.
  for (let time = 0; time < 2; time += 1) {
    await page.invoke("quillmoor:ui-preference-compare-and-set", "locale.override", 0, '""');
    await page.invoke("quillmoor:extension-data-commit", "notes", 0, 1, null);
    await page.invoke("quillmoor:connector-configuration-save", 0, connectors);
  }
  // Three messages for six saves. The connector message carries no value, so its listener hears
  // `undefined`.
  assert.deepEqual(heard, [
    ["ui-preference", "locale.override"],
    ["extension-data", "notes"],
    ["connector-configuration", undefined],
  ]);
});
