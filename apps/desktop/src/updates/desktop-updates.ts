/*
 * Connects the update coordinator to the page, the tray, the installers and the system's power
 * events. Requests can be registered before the coordinator exists, and fail until
 * startDesktopUpdates has stored one on the shared desktop state. From then on actions flow from
 * the page to the coordinator, and each reported change flows back to the page and the tray.
 * Environment variables can replace the feed, and in an unpackaged run also the version and the
 * mode.
 */
import { join } from "node:path";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { register } from "../bridge/register.ts";
import type { DesktopState } from "../desktop-state.ts";
import { PREVIEW } from "../product/identity.ts";
import { refreshDesktopTrayState } from "../tray/tray-state.ts";
import { removeAbandonedCopies } from "./app-image-replacement.ts";
import { DesktopUpdateCoordinator } from "./desktop-update-coordinator.ts";
import type { DesktopUpdateAction } from "./desktop-update-state.ts";
import { runningAppImage } from "./running-app-image.ts";
import { applyStagedInstall, openExternalUrl } from "./update-installers.ts";
import { type DesktopUpdateMode, detectDesktopUpdateMode } from "./update-mode.ts";

/** The version of this build. */
const RELEASE_VERSION = "0.3.0-beta.4";

export function registerUpdateRequests(desktop: DesktopState): void {
  // Looked up at each request, because registration may come before the start.
  const updates = () => {
    if (desktop.desktopUpdates) return desktop.desktopUpdates;
    throw new Error("Desktop update service is not initialized");
  };
  register(desktop, "quillmoor:updates-get-state", () => updates().getState());
  register(desktop, "quillmoor:updates-invoke", (_caller, action) => {
    const coordinator = updates();
    // Only the outer shape is checked. The cast proves nothing about the type or the values beside
    // it.
    if (!isRecord(action)) throw new TypeError("Invalid desktop update action");
    return coordinator.invoke(action as unknown as DesktopUpdateAction);
  });
}

/** Begins to look for releases, as far as this installation can take them. */
export async function startDesktopUpdates(desktop: DesktopState): Promise<void> {
  const { platform, packaged, runtime } = desktop;
  // A variable that is unset or holds nothing but blanks becomes null, which means no override.
  const feedOrigin = process.env.QUILLMOOR_UPDATE_FEED_ORIGIN?.trim() || null;
  const feed = feedOrigin === null ? {} : { releasesOrigin: feedOrigin, allowHttpLoopback: true };
  // A platform other than win32 and linux counts as darwin. With a simulated version of "1.0.0" an
  // unpackaged run reports 1.0.0, a packaged one still RELEASE_VERSION.
  const coordinator = new DesktopUpdateCoordinator({
    ...feed,
    ...(await updateMode(desktop, feedOrigin)),
    platform: platform === "win32" || platform === "linux" ? platform : "darwin",
    currentVersion: (!packaged && process.env.QUILLMOOR_SIMULATE_APP_VERSION?.trim()) || RELEASE_VERSION,
    updatesDirectory: join(desktop.desktopPaths!.userDataDirectory, "updates"),
    openExternalUrl: (url) => openExternalUrl(desktop, url, feed),
    applyStagedInstall: (staged) => applyStagedInstall(desktop, staged),
    onChange(state) {
      desktop.mainPage?.send("quillmoor:updates-state-changed", state);
      refreshDesktopTrayState(desktop);
    },
  });
  // Stored before initialize is awaited, so the page can already reach the coordinator meanwhile.
  desktop.desktopUpdates = coordinator;
  const appImage = runningAppImage();
  // Not awaited: the start doesn't wait for the clearing up.
  if (appImage !== null) void removeAbandonedCopies(appImage);
  await coordinator.initialize();
  // Subscribed after initialize, so waking up can't reach a coordinator that is still being set
  // up.
  runtime.power.on("resume", () => coordinator.notifySystemResume());
}

async function updateMode(desktop: DesktopState, feedOriginOverride: string | null): Promise<DesktopUpdateMode> {
  const { platform, packaged, product, devWorktreeLabel } = desktop;
  // Any value but "in-place" is ignored, and the mode is detected as usual.
  if (!packaged && process.env.QUILLMOOR_SIMULATE_UPDATE_MODE === "in-place") {
    return { mode: "in-place", disabledReason: null };
  }
  return detectDesktopUpdateMode({
    platform,
    isPackaged: packaged,
    isPreviewProduct: product.applicationId === PREVIEW.applicationId,
    devWorktreeLabel,
    execPath: process.execPath,
    appImagePath: runningAppImage(),
    feedOriginOverride,
  });
}
