import type { DesktopState } from "../desktop-state.ts";
import { reconcileRelaySleepBlocker } from "../relay/relay-sleep.ts";
import type { DesktopTrayState } from "./tray-menu.ts";
import { isLoginItemSupported, readMenuBarOnly, readOpenAtLogin } from "./tray-settings.ts";

/** Shows in the tray, if there is one, what is true now. */
export function refreshDesktopTrayState(desktop: DesktopState): void {
  desktop.tray?.setState(buildDesktopTrayState(desktop));
}

/** Applies the sleep protection on the way, so that the tray shows no blocker that is due to end. */
export function buildDesktopTrayState(desktop: DesktopState): DesktopTrayState {
  const protection = reconcileRelaySleepBlocker(desktop);
  const update = offeredUpdate(desktop);
  return {
    ...(update && { update }),
    ...(desktop.daemonManager && {
      relay: {
        status: relayStatus(desktop),
        activeWatchers: desktop.relayActiveWatchers,
        ...protection,
      },
      ...(desktop.hubMachinesActiveCount > 0 && {
        cloudHubMachines: { connectedCount: desktop.hubMachinesConnectedCount },
      }),
      activeTaskCount: desktop.powerSave.activeCount,
      taskKeepAwakeActive: desktop.powerSave.isBlocking,
    }),
    ...(isLoginItemSupported(desktop) && { openAtLogin: readOpenAtLogin(desktop) }),
    ...(desktop.runtime.mac && { menuBarOnly: readMenuBarOnly(desktop) }),
  };
}

function relayStatus({ relayEnrolledState, relayConnectedState }: DesktopState) {
  if (!relayEnrolledState) return "disabled";
  return relayConnectedState ? "online" : "connecting";
}

/** A release that waits for the person, unless it was dismissed. */
function offeredUpdate({ desktopUpdates }: DesktopState): DesktopTrayState["update"] {
  if (!desktopUpdates) return undefined;
  const { phase, available, dismissedVersion } = desktopUpdates.getState();
  if ((phase !== "available" && phase !== "ready") || !available || available.version === dismissedVersion) {
    return undefined;
  }
  return { phase, version: available.version };
}
