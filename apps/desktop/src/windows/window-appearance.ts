import type { Point } from "@quillmoor/desktop-runtime/contract/geometry";
import type { DesktopRuntime } from "@quillmoor/desktop-runtime/contract/runtime";
import type { AppWindow } from "@quillmoor/desktop-runtime/contract/window";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { register } from "../bridge/register.ts";
import type { DesktopState } from "../desktop-state.ts";

const TRANSPARENT_WINDOW_BACKGROUND = "#00000000";
const LIGHT_OPAQUE_WINDOW_BACKGROUND = "#f9f9f9";
const DARK_OPAQUE_WINDOW_BACKGROUND = "#181818";

/** The height of the page's title bar, in which macOS places its window buttons. */
const APP_SHELL_HEADER_HEIGHT = 46;
const MACOS_WINDOW_BUTTON_SIZE = 14;
const MACOS_WINDOW_BUTTON_X = 16;

/** How the workbench page looks at the moment. */
export interface WindowAppearanceMessage {
  readonly themeSource: "system" | "light" | "dark";
  readonly resolvedTheme: "light" | "dark";
  readonly opaqueWindows?: boolean;
  readonly backgroundColor?: string;
}

export interface NativeWindowAppearance {
  readonly backgroundColor: string;
  /** macOS shines the desktop through a window of this material. */
  readonly vibrancy: "menu" | null;
}

export function registerWindowRequests(desktop: DesktopState): void {
  register(desktop, "quillmoor:set-window-appearance", ({ page }, appearance) => {
    if (page.window && isWindowAppearanceMessage(appearance)) applyWindowAppearance(desktop, page.window, appearance);
  });
  register(
    desktop,
    "quillmoor:get-window-fullscreen",
    ({ page: { window } }) => window !== null && !window.destroyed && window.fullScreen,
  );
  register(desktop, "quillmoor:window-focused", () => desktop.mainWindow?.focused ?? false);
}

/** As long as no page has told another. */
export function initialWindowAppearance(runtime: DesktopRuntime): WindowAppearanceMessage {
  return { themeSource: "system", resolvedTheme: runtime.prefersDark() ? "dark" : "light" };
}

function isWindowAppearanceMessage(value: unknown): value is WindowAppearanceMessage {
  if (!isRecord(value)) return false;
  const { themeSource, resolvedTheme, opaqueWindows, backgroundColor } = value;
  return (
    (themeSource === "system" || themeSource === "light" || themeSource === "dark") &&
    (resolvedTheme === "light" || resolvedTheme === "dark") &&
    (opaqueWindows === undefined || typeof opaqueWindows === "boolean") &&
    (backgroundColor === undefined || isThemeColor(backgroundColor))
  );
}

function isThemeColor(value: unknown): boolean {
  return typeof value === "string" && /^#[0-9a-f]{6}$/i.test(value);
}

/** Only a focused window on macOS is translucent, since its picture in the dock must not be. */
export function resolveWindowAppearance(
  { resolvedTheme, opaqueWindows, backgroundColor }: WindowAppearanceMessage,
  platform: NodeJS.Platform,
  focused: boolean,
): NativeWindowAppearance {
  if (platform === "darwin" && !opaqueWindows && focused) {
    return { backgroundColor: TRANSPARENT_WINDOW_BACKGROUND, vibrancy: "menu" };
  }
  const themeBackground = resolvedTheme === "dark" ? DARK_OPAQUE_WINDOW_BACKGROUND : LIGHT_OPAQUE_WINDOW_BACKGROUND;
  return { backgroundColor: backgroundColor ?? themeBackground, vibrancy: null };
}

function applyWindowAppearance(desktop: DesktopState, window: AppWindow, appearance: WindowAppearanceMessage): void {
  if (window.destroyed) return;
  desktop.currentWindowAppearance = appearance;
  desktop.runtime.setThemeSource(appearance.themeSource);
  applyNativeWindowAppearance(window, appearance, desktop.platform);
}

/** To be called again whenever the window gains or loses the focus, is shown or hidden. */
export function applyNativeWindowAppearance(
  window: AppWindow,
  appearance: WindowAppearanceMessage,
  platform: NodeJS.Platform,
): void {
  if (window.destroyed) return;
  const { backgroundColor, vibrancy } = resolveWindowAppearance(appearance, platform, window.focused);
  window.setBackground(backgroundColor);
  window.mac?.setMaterial(vibrancy);
}

/** In the middle of the page's title bar, which grows with the zoom. */
export function getMacWindowButtonPosition(zoomFactor = 1): Point {
  const y = Math.round((APP_SHELL_HEADER_HEIGHT * zoomFactor - MACOS_WINDOW_BUTTON_SIZE) / 2);
  return { x: MACOS_WINDOW_BUTTON_X, y };
}

export function syncMacWindowButtonPosition({ mac, destroyed, fullScreen }: AppWindow): void {
  if (mac && !destroyed && !fullScreen) mac.placeButtons(getMacWindowButtonPosition(mac.zoomFactor()));
}
