/*
 * Drives the lifecycle through ports that record their calls in `done`, with windows from a fake
 * runtime. Since entries are added as things happen, comparing `done` checks the order of a
 * shutdown as well as its steps, and an exit code appears as a plain number. Tests replace single
 * ports to hold a step open or make it fail. Several use a small await, such as `syncDock` or
 * `setImmediate`, to let a pending step get far enough before they interfere.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { FakeRuntime } from "@quillmoor/desktop-runtime/testing/fake-runtime";
import { DesktopLifecycle, type DesktopLifecyclePorts, type QuitDecision } from "./desktop-lifecycle.ts";

const never = new Promise<void>(() => {});
/**
 * Also serves as a handoff that mustn't be reached: if it ran, its error would reject the call and
 * fail the test.
 */
const failing = (message: string) => async () => {
  throw new Error(message);
};

/** A desktop that writes down what its lifecycle does. Its page takes as long to load as `loaded` says. */
function openLifecycle({ loaded, ...ports }: Partial<DesktopLifecyclePorts> & { loaded?: Promise<void> } = {}) {
  const runtime = new FakeRuntime();
  const done: unknown[] = [];
  const lifecycle: DesktopLifecycle = new DesktopLifecycle({
    getWindow: () => runtime.windows[0] ?? null,
    async createWindow() {
      const window = runtime.createWindow({
        title: "",
        bounds: { width: 9, height: 9 },
        partition: runtime.partition(),
      });
      // Bound before the page has loaded, so that closing and crashing are handled during the
      // load, too.
      lifecycle.bindWindow(window);
      const gone = new Promise((_, reject) => window.page.on("destroyed", () => reject(new Error("The page is gone"))));
      // Without `loaded` the race is won at once, for `undefined` counts as a finished entry. With
      // `never`, only the end of the page settles it, as a failure. The race also handles a
      // rejection of `gone` that comes after it is decided.
      await Promise.race([loaded, gone]);
    },
    keepFocus: (open) => runtime.keepFocus(open),
    showDock: async () => {},
    hideDock: () => done.push("hide dock"),
    dockMode: () => "keep",
    confirmQuit: async () => "quit",
    stopRuntime: async () => void done.push("stop"),
    destroyTray: () => done.push("destroy tray"),
    reportError: (error) => done.push((error as Error).message),
    exit: (code) => done.push(code),
    ...ports,
  });
  return { runtime, lifecycle, done };
}

// `syncDock` leaves the icon alone while the window is visible, even in "menu-bar-only" mode;
// closing is what hides it. The later `show` must bring back the same window object and not make
// another.
test("closing the window hides it, and it comes back as it was", async () => {
  const { runtime, lifecycle, done } = openLifecycle({ dockMode: () => "menu-bar-only" });
  await lifecycle.showFirstWindow();
  const [window] = runtime.windows;
  await lifecycle.syncDock();
  assert.deepEqual(done, []);
  window?.close();
  assert.deepEqual([window?.destroyed, window?.visible, done], [false, false, ["hide dock"]]);
  window?.minimize();
  await lifecycle.show();
  assert.deepEqual([runtime.windows, window?.visible, window?.minimized], [[window], true, false]);
});

test("during the start-up nobody but the start-up makes the window", async () => {
  const { runtime, lifecycle } = openLifecycle();
  await lifecycle.show();
  assert.equal(runtime.windows.length, 0);
  // The second call gets the promise of the show in progress, hence one window for two calls.
  await Promise.all([lifecycle.showFirstWindow(), lifecycle.show()]);
  assert.equal(runtime.windows.length, 1);
});

test("a window that nobody wants any more isn't made", async () => {
  const dock = Promise.withResolvers<void>();
  const { runtime, lifecycle } = openLifecycle({ showDock: () => dock.promise });
  const shown = lifecycle.showFirstWindow();
  // The show still waits for the dock here. Hiding raises the revision, so the show finds itself
  // overtaken when the dock is done and returns before it makes a window.
  lifecycle.hide();
  dock.resolve();
  await shown;
  assert.equal(runtime.windows.length, 0);
});

test("a window that was hidden while its page loads can be shown at once", async () => {
  const { runtime, lifecycle } = openLifecycle({ loaded: never });
  void lifecycle.showFirstWindow();
  // The show gets past its own wait for the dock before this one returns, so the window exists by
  // now while its page still loads.
  await lifecycle.syncDock();
  const [window] = runtime.windows;
  window?.close();
  // `hide` has dropped the old show, which would never finish. The new one finds a live window and
  // shows it without waiting for the page.
  await lifecycle.show();
  assert.deepEqual([runtime.windows, window?.visible], [[window], true]);
});

