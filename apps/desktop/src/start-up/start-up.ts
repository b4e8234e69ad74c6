import { remoteServerOrigin } from "@quillmoor/app-host-protocol/remote-server";
import { QuillmoorDaemonClientManager } from "@quillmoor/daemon-ipc/daemon-client-manager";
import { WRITING_REFUSALS, writingFailure } from "@quillmoor/private-files/writing-failure";
import { SqliteLifecycleError } from "@quillmoor/sqlite-node/errors";
import { openDesktopSettings, receiveProductUrl } from "../bridge/product-urls.ts";
import type { DesktopState } from "../desktop-state.ts";
import { handleQuitRequests } from "../lifecycle/create-lifecycle.ts";
import { applyStoredLocale } from "../locales/desktop-locale.ts";
import { instanceEndpoint, prepareDesktopDirectories } from "../profile/prepare-directories.ts";
import { startRelayStatusPolling } from "../relay/relay-status.ts";
import { explainStorageFailure } from "../storage/desktop-client-storage.ts";
import { createDesktopTray } from "../tray/desktop-tray.ts";
import { startDesktopUpdates } from "../updates/desktop-updates.ts";
import { setMainPagePermissions } from "../windows/main-page-permissions.ts";
import { daemonOptions } from "./daemon-options.ts";
import { PROFILE_STEPS } from "./open-profile.ts";

/**
 * Makes the profile this desktop's own. False when another desktop has it, which then got our arguments; no store has
 * been touched by then.
 */
export async function claimProfile(desktop: DesktopState): Promise<boolean> {
  const { paths, status, diagnostic } = await prepareDesktopDirectories(desktop.directoryPlan);
  if (diagnostic) console.warn(`[quillmoor directories] ${diagnostic}`);
  desktop.desktopPaths = paths;
  // Before the profile is ours: the next launch may come at any moment from then on.
  followApplication(desktop);
  if (!(await desktop.runtime.takeProfile(paths.userDataDirectory, instanceEndpoint(paths)))) return false;
  if (status === "legacy-active") {
    throw new Error(
      "The legacy Quillmoor runtime is still active. Quit the existing application and retry the upgrade.",
    );
  }
  return true;
}

/** Opens everything up to the main window. Whoever quits meanwhile ends this too, and quietly. */
export async function startUp(desktop: DesktopState, args: readonly string[]): Promise<void> {
  for (const step of [
    ...PROFILE_STEPS,
    () => openLinks(desktop, args),
    openDaemon,
    applyStoredLocale,
    startDesktopUpdates,
    openTray,
    setMainPagePermissions,
    () => desktop.lifecycle.showFirstWindow(),
  ]) {
    if (desktop.lifecycle.quitting) return;
    await step(desktop);
  }
}

/**
 * Done when the person has read why the start has failed. Until then no other launch gets a window from this desktop,
 * which would end with it; it waits for the profile.
 */
export async function showFailedStart(
  { lifecycle, runtime, directoryPlan }: Pick<DesktopState, "lifecycle" | "runtime" | "directoryPlan">,
  error: unknown,
): Promise<void> {
  lifecycle.giveUp();
  await runtime.showError("Quillmoor failed to start", reasonOf(error, directoryPlan.userDataDirectory));
}

function reasonOf(error: unknown, profile: string): string {
  if (!(error instanceof Error)) return String(error);
  const { code = "", path, message, stack = "" } = error as NodeJS.ErrnoException;
  // On a full disk, what fails first says little about it, and the daemon's log stays empty.
  const codes = [code, writingFailure(profile)];
  if (codes.includes("ENOSPC") || codes.includes("EDQUOT")) return `There is no space left on the disk of ${profile}.`;
  if (path !== undefined && error instanceof SqliteLifecycleError) return explainStorageFailure(path, error);
  if (path !== undefined && code in WRITING_REFUSALS) return `Quillmoor can't open ${path}: ${WRITING_REFUSALS[code]}.`;
  return isOfSystem(error) ? message : `${message}\n\n${stack}`;
}

/** Whether the system has refused something. Where in our code that was tells nobody anything. */
function isOfSystem({ code = "", cause }: NodeJS.ErrnoException): boolean {
  return /^(NO_|E)[A-Z]+$/.test(code) || (cause instanceof Error && isOfSystem(cause));
}

function followApplication(desktop: DesktopState): void {
  const { runtime, lifecycle } = desktop;
  const show = () =>
    void lifecycle.show().catch((error) => console.error("[quillmoor window] The main window can't be shown:", error));
  runtime.on("secondLaunch", (args) => {
    if (lifecycle.quitting) return true;
    const link = args.find(isLink);
    if (link === undefined) show();
    else receiveProductUrl(desktop, link);
    return false;
  });
  runtime.mac?.on("activate", show);
  handleQuitRequests(desktop);
}

async function openLinks(desktop: DesktopState, args: readonly string[]): Promise<void> {
  if (desktop.devWorktreeLabel) desktop.runtime.mac?.dock.badge(desktop.devWorktreeLabel.slice(0, 18));
  for (const link of args.filter(isLink)) receiveProductUrl(desktop, link);
  // The desktop may have been started for a link alone, and be done with it.
  if (await desktop.startupCallbackFlight) await desktop.lifecycle.requestQuit("app");
}

/** Begins the start of the daemon as well, which goes on while the rest opens. */
async function openDaemon(desktop: DesktopState): Promise<void> {
  if (desktop.thinServer) {
    remoteServerOrigin(desktop.thinServer);
    return;
  }
  desktop.daemonManager = await QuillmoorDaemonClientManager.open(await daemonOptions(desktop));
  startRelayStatusPolling(desktop);
}

function openTray(desktop: DesktopState): void {
  desktop.tray = createDesktopTray(desktop, (section) => openDesktopSettings(desktop, section));
}

function isLink(argument: string): boolean {
  return argument.startsWith("quillmoor://");
}
