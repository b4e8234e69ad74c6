/*
 * Checks the tray from outside: what its menu and tooltip show for a given desktop, and what
 * choosing an item sets off. openTray builds a desktop, lays the wanted update and state over it,
 * creates the tray, and returns it with the menu as plain labels and a list of what was asked for.
 * Two tables give one test per row; the other tests change the language, the power or a setting
 * midway and look again.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { DesktopState } from "../desktop-state.ts";
import { openDesktop, type TestDesktopOptions } from "../testing/open-desktop.ts";
import { createDesktopTray } from "./desktop-tray.ts";
import { refreshDesktopTrayState } from "./tray-state.ts";

type Update = { phase: string; version: string; dismissed?: string };

async function openTray(
  context: TestContext,
  { update, state, ...options }: TestDesktopOptions & { update?: Update; state?: Partial<DesktopState> } = {},
) {
  const opened = await openDesktop(context, options);
  const { desktop, runtime } = opened;
  // Settings sections and types of update requests land in this one list, in the order they were
  // asked for.
  const asked: unknown[] = [];
  if (update) {
    const { phase, version, dismissed = null } = update;
    const updates = {
      getState: () => ({ phase, available: { version }, dismissedVersion: dismissed }),
      close: () => {},
      invoke: async ({ type }: { type: string }) => asked.push(type),
    };
    Object.assign(desktop, { desktopUpdates: updates });
  }
  // This has to come before the tray is made, because the tray renders its state as soon as it is
  // constructed; a later change would need a refresh.
  Object.assign(desktop, state);
  desktop.tray = createDesktopTray(desktop, async (section) => void asked.push(section));
  const tray = runtime.tray!;
  const menu = () => tray.menu.map(({ kind, label }) => (kind === "separator" ? "-" : label));
  return { ...opened, tray, menu, asked };
}

const relay = () => ({});
/**
 * Both flags together read as online, relayEnrolledState alone as connecting.
 */
const enrolled = { relayEnrolledState: true, relayConnectedState: true };
const [open, quit, remote] = [
  "Open Quillmoor",
  "Quit Quillmoor",
  ["Prevent Automatic Sleep", "Remote Control Settings…"],
];

// Each row holds the end of the test's name, the options and the whole menu from top to bottom, so
// an item too many or in the wrong place fails as well. An update joins the first section without
// a separator.
for (const [why, options, expected] of [
  ["in a thin desktop", {}, [open, "-", quit]],
  [
    "in a thin desktop on macOS",
    { platform: "darwin", packaged: true },
    [open, "-", "Launch at Login", "Hide Dock Icon When Closed", "-", quit],
  ],
  ["without remote control", { relay }, [open, "-", "○ Remote Control: Off", ...remote, "-", quit]],
  [
    "while remote control connects",
    { relay, state: { relayEnrolledState: true } },
    [open, "-", "◐ Remote Control: Connecting…", "☕ Preventing automatic sleep", ...remote, "-", quit],
  ],
  [
    "with three sessions and two machines",
    { relay, state: { ...enrolled, relayActiveWatchers: 3, hubMachinesActiveCount: 2, hubMachinesConnectedCount: 2 } },
    [
      open,
      "-",
      "● Remote Control: Online (3 sessions)",
      "● Dudiv Ive Compute: 2 connected",
      "☕ Preventing automatic sleep",
      ...remote,
      "-",
      quit,
    ],
  ],
  [
    "with machines that aren't connected",
    { relay, state: { hubMachinesActiveCount: 2 } },
    [
      open,
      "-",
      "○ Remote Control: Off",
      "◐ Dudiv Ive Compute: Connecting…",
      "☕ Preventing automatic sleep",
      ...remote,
      "-",
      quit,
    ],
  ],
  [
    "with an update to load",
    { update: { phase: "available", version: "2.0" } },
    [open, "Update Available (v2.0)…", "-", quit],
  ],
  [
    "with an update to install",
    { update: { phase: "ready", version: "2.0" } },
    [open, "Restart to Update (v2.0)", "-", quit],
  ],
  ["with a dismissed update", { update: { phase: "ready", version: "2.0", dismissed: "2.0" } }, [open, "-", quit]],
  ["while an update is loading", { update: { phase: "downloading", version: "2.0" } }, [open, "-", quit]],
] satisfies [string, Parameters<typeof openTray>[1], unknown[]][]) {
  test(`the tray's menu ${why}`, async (t) => {
    assert.deepEqual((await openTray(t, options)).menu(), expected);
  });
}

