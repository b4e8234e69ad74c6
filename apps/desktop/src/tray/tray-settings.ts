import type { DesktopState } from "../desktop-state.ts";
import { readChoice } from "../storage/stored-choice.ts";

const MENU_BAR_ONLY_KEY = "desktop-menu-bar-only";

/** Whether macOS shows the dock icon only while the main window is there. */
export function readMenuBarOnly({ productStorage }: Pick<DesktopState, "productStorage">): boolean {
  return readChoice(productStorage, MENU_BAR_ONLY_KEY, ["false", "true"]) === "true";
}

export function writeMenuBarOnly({ productStorage }: Pick<DesktopState, "productStorage">, enabled: boolean): void {
  productStorage!.write(MENU_BAR_ONLY_KEY, String(enabled));
}

/** An unpackaged run would have the system start a bare Node.js. */
export function isLoginItemSupported({ packaged, runtime }: Pick<DesktopState, "packaged" | "runtime">): boolean {
  return packaged && runtime.loginItem !== undefined;
}

export function readOpenAtLogin({ runtime }: Pick<DesktopState, "runtime">): boolean {
  try {
    return runtime.loginItem?.read() === true;
  } catch {
    // The menu is there all the same.
    return false;
  }
}

export function writeOpenAtLogin({ runtime }: Pick<DesktopState, "runtime">, enabled: boolean): void {
  try {
    runtime.loginItem?.write(enabled);
  } catch (error) {
    console.warn("[quillmoor login-item] Could not update login item:", error);
  }
}