test("a window that can't be made is tried again", async () => {
  let attempts = 0;
  const createWindow = async () => {
    attempts += 1;
    if (attempts === 1) throw new Error("No daemon");
  };
  const { lifecycle } = openLifecycle({ createWindow });
  // The failed attempt clears both the show and the creation in progress; otherwise the next
  // `show` would get the same rejection back.
  await assert.rejects(lifecycle.showFirstWindow(), { message: "No daemon" });
  await lifecycle.show();
  assert.equal(attempts, 2);
});

// The crash at 0 has none before it and is repaired. The one at 59,999 comes less than 60,000 ms
// later, so the window stays away and a line is logged. At 119,999 the gap is exactly 60,000,
// which is enough again.
test("a window that crashes comes back, but not again and again", async (t) => {
  let now = 0;
  t.mock.method(performance, "now", () => now);
  const log = t.mock.method(console, "log", () => {}).mock;
  const { runtime, lifecycle } = openLifecycle();
  await lifecycle.showFirstWindow();
  const crash = async () => {
    runtime.windows[0]?.crash();
    await setImmediate();
    return runtime.windows.length;
  };
  assert.equal(await crash(), 1);
  assert.equal(runtime.windows[0]?.focused, true);
  now += 59_999;
  assert.deepEqual([await crash(), log.callCount()], [0, 1]);
  await lifecycle.show();
  now += 60_000;
  runtime.windows[0]?.blur();
  assert.equal(await crash(), 1);
  assert.equal(runtime.windows[0]?.focused, false, "the person writes elsewhere");

  now += 60_000;
  // A hidden window's crash returns before the time is noted, so it neither logs nor counts
  // towards the next one.
  lifecycle.hide();
  assert.equal(await crash(), 0, "nobody wants to see it");
  await lifecycle.show();
  // `quit` marks the lifecycle as quitting before its first wait, so the crash on the next line
  // already finds it so.
  const quitting = lifecycle.quit();
  assert.equal(await crash(), 0);
  await quitting;
  assert.equal(log.callCount(), 1);
});

test("a page that crashes is loaded again, but not again and again", async (t) => {
  let now = 0;
  t.mock.method(performance, "now", () => now);
  const { runtime, lifecycle } = openLifecycle();
  await lifecycle.showFirstWindow();
  const page = runtime.windows[0]!.page;
  const reload = t.mock.method(page, "reload").mock;
  // The clock adds up: the crashes come at 0, 59,999 and 119,999. The second isn't answered with a
  // reload but still sets the time that the third is measured from.
  for (const [pause, reloads] of [
    [0, 1],
    [59_999, 1],
    [60_000, 2],
  ] as const) {
    now += pause;
    page.crash();
    assert.equal(reload.callCount(), reloads);
  }
});

// The repair waits for the failing show to end first. If it didn't, it would join the creation
// that is about to fail and no new window would come.
test("a window that crashes before its page is there comes back, too", async () => {
  const { runtime, lifecycle } = openLifecycle({ loaded: never });
  const shown = assert.rejects(lifecycle.showFirstWindow(), { message: "The page is gone" });
  await lifecycle.syncDock();
  runtime.windows[0]?.crash();
  await shown;
  await setImmediate();
  assert.equal(runtime.windows.length, 1);
});

// Giving up marks the lifecycle as quitting but begins no stop, so `show` does nothing while a
// request to quit still runs its full course.
test("after a start that has failed nothing is shown, but the person can quit", async () => {
  const { runtime, lifecycle, done } = openLifecycle();
  lifecycle.giveUp();
  await lifecycle.showFirstWindow();
  await lifecycle.requestQuit("app");
  assert.deepEqual([runtime.windows, done], [[], ["stop", "destroy tray", 0]]);
});

test("quitting ends everything once, and waits for no page", async () => {
  const { runtime, lifecycle, done } = openLifecycle({ loaded: never });
  // The stop destroys the loading window, which makes this show fail. The expectation is attached
  // beforehand, so the rejection is handled when it comes.
  const shown = assert.rejects(lifecycle.showFirstWindow(), { message: "The page is gone" });
  await lifecycle.syncDock();
  await Promise.all([lifecycle.quit(), lifecycle.quit(), lifecycle.requestQuit("app")]);
  await shown;
  await lifecycle.show();
  assert.deepEqual([runtime.windows, done], [[], ["stop", "destroy tray", 0]]);
  assert.equal(await lifecycle.confirmAndStopForUpdate(failing("Installed")), "cancelled");
});

