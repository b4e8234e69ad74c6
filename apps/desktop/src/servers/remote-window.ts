import { remoteServerOrigin } from "@quillmoor/app-host-protocol/remote-server";
import { workbenchWindowMetrics } from "@quillmoor/workbench-runtime/window-metrics";
import type { DesktopState } from "../desktop-state.ts";
import { bindMainWindow } from "../windows/bind-main-window.ts";
import { windowConstructorBounds } from "../windows/main-window-frame.ts";
import { loadFirstPage, openNewWindowsOutside, placeWindow } from "../windows/open-window.ts";
import { serverPartition } from "./server-partition.ts";

const { minimumWidth: width, minimumHeight: height } = workbenchWindowMetrics;

/**
 * Shows the pages of a remote server, which reach nothing of this desktop. Done when the first is there.
 * @param main whether this is the main window, as in a thin desktop
 */
export async function openRemoteWindow(
  desktop: DesktopState,
  address: string,
  { main = false }: { main?: boolean } = {},
): Promise<void> {
  const origin = remoteServerOrigin(address);
  const partition = serverPartition(desktop.runtime, origin);
  const placement = await placeWindow(desktop, { main, partition });
  if (desktop.lifecycle.quitting) return;
  const window = desktop.runtime.createWindow({
    title: `Quillmoor · ${origin}`,
    bounds: windowConstructorBounds(placement),
    minimumSize: { width, height },
    partition,
  });
  desktop.remoteWindows.add(window);
  window.on("closed", () => desktop.remoteWindows.delete(window));
  if (main) bindMainWindow(desktop, window, placement);
  openNewWindowsOutside(desktop, window);
  window.page.on("navigate", (url) => !/^https?:\/\//.test(url));
  const isShown = await loadFirstPage(window, origin);
  if (main) desktop.mainWindowFrameBinding?.settled();
  else if (!isShown) throw new Error("The window was closed before the server's page was there");
}
