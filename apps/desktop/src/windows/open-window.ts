import type { Partition } from "@quillmoor/desktop-runtime/contract/partition";
import type { AppWindow } from "@quillmoor/desktop-runtime/contract/window";
import type { DesktopState } from "../desktop-state.ts";
import {
  collectDisplayWorkAreas,
  readStoredMainWindowFrame,
  resolveInitialWindowPlacement,
  type WindowPlacement,
} from "./main-window-frame.ts";

/** Where a window opens, whose page is to be in the partition. The main one stands where it stood last. */
export async function placeWindow(
  { runtime, productStorage }: Pick<DesktopState, "runtime" | "productStorage">,
  { main, partition }: { main: boolean; partition?: Partition },
): Promise<WindowPlacement> {
  const stored = main ? readStoredMainWindowFrame(productStorage!) : null;
  return resolveInitialWindowPlacement(stored, await collectDisplayWorkAreas(runtime, partition));
}

/** True when the window's first page is there, false when somebody has closed the window before. */
export async function loadFirstPage(window: AppWindow, url: string): Promise<boolean> {
  try {
    await window.page.load(url);
    return true;
  } catch (error) {
    if (window.destroyed) return false;
    // It is no use to anybody, and the next one may do better.
    window.destroy();
    throw error;
  }
}

/** What a page wants in a new window opens in the person's browser. */
export function openNewWindowsOutside({ runtime }: Pick<DesktopState, "runtime">, window: AppWindow): void {
  window.page.on("newWindow", ({ url }) => {
    if (!/^https?:\/\//.test(url)) return;
    runtime.openUrl(url).catch((error) => console.error("[quillmoor window] The browser didn't open:", error));
  });
}
