/*
 * Turns a plain snapshot of the desktop into the tray's menu items and tooltip, and keeps nothing
 * between calls. The template is put together from four sections, and each builder returns an
 * empty list when the snapshot has nothing for it. Clicks go straight to the given commands, so a
 * changed setting becomes visible once somebody builds the menu again from a new snapshot.
 */
import type { MenuItem } from "@quillmoor/desktop-runtime/contract/tray";
import type { LocaleRuntime } from "@quillmoor/i18n/locale-runtime";
import { type DesktopTextId, desktopText } from "../locales/desktop-text.ts";
import { SLEEP_PROTECTION_MODES, type SleepProtectionMode } from "../relay/relay-sleep.ts";

/** What the tray shows. It offers nothing for a member that is missing. */
export interface DesktopTrayState {
  readonly relay?: {
    /** "disabled" when this machine isn't enrolled in remote control. */
    readonly status: "disabled" | "online" | "connecting";
    readonly activeWatchers: number;
    readonly sleepProtectionMode: SleepProtectionMode;
    readonly sleepBlockerActive: boolean;
  };
  /**
   * A count of 0 still gets a line, which says that it is connecting.
   */
  readonly cloudHubMachines?: { readonly connectedCount: number };
  readonly activeTaskCount?: number;
  readonly taskKeepAwakeActive?: boolean;
  readonly update?: { readonly phase: "available" | "ready"; readonly version: string };
  /**
   * False shows an unticked box, while undefined leaves the item out. The same holds for
   * menuBarOnly.
   */
  readonly openAtLogin?: boolean;
  readonly menuBarOnly?: boolean;
}

export interface DesktopTrayCommands {
  open(): void;
  quit(): void;
  openUpdateSettings(): void;
  installUpdate(): void;
  openRemoteSettings(): void;
  setSleepProtectionMode(mode: SleepProtectionMode): void;
  setOpenAtLogin(enabled: boolean): void;
  setMenuBarOnly(enabled: boolean): void;
}

type Text = (id: DesktopTextId, values?: Record<string, string | number>) => string;

export function buildDesktopTrayTemplate(
  commands: DesktopTrayCommands,
  locale: LocaleRuntime,
  state: DesktopTrayState,
): MenuItem[] {
  const text: Text = (id, values) => desktopText(locale, id, values);
  const sections = [
    [{ label: text("desktop.open"), click: commands.open }, ...updateItems(commands, text, state)],
    statusItems(commands, text, state),
    settingsItems(commands, text, state),
    [{ label: text("desktop.quit"), click: commands.quit }],
  ];
  // Empty sections go first, so that no two separators meet. With nothing but open and quit, four
  // sections become two, and the menu is open, separator, quit. The first section has the open
  // item in any case, so no separator leads the menu.
  return sections
    .filter((section) => section.length > 0)
    .flatMap((section, index) => (index === 0 ? section : [{ kind: "separator" }, ...section]));
}

export function formatDesktopTrayTooltip(
  locale: LocaleRuntime,
  { relay, activeTaskCount = 0 }: DesktopTrayState,
): string {
  // A disabled relay and a count of 0 add no part. Online with two tasks gives "Quillmoor · Remote
  // Control Online · 2 tasks running".
  const parts = ["Quillmoor"];
  if (relay?.status === "online") parts.push(desktopText(locale, "desktop.tray.tooltip.relayOnline"));
  if (relay?.status === "connecting") parts.push(desktopText(locale, "desktop.tray.tooltip.relayConnecting"));
  if (activeTaskCount > 0) {
    parts.push(desktopText(locale, "desktop.tray.tooltip.tasksRunning", { count: activeTaskCount }));
  }
  return parts.join(" · ");
}

function updateItems(commands: DesktopTrayCommands, text: Text, { update }: DesktopTrayState): MenuItem[] {
  if (!update) return [];
  const { phase, version } = update;
  // A ready update is installed right from the menu; an available one goes to the command for the
  // update settings, which may decide to download instead.
  const click = phase === "ready" ? commands.installUpdate : commands.openUpdateSettings;
  // The phase is part of the text's id, so a new phase needs a text of its own.
  return [{ label: text(`desktop.tray.update.${phase}`, { version }), click }];
}

function statusItems(commands: DesktopTrayCommands, text: Text, state: DesktopTrayState): MenuItem[] {
  const { relay, cloudHubMachines, activeTaskCount = 0, taskKeepAwakeActive } = state;
  const lines: string[] = [];
  if (relay) lines.push(relayLine(text, relay));
  if (cloudHubMachines) {
    const { connectedCount: count } = cloudHubMachines;
    lines.push(text(`desktop.tray.cloudHub.${count > 0 ? "online" : "connecting"}`, { count }));
  }
  if (activeTaskCount > 0) lines.push(text("desktop.tray.tasks.running", { count: activeTaskCount }));
  // Either reason is enough, and both together still give one line.
  if (relay?.sleepBlockerActive || taskKeepAwakeActive) lines.push(text("desktop.tray.sleep.active"));
  // These lines are there to be read, so they can't be chosen.
  const items: MenuItem[] = lines.map((label) => ({ label, enabled: false }));
  if (relay) {
    items.push(
      {
        label: text("desktop.tray.sleep.menu"),
        submenu: SLEEP_PROTECTION_MODES.map((mode) => ({
          kind: "radio",
          label: text(`desktop.tray.sleep.${mode}`),
          checked: mode === relay.sleepProtectionMode,
          // The click changes no tick here; that follows from sleepProtectionMode in the next
          // snapshot.
          click: () => commands.setSleepProtectionMode(mode),
        })),
      },
      { label: text("desktop.tray.relay.settings"), click: commands.openRemoteSettings },
    );
  }
  return items;
}

function relayLine(text: Text, { status, activeWatchers }: NonNullable<DesktopTrayState["relay"]>): string {
  if (status === "disabled") return text("desktop.tray.relay.off");
  if (status === "connecting") return text("desktop.tray.relay.connecting");
  return activeWatchers > 0
    ? text("desktop.tray.relay.onlineActive", { count: activeWatchers })
    : text("desktop.tray.relay.online");
}

function settingsItems(commands: DesktopTrayCommands, text: Text, state: DesktopTrayState): MenuItem[] {
  const settings = [
    ["desktop.tray.openAtLogin", state.openAtLogin, commands.setOpenAtLogin],
    ["desktop.tray.menuBarOnly", state.menuBarOnly, commands.setMenuBarOnly],
  ] as const;
  // The test is for undefined and not for a falsy value, or a setting that is off would vanish and
  // couldn't be turned on again.
  return settings.flatMap(([id, checked, click]): MenuItem[] =>
    checked === undefined ? [] : [{ kind: "checkbox", label: text(id), checked, click }],
  );
}
