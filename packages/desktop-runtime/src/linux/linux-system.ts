import type { RuntimeEvents } from "../contract/runtime.ts";
import { Emitter } from "../emitter.ts";
import { trayImage } from "../tray-rules.ts";
import { applicationDataDirectory, preferredLanguages } from "./person.ts";
import { readPrefersDark } from "./portal.ts";
import { LinuxPower } from "./power.ts";
import { type ReleaseProfile, takeProfile } from "./profile.ts";
import { openFile, openUrl, pickDirectory, registerScheme, showError } from "./programs.ts";
import { onQuitSignal } from "./quit-signals.ts";
import { LinuxTray } from "./tray.ts";

/** What the desktop has of a Linux system without an engine. */
export class LinuxSystem extends Emitter<Pick<RuntimeEvents, "secondLaunch" | "quitRequest">> {
  readonly applicationDataDirectory = applicationDataDirectory();
  readonly power: LinuxPower;
  readonly preferredLanguages = preferredLanguages;
  readonly showError = showError;
  readonly openUrl = openUrl;
  readonly openFile = openFile;
  readonly registerScheme = registerScheme;
  readonly #name: string;
  readonly #dark: boolean;
  readonly #ignoreSignals = onQuitSignal((urgent) => this.emit("quitRequest", urgent));
  #releaseProfile: ReleaseProfile | null = null;
  #tray: LinuxTray | null = null;

  static async open(name: string): Promise<LinuxSystem> {
    const [power, dark] = await Promise.all([LinuxPower.open(), readPrefersDark()]);
    return new LinuxSystem(name, power, dark);
  }

  private constructor(name: string, power: LinuxPower, dark: boolean) {
    super();
    this.#name = name;
    this.power = power;
    this.#dark = dark;
  }

  /** `isSeen` tells whether the person has windows of ours at the present screen. */
  async takeProfile(directory: string, endpoint: string, isSeen: () => boolean): Promise<boolean> {
    this.#releaseProfile = await takeProfile(directory, endpoint, (argv, moveToItsScreen) => {
      // The present screen may be gone, and no engine starts there. Else dialogs and links stay where the windows are.
      if (!isSeen()) moveToItsScreen();
      // The launch may come from a new session.
      this.#tray?.appear();
      return this.emit("secondLaunch", argv);
    });
    return this.#releaseProfile !== null;
  }

  prefersDark(): boolean {
    return this.#dark;
  }

  createTray(icon: { path: string; fallback?: string }): LinuxTray {
    this.#tray = new LinuxTray(this.#name, trayImage(icon));
    return this.#tray;
  }

  pickDirectory({ title }: { title: string }): Promise<string | null> {
    return pickDirectory(title);
  }

  /** The process may end without it. */
  close(): void {
    this.#ignoreSignals();
    this.#releaseProfile?.();
    this.power.close();
  }
}
