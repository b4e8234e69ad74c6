import type { DesktopState } from "../desktop-state.ts";
import { readMenuBarOnly } from "../tray/tray-settings.ts";
import { DesktopLifecycle } from "./desktop-lifecycle.ts";
import { evaluateDesktopQuit, isAnotherCtrlC } from "./quit-guard.ts";
import { stopRuntime } from "./stop-runtime.ts";

export function createDesktopLifecycle(
  desktop: DesktopState,
  createWindow: () => Promise<void>,
  exit: (code: number) => void = process.exit,
): DesktopLifecycle {
  const dock = desktop.runtime.mac?.dock;
  return new DesktopLifecycle({
    getWindow: () => desktop.mainWindow,
    createWindow,
    keepFocus: (open) => desktop.runtime.keepFocus(open),
    showDock: async () => dock?.show(),
    hideDock: () => dock?.hide(),
    dockMode: () => (dock && readMenuBarOnly(desktop) ? "menu-bar-only" : "keep"),
    confirmQuit: (source, withdrawn) => evaluateDesktopQuit(desktop, source, withdrawn),
    stopRuntime: () => stopRuntime(desktop),
    destroyTray() {
      desktop.tray?.destroy();
      desktop.tray = null;
    },
    reportError: (error) => console.error("Desktop lifecycle:", error),
    exit,
  });
}

/** The system's requests go through the lifecycle, but for the one with which an installer takes over. */
export function handleQuitRequests(desktop: DesktopState): void {
  desktop.runtime.on("quitRequest", (urgent) => {
    if (desktop.allowNativeQuitForUpdate) return false;
    // At log-out the kill follows soon, and no question is answered before.
    const quit = urgent || isAnotherCtrlC(desktop) ? desktop.lifecycle.quit() : desktop.lifecycle.requestQuit("app");
    // It fails only where an update's hand-off has, which ends the process itself.
    quit.catch(() => {});
    return true;
  });
}
