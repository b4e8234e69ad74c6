import type { DesktopState } from "../desktop-state.ts";
import { readChoice } from "../storage/stored-choice.ts";

const MODE_KEY = "relay-sleep-protection-mode";

/** When the machine stays awake for those who reach it from afar. */
export const SLEEP_PROTECTION_MODES = ["ac", "always", "off"] as const;

export type SleepProtectionMode = (typeof SLEEP_PROTECTION_MODES)[number];

interface SleepProtection {
  readonly sleepProtectionMode: SleepProtectionMode;
  readonly sleepBlockerActive: boolean;
  readonly onBattery: boolean;
}

/** Whether somebody may need this machine from afar: through remote control, or as a compute machine. */
export function isRelayUplink(desktop: Pick<DesktopState, "relayEnrolledState" | "hubMachinesActiveCount">): boolean {
  return desktop.relayEnrolledState || desktop.hubMachinesActiveCount > 0;
}

export function writeRelaySleepProtectionMode(
  desktop: Pick<DesktopState, "productStorage">,
  mode: SleepProtectionMode,
): void {
  desktop.productStorage!.write(MODE_KEY, mode);
}

/** Applies the mode to what is true now. It must never refresh the tray, whose state is built with its help. */
export function reconcileRelaySleepBlocker(desktop: DesktopState): SleepProtection {
  const { lifecycle, productStorage, relaySleepBlocker, runtime } = desktop;
  const sleepProtectionMode = readChoice(productStorage, MODE_KEY, SLEEP_PROTECTION_MODES);
  const onBattery = runtime.power.onBattery();
  const allowed = sleepProtectionMode === "always" || (sleepProtectionMode === "ac" && !onBattery);
  if (allowed && isRelayUplink(desktop) && !lifecycle.quitting) relaySleepBlocker.hold();
  else relaySleepBlocker.release();
  return { sleepProtectionMode, sleepBlockerActive: relaySleepBlocker.held, onBattery };
}
