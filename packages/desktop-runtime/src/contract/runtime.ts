import type { Bridge } from "./bridge.ts";
import type { Emits, Veto } from "./events.ts";
import type { Rect } from "./geometry.ts";
import type { MacApplication } from "./mac.ts";
import type { Partition } from "./partition.ts";
import type { Power } from "./power.ts";
import type { Tray } from "./tray.ts";
import type { AppWindow, WindowOptions } from "./window.ts";

export interface RuntimeEvents {
  /**
   * Another launch with these arguments, the program not among them, wants this profile. Prevented (while quitting), it
   * waits for it.
   */
  secondLaunch(argv: string[]): Veto;
  /**
   * SIGINT, or urgent SIGTERM and SIGHUP. A SIGINT within 0.5 s of the last isn't told: npm doubles each. Unless prevented,
   * the process ends with code 0.
   */
  quitRequest(urgent: boolean): Veto;
  /** Any window of the application lost the focus. */
  windowBlur(): void;
}

/** Everything that the desktop asks of the platform it runs on. */
export interface DesktopRuntime extends Emits<RuntimeEvents> {
  /** The version of this package. */
  readonly version: string;
  readonly applicationDataDirectory: string;
  readonly bridge: Bridge;
  readonly power: Power;
  /** macOS and Windows. */
  readonly loginItem?: { read(): boolean; write(on: boolean): void };
  readonly mac?: MacApplication;
  /**
   * Makes the directory ours. Later launches reach this one through the socket `endpoint`.
   * False when another process has the profile; it then got our arguments.
   */
  takeProfile(directory: string, endpoint: string): Promise<boolean>;
  /** Without a name, the main page's. */
  partition(name?: string): Partition;
  /** Answers at once; the engine follows. */
  createWindow(options: WindowOptions): AppWindow;
  /** Leaves the focus where it is while windows open. Not with Wayland. */
  keepFocus(open: () => Promise<void>): Promise<void>;
  /** The primary screen's first, without bars and docks. `partition` is the one in which the next window opens. */
  workAreas(partition?: Partition): Promise<Rect[]>;
  prefersDark(): boolean;
  /** Also the colour scheme that pages see. */
  setThemeSource(source: "system" | "light" | "dark"): void;
  /** Fails without an image. */
  createTray(icon: { path: string; fallback?: string; template: boolean }): Tray;
  /** Works without an engine. */
  showError(title: string, text: string): Promise<void>;
  /** Withdrawn, it is cancelled. It gets the focus, unless it is about a window that nobody sees. */
  ask(question: Question, on?: AppWindow, withdrawn?: AbortSignal): Promise<Answer>;
  /** Null when the person cancelled. */
  pickDirectory(texts: { title: string; button: string }, on: AppWindow): Promise<string | null>;
  /** One item with both forms. */
  writeClipboard(item: { text?: string; html?: string }): Promise<void>;
  preferredLanguages(): string[];
  openUrl(url: string): Promise<void>;
  /** "", or what went wrong. */
  openFile(path: string): Promise<string>;
  /** False when the system refused. */
  registerScheme(scheme: string): Promise<boolean>;
}

export interface Question {
  kind: "question" | "warning" | "info";
  message: string;
  detail?: string;
  buttons: string[];
  defaultButton: number;
  cancelButton: number;
  checkbox?: string;
}

export interface Answer {
  /** The number of the button. */
  response: number;
  checkboxChecked: boolean;
}
