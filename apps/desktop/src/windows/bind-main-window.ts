import type { AppWindow } from "@quillmoor/desktop-runtime/contract/window";
import type { DesktopState } from "../desktop-state.ts";
import { bindMainWindowFramePersistence, type WindowPlacement } from "./main-window-frame.ts";

/** Makes a new window the main one for as long as it is there. */
export function bindMainWindow(desktop: DesktopState, window: AppWindow, placement: WindowPlacement): void {
  desktop.mainWindow = window;
  desktop.lifecycle.bindWindow(window);
  desktop.mainWindowFrameBinding?.dispose();
  const binding = bindMainWindowFramePersistence(window, desktop.productStorage!, {
    preserveUntilUserChange: placement.usedDisplayFallback,
    maximized: placement.maximized,
  });
  desktop.mainWindowFrameBinding = binding;
  if (placement.maximized) window.maximize();
  window.on("closed", () => {
    binding.dispose();
    if (desktop.mainWindowFrameBinding === binding) desktop.mainWindowFrameBinding = null;
    if (desktop.mainWindow === window) desktop.mainWindow = null;
  });
}
