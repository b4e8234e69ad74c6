/*
 * Pins down when a wish to quit is questioned, what the question says and which decision its
 * answer gives. Each test opens a desktop, sets what is at work and what was remembered, and calls
 * `evaluateDesktopQuit` directly, so nothing is actually stopped. Where a question is expected,
 * the call is left pending, the question is taken from `runtime.questions` and answered, and only
 * then is the decision awaited.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { openDesktop } from "../testing/open-desktop.ts";
import { evaluateDesktopQuit } from "./quit-guard.ts";

/**
 * With the defaults nothing is at work and the stored behaviour is "ask". Each task is a turn of
 * its own, named "0", "1" and so on, so `tasks: 2` gives two running at once.
 */
async function openRunning(context: TestContext, { relay = false, tasks = 0, remembered = "ask" }) {
  const opened = await openDesktop(context);
  const { desktop, startTurn } = opened;
  desktop.relayEnrolledState = relay;
  for (let task = 0; task < tasks; task += 1) startTurn(String(task));
  desktop.productStorage?.write("quit-protection-behavior", remembered);
  return opened;
}

// The relay alone holds up only "app", not the tray or an update. A remembered "hide" takes effect
// only while something is at work: with nothing running the decision is "quit", with the relay on
// it is "hide".
for (const [source, running, decision] of [
  ["tray", { relay: true }, "quit"],
  ["update", { relay: true }, "quit"],
  ["app", { remembered: "hide" }, "quit"],
  ["app", { relay: true, remembered: "hide" }, "hide"],
  ["app", { tasks: 1, remembered: "quit" }, "quit"],
] as const) {
  test(`a wish to quit from "${source}" needs no question with ${JSON.stringify(running)}: ${decision}`, async (t) => {
    const { desktop, runtime } = await openRunning(t, running);
    assert.equal(await evaluateDesktopQuit(desktop, source), decision);
    assert.deepEqual(runtime.questions.all, []);
  });
}

const both = "Remote Control and local tasks are running";
// A remembered "quit" spares "app" the question but not the tray, as the first row shows. An
// unknown value such as "whatever" is treated like "ask". A `null` button means that the question
// is dismissed, which has to come out as "cancel".
for (const [source, running, message, button, decision] of [
  ["tray", { tasks: 2, remembered: "quit" }, "2 local tasks are still running", "Quit Completely", "quit"],
  ["tray", { tasks: 1 }, "1 local task is still running", "Cancel", "cancel"],
  ["update", { tasks: 1 }, "1 local task is still running", "Restart and Update", "quit"],
  ["app", { tasks: 2 }, "2 local tasks are still running", "Quit Completely", "quit"],
  ["app", { relay: true, remembered: "whatever" }, "Remote Control is active", "Keep Running in Background", "hide"],
  ["app", { relay: true, tasks: 1 }, both, null, "cancel"],
] as const) {
  test(`a wish to quit from "${source}" is questioned: ${message}. ${button ?? "Escape"}: ${decision}`, async (t) => {
    const { desktop, runtime } = await openRunning(t, running);
    // Another program has come to the front.
    runtime.windows[0]?.blur();
    const decided = evaluateDesktopQuit(desktop, source);
    const asked = await runtime.questions.next();
    assert.equal(asked.question.message, message);
    assert.equal(asked.on, desktop.mainWindow);
    // The window was blurred just before, so the focus can only have come back with the question.
    assert.equal(asked.on?.focused, true);
    if (button) asked.press(button);
    else asked.dismiss();
    assert.equal(await decided, decision);
  });
}

test("a ticked answer is remembered, a dismissed one isn't", async (t) => {
  const { desktop, runtime } = await openRunning(t, { relay: true });
  const answer = async (button: string) => {
    const decided = evaluateDesktopQuit(desktop, "app");
    // The second argument ticks the box. A ticked "Cancel" isn't kept, or the next call would
    // bring no question to press.
    (await runtime.questions.next()).press(button, true);
    return decided;
  };
  assert.equal(await answer("Cancel"), "cancel");
  assert.equal(await answer("Keep Running in Background"), "hide");
  // No button is pressed for this call: the decision comes from the answer stored one line
  // earlier.
  assert.equal(await evaluateDesktopQuit(desktop, "app"), "hide");
});

test("without a screen, the terminal hears in a line why nothing is asked, and nothing ends", async (t) => {
  const { desktop, runtime } = await openRunning(t, { relay: true });
  const log = t.mock.method(console, "log", () => {}).mock;
  // The error is recognisable by its code, and its message ends up in the logged line. The
  // decision is "cancel", so work that nobody could be asked about goes on.
  const gone = Object.assign(new Error("There is no screen."), { code: "NO_SCREEN" });
  t.mock.method(runtime, "ask", () => Promise.reject(gone));
  assert.equal(await evaluateDesktopQuit(desktop, "app"), "cancel");
  assert.deepEqual(log.calls.at(-1)?.arguments, ["The question can't be shown. There is no screen."]);
});

test("a choice that can't be saved holds all the same", async (t) => {
  const { desktop, runtime } = await openRunning(t, { relay: true });
  const log = t.mock.method(console, "error", () => {}).mock;
  // Replaced only after `openRunning`, which writes to the same storage itself and would fail on
  // this.
  t.mock.method(desktop.productStorage!, "write", () => {
    throw new Error("Private storage is unavailable");
  });
  const decided = evaluateDesktopQuit(desktop, "app");
  (await runtime.questions.next()).press("Quit Completely", true);
  assert.equal(await decided, "quit");
  assert.equal(log.callCount(), 1);
});

test("the question stands alone when the window is hidden, in the language of the desktop", async (t) => {
  const { desktop, runtime } = await openRunning(t, { tasks: 1 });
  // The language changes before the question is put, so the message and the button's label both
  // have to be the translated ones. With the window hidden there is nothing to attach the question
  // to, hence `null`.
  await desktop.locale.update({ localeOverride: "zh-CN" });
  desktop.lifecycle.hide();
  const decided = evaluateDesktopQuit(desktop, "tray");
  const asked = await runtime.questions.next();
  assert.deepEqual([asked.on, asked.question.message], [null, "当前有 1 个本地任务正在执行"]);
  asked.press("彻底退出");
  assert.equal(await decided, "quit");
});
