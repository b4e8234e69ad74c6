import { stat } from "node:fs/promises";
import { isAbsolute, normalize } from "node:path";
import type { DesktopState } from "../desktop-state.ts";
import { register } from "./register.ts";

/** Has the person choose a project's directory. */
class ProjectFolderPicker {
  readonly #open: () => Promise<string | null>;
  #picking: Promise<string | null> | undefined;

  /** @param open shows the dialog, and gives null when the person cancelled */
  constructor(open: () => Promise<string | null>) {
    this.#open = open;
  }

  /** Whoever asks while the dialog is open gets its answer too. */
  pick(): Promise<string | null> {
    this.#picking ??= this.#pick().finally(() => {
      this.#picking = undefined;
    });
    return this.#picking;
  }

  async #pick(): Promise<string | null> {
    const path = await this.#open();
    if (path === null) return null;
    const isDirectory = isAbsolute(path) && (await stat(path).catch(() => null))?.isDirectory();
    if (!isDirectory) throw new Error("Select a valid project directory");
    return normalize(path);
  }
}

export function registerProjectRequests(desktop: DesktopState): void {
  const picker = new ProjectFolderPicker(async () => {
    const { mainWindow, runtime } = desktop;
    if (!mainWindow || mainWindow.destroyed) throw new Error("No active project window");
    return runtime.pickDirectory({ title: "选择项目文件夹", button: "选择文件夹" }, mainWindow);
  });
  register(desktop, "quillmoor:project-folder-pick", () => picker.pick());
}
