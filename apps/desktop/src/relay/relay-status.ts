import { isRecord } from "@quillmoor/encoding/value-rules";
import type { DesktopState } from "../desktop-state.ts";
import { refreshDesktopTrayState } from "../tray/tray-state.ts";
import { reconcileRelaySleepBlocker } from "./relay-sleep.ts";

const POLL_MS = 10_000;

/** The first poll is also what starts the daemon, or finds it. */
export function startRelayStatusPolling(desktop: DesktopState): void {
  const { power } = desktop.runtime;
  power.on("sourceChange", () => {
    reconcileRelaySleepBlocker(desktop);
    refreshDesktopTrayState(desktop);
  });
  const poll = () => void pollLocalRelayStatus(desktop);
  power.on("resume", poll);
  poll();
  desktop.relayStatusPollTimer = setInterval(poll, POLL_MS).unref();
}

export function stopRelayStatusPolling(
  desktop: Pick<DesktopState, "relayStatusPollTimer" | "relaySleepBlocker">,
): void {
  clearInterval(desktop.relayStatusPollTimer ?? undefined);
  desktop.relaySleepBlocker.release();
}

/** Asks the daemon how remote control stands, unless that is being asked already. Never fails. */
export async function pollLocalRelayStatus(desktop: DesktopState): Promise<void> {
  const { daemonManager, lifecycle } = desktop;
  if (desktop.relayStatusPollInFlight || lifecycle.quitting || !daemonManager) return;
  desktop.relayStatusPollInFlight = true;
  try {
    enrichRelayStatusWithSleepState(desktop, await daemonManager.requestRelay("status", { localOnly: true }));
  } catch {
    // What was known stays, and the next poll starts the daemon if it is gone.
  } finally {
    desktop.relayStatusPollInFlight = false;
  }
}

/** Keeps what the daemon says of remote control, and adds what the desktop knows of the machine's sleep. */
export function enrichRelayStatusWithSleepState(desktop: DesktopState, result: unknown): unknown {
  if (!isRecord(result)) return result;
  const { enrolled, connected, hubClaimed } = result;
  if (typeof enrolled === "boolean") desktop.relayEnrolledState = enrolled;
  if (typeof connected === "boolean") desktop.relayConnectedState = connected;
  for (const [state, count] of [
    ["relayActiveWatchers", result.activeWatchers],
    ["hubMachinesActiveCount", result.hubMachinesActiveCount],
    ["hubMachinesConnectedCount", result.hubMachinesConnectedCount],
  ] as const) {
    if (Number.isFinite(count)) desktop[state] = Math.max(0, Math.floor(count as number));
  }
  if (!desktop.relayEnrolledState) {
    desktop.relayConnectedState = false;
    desktop.relayActiveWatchers = 0;
  }
  const protection = reconcileRelaySleepBlocker(desktop);
  refreshDesktopTrayState(desktop);
  return { ...result, ...(typeof hubClaimed === "boolean" && { portalClaimed: hubClaimed }), ...protection };
}
