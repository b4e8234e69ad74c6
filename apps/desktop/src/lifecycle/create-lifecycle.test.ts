import assert from "node:assert/strict";
import { test } from "node:test";
import { openDesktop } from "../testing/open-desktop.ts";
import { writeMenuBarOnly } from "../tray/tray-settings.ts";
import { handleQuitRequests } from "./create-lifecycle.ts";

test("the system's request to quit is questioned while a task runs, and an urgent one isn't", async (t) => {
  const { desktop, runtime, exits, startTurn } = await openDesktop(t);
  handleQuitRequests(desktop);
  startTurn("a");
  assert.equal(runtime.emit("quitRequest", false), true);
  (await runtime.questions.next()).press("Cancel");
  await desktop.lifecycle.requestQuit("app");
  assert.deepEqual(exits, []);
  assert.equal(runtime.emit("quitRequest", true), true);
  await desktop.lifecycle.quit();
  assert.deepEqual([exits, runtime.questions.all.length], [[0], 1]);
});

test("an installer that takes over isn't held up", async (t) => {
  const { desktop, runtime } = await openDesktop(t);
  handleQuitRequests(desktop);
  desktop.allowNativeQuitForUpdate = true;
  assert.equal(runtime.emit("quitRequest", false), false);
});

test("the dock icon goes and comes with the window when the person wants it so", async (t) => {
  const { desktop, runtime } = await openDesktop(t, { platform: "darwin" });
  desktop.lifecycle.hide();
  assert.equal(runtime.mac?.dock.visible, true);
  writeMenuBarOnly(desktop, true);
  await desktop.lifecycle.syncDock();
  assert.equal(runtime.mac?.dock.visible, false);
  await desktop.lifecycle.show();
  assert.equal(runtime.mac?.dock.visible, true);
});
