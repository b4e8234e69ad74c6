import { join } from "node:path";
import type { Tray } from "@quillmoor/desktop-runtime/contract/tray";
import type { LocaleRuntime } from "@quillmoor/i18n/locale-runtime";
import type { DesktopState } from "../desktop-state.ts";
import { writeRelaySleepProtectionMode } from "../relay/relay-sleep.ts";
import {
  buildDesktopTrayTemplate,
  type DesktopTrayCommands,
  type DesktopTrayState,
  formatDesktopTrayTooltip,
} from "./tray-menu.ts";
import { writeMenuBarOnly, writeOpenAtLogin } from "./tray-settings.ts";
import { buildDesktopTrayState, refreshDesktopTrayState } from "./tray-state.ts";

type OpenSettings = (section: "updates" | "remote-access") => Promise<void>;

/** The icon that stays while no window is there. Its menu and its tooltip say how the desktop stands. */
export class DesktopTray {
  readonly #tray: Tray;
  readonly #commands: DesktopTrayCommands;
  readonly #locale: LocaleRuntime;
  readonly #unsubscribe: () => void;
  #state: DesktopTrayState;

  constructor(tray: Tray, commands: DesktopTrayCommands, locale: LocaleRuntime, state: DesktopTrayState) {
    this.#tray = tray;
    this.#commands = commands;
    this.#locale = locale;
    this.#state = state;
    this.#unsubscribe = locale.subscribe(() => this.#render());
    this.#render();
  }

  setState(state: DesktopTrayState): void {
    this.#state = state;
    this.#render();
  }

  destroy(): void {
    this.#unsubscribe();
    this.#tray.destroy();
  }

  #render(): void {
    this.#tray.setTooltip(formatDesktopTrayTooltip(this.#locale, this.#state));
    this.#tray.setMenu(buildDesktopTrayTemplate(this.#commands, this.#locale, this.#state));
  }
}

/** Fails when the icon's image is missing. */
export function createDesktopTray(desktop: DesktopState, openSettings: OpenSettings): DesktopTray {
  const { platform, runtime } = desktop;
  const root = desktop.packaged
    ? join(desktop.resourcesDirectory, "tray")
    : join(desktop.applicationDirectory, "build/tray");
  const commands = trayCommands(desktop, openSettings);
  const tray = runtime.createTray(resolveDesktopTrayIconSpec(root, platform));
  // On macOS a click opens the menu, and nothing else.
  if (platform !== "darwin") tray.on("click", commands.open);
  return new DesktopTray(tray, commands, desktop.locale, buildDesktopTrayState(desktop));
}

function resolveDesktopTrayIconSpec(root: string, platform: NodeJS.Platform) {
  // macOS tints a template for its menu bar.
  const template = join(root, "trayTemplate.png");
  return platform === "darwin"
    ? { path: template, template: true }
    : { path: join(root, "trayIcon.png"), fallback: template, template: false };
}

function trayCommands(desktop: DesktopState, openSettings: OpenSettings): DesktopTrayCommands {
  /** Nobody waits for what the menu began. */
  const begin = async (action: () => unknown) => {
    try {
      await action();
    } catch (error) {
      console.error("[quillmoor tray]", error);
    }
  };
  /** The menu shows the setting as it is afterwards, also when it couldn't be changed. */
  const change = (action: () => unknown) => {
    void begin(action);
    refreshDesktopTrayState(desktop);
  };
  const invokeUpdate = (type: "download" | "install") => begin(() => desktop.desktopUpdates?.invoke({ type }));
  return {
    open: () => begin(() => desktop.lifecycle.show()),
    quit: () => begin(() => desktop.lifecycle.requestQuit("tray")),
    // The pages of a remote server have no such section.
    openUpdateSettings: () => (desktop.thinServer ? invokeUpdate("download") : begin(() => openSettings("updates"))),
    installUpdate: () => invokeUpdate("install"),
    openRemoteSettings: () => begin(() => openSettings("remote-access")),
    setSleepProtectionMode: (mode) => change(() => writeRelaySleepProtectionMode(desktop, mode)),
    setOpenAtLogin: (enabled) => change(() => writeOpenAtLogin(desktop, enabled)),
    setMenuBarOnly: (enabled) =>
      change(() => {
        writeMenuBarOnly(desktop, enabled);
        return desktop.lifecycle.syncDock();
      }),
  };
}