// There is no window to destroy here, so the stop doesn't wait for the creation, which would never
// end.
test("quitting doesn't wait for the daemon that a new window needs", async () => {
  const { lifecycle, done } = openLifecycle({ createWindow: () => never });
  void lifecycle.showFirstWindow();
  await lifecycle.syncDock();
  await lifecycle.quit();
  assert.deepEqual(done, ["stop", "destroy tray", 0]);
});

// The tray is destroyed even when the runtime fails to stop, and the error is reported before the
// exit. Either failure leads to code 1, so the process doesn't hang on.
for (const [what, ports, expected] of [
  ["the runtime", { stopRuntime: failing("Busy") }, ["destroy tray", "Busy", 1]],
  ["the tray", { destroyTray: () => assert.fail("Stuck") }, ["stop", "Stuck", 1]],
] as const) {
  test(`the process ends with code 1 when ${what} can't be stopped`, async () => {
    const { lifecycle, done } = openLifecycle(ports);
    await lifecycle.quit();
    assert.deepEqual(done, expected);
  });
}

test("a second request to quit waits for the answer to the first", async () => {
  const answers: PromiseWithResolvers<QuitDecision>[] = [];
  const confirmQuit = () => {
    const answer = Promise.withResolvers<QuitDecision>();
    answers.push(answer);
    return answer.promise;
  };
  const { runtime, lifecycle, done } = openLifecycle({ confirmQuit });
  await lifecycle.showFirstWindow();
  const asked = [lifecycle.requestQuit("app"), lifecycle.requestQuit("tray")];
  assert.equal(await lifecycle.confirmAndStopForUpdate(failing("Installed")), "cancelled");
  // This port ignores the withdrawal by the second request. Its "hide" still counts, since only a
  // withdrawn "cancel" makes the lifecycle ask again; one question therefore serves both requests.
  answers[0]?.resolve("hide");
  await Promise.all(asked);
  assert.deepEqual([answers.length, runtime.windows[0]?.visible], [1, false]);

  const failed = lifecycle.requestQuit("app");
  // A question that fails is reported and ends nothing, and the promise of the request resolves
  // all the same.
  answers[1]?.reject(new Error("No screen"));
  await failed;
  assert.deepEqual([lifecycle.quitting, done], [false, ["No screen"]]);
});

test("an update is handed over once everything has stopped, and ends the process itself", async () => {
  const { lifecycle, done } = openLifecycle();
  const beforeStop = async () => void done.push("stage");
  assert.equal(await lifecycle.confirmAndStopForUpdate(() => done.push("install"), { beforeStop }), "installed");
  // No exit code follows "install": after a handoff the lifecycle leaves the end of the process to
  // the installer.
  assert.deepEqual(done, ["stage", "stop", "destroy tray", "install"]);
});

test("an update is cancelled by the person, and by a quit while it is staged", async () => {
  const { lifecycle, done } = openLifecycle();
  const refused = openLifecycle({ confirmQuit: async () => "cancel" });
  assert.equal(await refused.lifecycle.confirmAndStopForUpdate(failing("Installed")), "cancelled");
  assert.equal(refused.lifecycle.quitting, false);
  // The quit completes during the staging, so the update finds the lifecycle quitting and returns
  // before the handoff. The single 0 is that quit's exit code.
  const beforeStop = () => lifecycle.quit();
  assert.equal(await lifecycle.confirmAndStopForUpdate(failing("Installed"), { beforeStop }), "cancelled");
  assert.deepEqual(done, ["stop", "destroy tray", 0]);
});

test("an update that can't be staged leaves the desktop as it is; one that can't be installed tells so", async () => {
  const { lifecycle, done } = openLifecycle();
  const beforeStop = failing("No feed");
  await assert.rejects(
    lifecycle.confirmAndStopForUpdate(() => {}, { beforeStop }),
    { message: "No feed" },
  );
  assert.deepEqual([lifecycle.quitting, done], [false, []]);
  // By now the runtime and the tray are gone, so the caller gets the error. `done` has no exit
  // code, for this path never calls `exit`.
  await assert.rejects(lifecycle.confirmAndStopForUpdate(failing("No room")), { message: "No room" });
  assert.deepEqual(done, ["stop", "destroy tray"]);
});
