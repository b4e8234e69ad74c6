import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import type { MenuItem } from "../contract/tray.ts";
import { Shown } from "../testing/shown.ts";
import { startBus, withoutBus } from "./private-bus.fixture.ts";
import { SessionBus, unwrap } from "./session-bus.ts";
import { LinuxTray } from "./tray.ts";

const WATCHER = "org.kde.StatusNotifierWatcher";

/** What a desktop shell has: it learns of icons, and reads them. */
async function startShell(t: TestContext) {
  const bus = await SessionBus.connect();
  t.after(() => bus.close());
  const icons = new Shown<string>();
  bus.offer("/StatusNotifierWatcher", WATCHER, {
    methods: {
      RegisterStatusNotifierItem: (name: string) => {
        icons.add(name);
        return [""];
      },
    },
    properties: () => ({}),
  });
  await bus.requestName(WATCHER);
  return { bus, icons };
}

type Node = [id: number, properties: [string, unknown][], children: unknown[]];

test("a tray waits for its shell, which shows it, its menu and what the person chooses", {
  skip: withoutBus,
}, async (t) => {
  const renewBus = await startBus(t);
  const warned = new Shown<unknown>();
  t.mock.method(console, "warn", (text: unknown) => warned.add(text));
  const tray = new LinuxTray("Quillmoor", "/icons/trayIcon.png");
  t.after(() => tray.destroy());
  await warned.next();

  const chosen: unknown[] = [];
  const menu = (label: string): MenuItem[] => [
    { label, click: () => chosen.push(label) },
    { kind: "separator" },
    { label: "Running", enabled: false, click: () => chosen.push("disabled") },
    { label: "Sleep", submenu: [{ kind: "radio", label: "Always", click: (checked) => chosen.push(checked) }] },
    { kind: "checkbox", label: "Hide", checked: true, click: (checked) => chosen.push(checked) },
  ];
  tray.setTooltip("Quillmoor · Online");
  tray.setMenu(menu("Open_it"));

  const { bus, icons } = await startShell(t);
  const icon = await icons.next();
  const item = { destination: icon, path: "/StatusNotifierItem", interface: "org.kde.StatusNotifierItem" };
  const [all] = await bus.call(
    { ...item, interface: "org.freedesktop.DBus.Properties" },
    "GetAll",
    "s",
    item.interface,
  );
  const properties = Object.fromEntries((all as [string, unknown][]).map(([name, value]) => [name, unwrap(value)]));
  assert.equal(properties.IconThemePath, "/icons");
  assert.equal(properties.IconName, "trayIcon");
  assert.deepEqual(properties.ToolTip, ["", [], "Quillmoor · Online", ""]);
  const clicked = new Promise<void>((resolve) => tray.on("click", resolve));
  await bus.call(item, "Activate", "ii", 0, 0);
  await clicked;

  const menus = { destination: icon, path: properties.Menu as string, interface: "com.canonical.dbusmenu" };
  const read = async () => {
    const [revision, root] = await bus.call(menus, "GetLayout", "iias", 0, -1, []);
    return { revision, nodes: (root as Node)[2].map((child) => unwrap(child) as Node) };
  };
  const click = (node: Node) => bus.call(menus, "Event", "isvu", node[0], "clicked", ["i", 0], 0);
  const { revision, nodes } = await read();
  const shown = nodes.map(([, all]) => Object.fromEntries(all.map(([name, value]) => [name, unwrap(value)])));
  assert.deepEqual(shown, [
    { label: "Open__it", enabled: true },
    { type: "separator" },
    { label: "Running", enabled: false },
    { label: "Sleep", enabled: true, "children-display": "submenu" },
    { label: "Hide", enabled: true, "toggle-type": "checkmark", "toggle-state": 1 },
  ]);
  tray.setMenu(menu("Open_it"));
  for (const node of [...nodes, unwrap(nodes[3]![2][0]) as Node]) await click(node);
  assert.deepEqual(chosen.splice(0), ["Open_it", false, true]);
  tray.setMenu(menu("Update"));
  await click(nodes[0]!);
  assert.deepEqual(chosen, [], "a late click on the old menu chooses nothing");
  const next = await read();
  assert.notEqual(next.revision, revision);
  await click(next.nodes[0]!);
  assert.deepEqual(chosen, ["Update"]);

  // The shell starts anew.
  bus.close();
  const again = await startShell(t);
  assert.equal(await again.icons.next(), icon);

  // The person logs out and in again, and launches Quillmoor.
  await renewBus();
  const nextSession = await startShell(t);
  tray.appear();
  await nextSession.icons.next();
});

test("a machine without a session bus is told of once, however often somebody launches", async (t) => {
  t.mock.property(process, "env", {});
  const warn = t.mock.method(console, "warn", () => {});
  const tray = new LinuxTray("Quillmoor", "/icons/trayIcon.png");
  await setImmediate();
  tray.appear();
  await setImmediate();
  assert.equal(warn.mock.callCount(), 1);
});
