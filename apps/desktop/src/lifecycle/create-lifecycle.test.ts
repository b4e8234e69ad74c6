/*
 * Runs the quit handler, the lifecycle and the quit question together on a desktop opened for the
 * test. Requests come in through `runtime.emit` or `requestQuit`, questions are taken from
 * `runtime.questions`, and exit codes are collected in `exits` instead of ending the process.
 * `handleQuitRequests` has to be called before a test emits "quitRequest", since it registers the
 * listener. What `emit` gives back is the handler's own answer.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { openDesktop } from "../testing/open-desktop.ts";
import { writeMenuBarOnly } from "../tray/tray-settings.ts";
import { handleQuitRequests } from "./create-lifecycle.ts";

test("the system's request to quit is questioned while a task runs, and an urgent one isn't", async (t) => {
  const { desktop, runtime, exits, startTurn } = await openDesktop(t);
  handleQuitRequests(desktop);
  startTurn("a");
  assert.equal(runtime.emit("quitRequest", false), true);
  (await runtime.questions.next()).press("Cancel");
  // The answer travels through several promises before the lifecycle acts on it. A full turn of
  // the event loop lets that finish, so that an empty `exits` means something.
  await setImmediate();
  assert.deepEqual(exits, []);
  assert.equal(runtime.emit("quitRequest", true), true);
  // `quit` hands back the stop that the urgent request has begun, so this waits for it and adds no
  // second exit code.
  await desktop.lifecycle.quit();
  assert.deepEqual([exits, runtime.questions.all.length], [[0], 1]);
});

for (const [when, answer] of [
  ["the question is open", null],
  ["the work goes on because the person wants it", "Cancel"],
  ["the work goes on without the window", "Keep Running in Background"],
] as const) {
  // One question and one exit code in each row show that the second request went to `quit` and not
  // to `requestQuit`. With `null` the question is still unanswered at that moment, and the stop
  // doesn't wait for it.
  test(`another Ctrl+C quits at once, as the terminal says, while ${when}`, async (t) => {
    const { desktop, runtime, exits, startTurn } = await openDesktop(t);
    handleQuitRequests(desktop);
    startTurn("a");
    runtime.emit("quitRequest", false);
    const asked = await runtime.questions.next();
    if (answer !== null) asked.press(answer);
    await setImmediate();
    assert.deepEqual(exits, []);
    runtime.emit("quitRequest", false);
    await desktop.lifecycle.quit();
    assert.deepEqual([exits, runtime.questions.all.length], [[0], 1]);
  });
}

// Turn "a" has ended when "b" starts, so the second request meets work that its predecessor didn't
// mention. It must ask again: two questions, no exit.
test("other work than the terminal told of isn't ended without a question", async (t) => {
  const { desktop, runtime, exits, startTurn, endTurn } = await openDesktop(t);
  handleQuitRequests(desktop);
  for (const turn of ["a", "b"]) {
    startTurn(turn);
    runtime.emit("quitRequest", false);
    (await runtime.questions.next()).press("Cancel");
    await setImmediate();
    endTurn(turn);
  }
  assert.deepEqual([exits, runtime.questions.all.length], [[], 2]);
});

test("the terminal is told of another Ctrl+C also when the tray has asked already", async (t) => {
  const { desktop, runtime, exits, startTurn } = await openDesktop(t);
  handleQuitRequests(desktop);
  startTurn("a");
  // Not awaited, because this promise settles only once a question is answered or the desktop has
  // stopped.
  void desktop.lifecycle.requestQuit("tray");
  await runtime.questions.next();
  // This request withdraws the tray's question and has it asked again for "app". Only after that
  // second question does the next request quit at once.
  runtime.emit("quitRequest", false);
  await runtime.questions.next();
  runtime.emit("quitRequest", false);
  await desktop.lifecycle.quit();
  assert.deepEqual(exits, [0]);
});

test("who wants to quit once more gets the question anew, where it can be seen now", async (t) => {
  const { desktop, runtime, exits, startTurn } = await openDesktop(t);
  startTurn("a");
  const first = desktop.lifecycle.requestQuit("tray");
  const overlooked = await runtime.questions.next();
  runtime.windows[0]?.close();
  const second = desktop.lifecycle.requestQuit("tray");
  const seen = await runtime.questions.next();
  assert.deepEqual([overlooked.on, seen.on, exits], [desktop.mainWindow, null, []]);
  seen.press("Quit Completely");
  // Both requests share one confirmation, so the single answer to the second question settles them
  // both.
  await Promise.all([first, second]);
  assert.deepEqual(exits, [0]);
});

test("an installer that takes over isn't held up", async (t) => {
  const { desktop, runtime } = await openDesktop(t);
  handleQuitRequests(desktop);
  // The flag is looked at before anything else, so the handler returns false without touching the
  // lifecycle.
  desktop.allowNativeQuitForUpdate = true;
  assert.equal(runtime.emit("quitRequest", false), false);
});

test("the dock icon goes and comes with the window when the person wants it so", async (t) => {
  const { desktop, runtime } = await openDesktop(t, { platform: "darwin" });
  // Hiding the window takes the dock icon away only in "menu-bar-only" mode, so it stays here.
  // After the setting is written, `syncDock` has to apply it to the window that is hidden already.
  desktop.lifecycle.hide();
  assert.equal(runtime.mac?.dock.visible, true);
  writeMenuBarOnly(desktop, true);
  await desktop.lifecycle.syncDock();
  assert.equal(runtime.mac?.dock.visible, false);
  await desktop.lifecycle.show();
  assert.equal(runtime.mac?.dock.visible, true);
});
