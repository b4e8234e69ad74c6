import { constants } from "node:fs";
import { chmod, copyFile, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { type ReleaseAddressRule, releaseUrl } from "@quillmoor/app-host-protocol/release-channel";
import { startDetached } from "@quillmoor/daemon-ipc/start-detached";
import { syncDirectory, syncFile } from "@quillmoor/private-files/private-files";
import type { DesktopState } from "../desktop-state.ts";
import type { StagedDesktopUpdate } from "./desktop-update-state.ts";
import { stageMacSquirrelLoopbackUpdate } from "./mac-update-feed.ts";
import { runningAppImage } from "./running-app-image.ts";

/**
 * Asks the person, stops the desktop, and hands over to whatever installs the update; the process then ends. Fails only
 * while the desktop still works.
 */
export async function applyStagedInstall(
  desktop: DesktopState,
  staged: StagedDesktopUpdate,
): Promise<"installed" | "cancelled"> {
  const { mac } = desktop.runtime;
  if (mac) {
    const quitAndInstall = () => {
      desktop.allowNativeQuitForUpdate = true;
      mac.updater.quitAndInstall();
    };
    return stopAndHandOver(desktop, quitAndInstall, () => stageMacSquirrelLoopbackUpdate(mac.updater, staged));
  }
  if (desktop.platform === "linux") {
    const appImage = runningAppImage();
    if (appImage === null) throw new Error("APPIMAGE path is unavailable for in-place replacement");
    return stopAndHandOver(desktop, async () => {
      await applyLinuxAppImageReplacement(staged.filePath, appImage);
      await spawnDetachedExecutable(desktop, appImage, profileSwitches(desktop));
      process.exit(0);
    });
  }
  return stopAndHandOver(desktop, async () => {
    const refusal = await desktop.runtime.openFile(staged.filePath);
    if (refusal !== "") await spawnDetachedExecutable(desktop, staged.filePath, ["--updated"]);
    process.exit(0);
  });
}

/** Opens an update's address in the person's browser. */
export async function openExternalUrl(desktop: DesktopState, address: string, rule: ReleaseAddressRule): Promise<void> {
  const url = releaseUrl(new URL(address).href, rule);
  if (!url || (url.protocol === "http:" && url.hostname === "[::1]")) {
    throw new Error("Refusing to open non-HTTPS update URL");
  }
  await desktop.runtime.openUrl(url.href);
}

/** @param prepare what has to succeed while the desktop still works */
async function stopAndHandOver(
  desktop: DesktopState,
  handOver: () => unknown,
  prepare: () => Promise<void> = async () => {},
): Promise<"installed" | "cancelled"> {
  let stopping = false;
  const beforeStop = async () => {
    await prepare();
    stopping = true;
  };
  try {
    return await desktop.lifecycle.confirmAndStopForUpdate(handOver, { beforeStop });
  } catch (error) {
    if (!stopping) throw error;
    return endAfterFailure(desktop, error as Error);
  }
}

/** Nothing is left of the desktop but this process, which keeps its profile from the next one. */
async function endAfterFailure(desktop: DesktopState, error: Error): Promise<never> {
  console.error("[quillmoor updates]", error);
  try {
    await desktop.runtime.showError("Quillmoor failed to update", error.message);
  } finally {
    process.exit(1);
  }
}

/** After a power cut at any moment, the whole old program is there or the whole new one. */
async function applyLinuxAppImageReplacement(stagedFilePath: string, target: string): Promise<void> {
  const temporary = `${target}.quillmoor-update-${process.pid}`;
  try {
    await rm(temporary, { force: true });
    await copyFile(stagedFilePath, temporary, constants.COPYFILE_EXCL);
    await chmod(temporary, 0o755);
    syncFile(temporary);
    await rename(temporary, target);
    syncDirectory(dirname(target));
  } finally {
    await rm(temporary, { force: true });
  }
}

/** The new program is to open what this one had open. Our working directory is no longer that of the launch. */
function profileSwitches({ directoryPlan, thinServer }: DesktopState): string[] {
  return [
    // Migration is refused exactly when the launch has named its profile.
    ...(directoryPlan.migrationAllowed ? [] : [`--user-data-dir=${directoryPlan.userDataDirectory}`]),
    ...(thinServer ? [`--server-url=${thinServer}`] : []),
  ];
}

async function spawnDetachedExecutable(
  { directoryPlan }: DesktopState,
  program: string,
  args: string[],
): Promise<void> {
  const { QUILLMOOR_RUN_AS_SCRIPT: _, QUILLMOOR_HOME = "", ...environment } = process.env;
  const home = QUILLMOOR_HOME.trim() === "" ? {} : { QUILLMOOR_HOME: directoryPlan.productHomeDirectory };
  await startDetached(program, args, { env: { ...environment, ...home } });
}
