import type { WindowOptions } from "@quillmoor/desktop-runtime/contract/window";
import { workbenchWindowMetrics } from "@quillmoor/workbench-runtime/window-metrics";
import { ensureLoopbackHost } from "../account/loopback-host.ts";
import { desktopBridgeScript } from "../bridge/bridge-script.ts";
import { installBrowserGuests } from "../browser/browser-guests.ts";
import type { DesktopState } from "../desktop-state.ts";
import { openRemoteWindow } from "../servers/remote-window.ts";
import { bindMainWindow } from "./bind-main-window.ts";
import { windowConstructorBounds } from "./main-window-frame.ts";
import { loadFirstPage, openNewWindowsOutside, placeWindow } from "./open-window.ts";
import {
  applyNativeWindowAppearance,
  getMacWindowButtonPosition,
  resolveWindowAppearance,
  syncMacWindowButtonPosition,
} from "./window-appearance.ts";

const { minimumWidth, minimumHeight } = workbenchWindowMetrics;

/** Shows the workbench page, or in a thin desktop the server's own. Done when it has loaded. */
export async function createMainWindow(desktop: DesktopState): Promise<void> {
  if (desktop.thinServer) return openRemoteWindow(desktop, desktop.thinServer, { main: true });
  // Takes a while in a source tree, as the daemon's start does.
  const bridgeScript = desktopBridgeScript(desktop);
  // The one waits for the daemon, the other for the engine.
  const [origin, placement] = await Promise.all([ensureLoopbackHost(desktop), placeWindow(desktop, { main: true })]);
  if (desktop.lifecycle.quitting) return;
  const window = desktop.runtime.createWindow({
    ...titles(desktop.devWorktreeLabel),
    ...look(desktop),
    bounds: windowConstructorBounds(placement),
    minimumSize: { width: minimumWidth, height: minimumHeight },
    partition: desktop.runtime.partition(),
    bridgeScript,
  });
  const { page, mac } = window;
  bindMainWindow(desktop, window, placement);
  desktop.mainPage = page;
  desktop.browserGuests = installBrowserGuests(page, desktop.sitePermissions!);

  page.on("navigationStart", () => desktop.desktopProductSession?.cancelInteractions());
  for (const event of ["navigationStart", "rendererGone", "destroyed"] as const) {
    page.on(event, () => {
      desktop.servers.releaseRenderer();
      desktop.speech.releaseOwner(page.id);
    });
  }
  openNewWindowsOutside(desktop, window);
  page.on("navigate", (url) => !url.startsWith(`${origin}/`));

  const applyLook = () => applyNativeWindowAppearance(window, desktop.currentWindowAppearance, desktop.platform);
  applyLook();
  window.on("lookChange", applyLook);
  window.on("fullScreenChange", () => {
    syncMacWindowButtonPosition(window);
    page.send("quillmoor:window-fullscreen-changed", { isFullScreen: window.fullScreen });
  });
  mac?.on("zoomChange", () => syncMacWindowButtonPosition(window));
  mac?.on("rotate", (degrees) => {
    if (Number.isFinite(degrees)) page.send("quillmoor:trackpad-rotate", degrees);
  });
  window.on("closed", () => {
    desktop.desktopProductSession?.cancelInteractions();
    if (desktop.mainPage === page) desktop.mainPage = null;
  });

  if (!(await loadFirstPage(window, origin))) return;
  syncMacWindowButtonPosition(window);
  desktop.mainWindowFrameBinding?.settled();
}

/** With several source trees side by side, each window says whose it is. */
function titles(worktreeLabel: string | null): Pick<WindowOptions, "title" | "titleFor"> {
  if (worktreeLabel === null) return { title: "Quillmoor" };
  const suffix = ` [${worktreeLabel}]`;
  const titleFor = (title: string) => (title.endsWith(suffix) ? title : (title || "Quillmoor") + suffix);
  return { title: titleFor(""), titleFor };
}

function look({ currentWindowAppearance, platform }: DesktopState): Pick<WindowOptions, "background" | "look"> {
  const { backgroundColor: background } = resolveWindowAppearance(currentWindowAppearance, platform, true);
  if (platform !== "darwin") {
    return { background, look: { overlay: { color: "#00000000", symbolColor: "#686868", height: 46 } } };
  }
  const buttons = getMacWindowButtonPosition();
  return { background, look: { material: "menu", buttons, acceptFirstClick: true, elasticScroll: true } };
}