test("the tray tells of tasks, in the language that the person chooses", async (t) => {
  const { desktop, tray, menu, startTurn } = await openTray(t, { relay, state: enrolled });
  // The test calls no refresh after this: a started turn has to reach the tray by itself.
  startTurn("a");
  startTurn("b");
  assert.equal(tray.tooltip, "Quillmoor · Remote Control Online · 2 tasks running");
  assert.ok(menu().includes("⚡ 2 local tasks running"));
  // The tray renders the state it already has in the new language, so the count stays 2.
  await desktop.locale.update({ localeOverride: "zh-CN" });
  assert.equal(tray.tooltip, "Quillmoor · 远程控制在线 · 正在执行 2 个本地任务");
  assert.ok(menu().includes("⚡ 正在执行 2 个本地任务"));
});

test("the sleep protection is what the person chooses, and follows the power", async (t) => {
  const { desktop, runtime, tray } = await openTray(t, { relay, state: enrolled });
  // Gives the labels of all ticked entries, so two ticked modes at once would fail the comparison.
  const checked = () =>
    tray.menu.find(({ submenu }) => submenu)?.submenu?.flatMap(({ checked, label }) => (checked ? [label] : []));
  // Exactly one blocker counts as awake; a second one left over from an earlier mode would show up
  // as false.
  const awake = () => runtime.power.blockers.size === 1;
  assert.deepEqual([checked(), awake()], [["On Power Adapter"], true]);
  runtime.power.setBattery(true);
  // Building the tray's state also reconciles the blocker, so this refresh ends it on battery
  // power.
  refreshDesktopTrayState(desktop);
  assert.equal(awake(), false);
  // The machine is still on battery here, which "Always" disregards. The command refreshes the
  // tray itself.
  tray.choose("Prevent Automatic Sleep", "Always");
  assert.deepEqual([checked(), awake()], [["Always"], true]);
  tray.choose("Prevent Automatic Sleep", "Off");
  assert.deepEqual([checked(), awake()], [["Off"], false]);
});

test("the menu opens, updates and quits", async (t) => {
  const { desktop, tray, asked, exits } = await openTray(t, { relay, update: { phase: "available", version: "2.0" } });
  desktop.lifecycle.hide();
  tray.emit("click");
  // The test holds no promise from the click, so it awaits a show() of its own before it looks at
  // the window.
  await desktop.lifecycle.show();
  assert.equal(desktop.mainWindow?.visible, true);
  tray.choose("Update Available (v2.0)…");
  tray.choose("Remote Control Settings…");
  assert.deepEqual(asked, ["updates", "remote-access"]);
  tray.choose(quit);
  // By now the menu and the test have both asked to quit, yet one exit code is expected.
  await desktop.lifecycle.requestQuit("tray");
  assert.deepEqual([exits, tray.destroyed], [[0], true]);
});

for (const [phase, item, expected] of [
  ["available", "Update Available (v2.0)…", "download"],
  ["ready", "Restart to Update (v2.0)", "install"],
] as const) {
  test(`a thin desktop, which has no settings, can ${expected} an update`, async (t) => {
    const update = { phase, version: "2.0" };
    const { tray, asked } = await openTray(t, { thinServer: "https://team.example", update });
    // With a thin server, the item for an available update starts the download where another
    // desktop would open its settings.
    tray.choose(item);
    // No wait is needed: the command runs up to the fake's push before it first yields.
    assert.deepEqual(asked, [expected]);
  });
}

test("macOS keeps its settings, and a click on the icon only opens the menu", async (t) => {
  const { desktop, runtime, tray } = await openTray(t, { platform: "darwin", packaged: true });
  assert.equal(tray.template, true);
  // The dock icon may go only while the window is hidden, so this comes before the setting is
  // chosen.
  desktop.lifecycle.hide();
  tray.choose("Hide Dock Icon When Closed");
  tray.choose("Launch at Login");
  tray.emit("click");
  assert.deepEqual(
    [runtime.mac?.dock.visible, runtime.loginItem?.on, desktop.mainWindow?.visible],
    [false, true, false],
  );
  // Both boxes are ticked because each command rebuilds the menu after its write.
  assert.deepEqual(
    tray.menu.filter(({ kind }) => kind === "checkbox").map(({ checked }) => checked),
    [true, true],
  );
});

test("a setting that can't be changed stays as it is in the menu", async (t) => {
  const warnings = t.mock.method(console, "warn", () => {}).mock;
  const { runtime, tray } = await openTray(t, { platform: "win32", packaged: true });
  // The write throws, and the error has to end as a warning instead of reaching the test.
  runtime.loginItem!.write = () => assert.fail("Refused by the administrator");
  tray.choose("Launch at Login");
  assert.equal(warnings.calls[0]?.arguments[0], "[quillmoor login-item] Could not update login item:");
  // The refresh reads the login item again, so the box shows what is stored and not what was
  // chosen.
  assert.equal(tray.menu.find(({ kind }) => kind === "checkbox")?.checked, false);
});
