import type { ChildProcess } from "node:child_process";
import { type ReleaseAddressRule, releaseUrl } from "@quillmoor/app-host-protocol/release-channel";
import { startDetached } from "@quillmoor/daemon-ipc/start-detached";
import type { DesktopState } from "../desktop-state.ts";
import { AppImageReplacement } from "./app-image-replacement.ts";
import type { StagedDesktopUpdate } from "./desktop-update-state.ts";
import { stageMacSquirrelLoopbackUpdate } from "./mac-update-feed.ts";
import { verifyStagedFile } from "./release-file.ts";
import { runningAppImage } from "./running-app-image.ts";

/** How long the next version may take to ask for the profile. */
const STARTING_MS = 30_000;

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
    return stopAndHandOver(desktop, {
      prepare: () => stageMacSquirrelLoopbackUpdate(mac.updater, staged),
      handOver() {
        desktop.allowNativeQuitForUpdate = true;
        // The call itself never fails.
        mac.updater.on("error", (error) => endAfterFailure(desktop, error));
        mac.updater.quitAndInstall();
      },
    });
  }
  if (desktop.platform === "linux") {
    const appImage = runningAppImage();
    if (appImage === null) throw new Error("APPIMAGE path is unavailable for in-place replacement");
    const replacement = new AppImageReplacement(staged, appImage);
    return stopAndHandOver(desktop, {
      prepare: () => replacement.prepare(),
      async handOver() {
        await replacement.replace(() => startNextVersion(desktop, appImage));
        process.exit(0);
      },
      discard: replacement.discard,
    });
  }
  return stopAndHandOver(desktop, {
    async handOver() {
      // Once more: the person may have taken any time to answer.
      await verifyStagedFile(staged.filePath, staged);
      const refusal = await desktop.runtime.openFile(staged.filePath);
      if (refusal !== "") await spawnDetachedExecutable(desktop, staged.filePath, ["--updated"]);
      process.exit(0);
    },
  });
}

/** Opens an update's address in the person's browser. */
export async function openExternalUrl(
  desktop: Pick<DesktopState, "runtime">,
  address: string,
  rule: ReleaseAddressRule,
): Promise<void> {
  const url = releaseUrl(new URL(address).href, rule);
  if (!url || (url.protocol === "http:" && url.hostname === "[::1]")) {
    throw new Error("Refusing to open non-HTTPS update URL");
  }
  await desktop.runtime.openUrl(url.href);
}

interface Installer {
  /** What has to succeed while the desktop still works. */
  prepare?(): Promise<void>;
  handOver(): unknown;
  /** Removes what was prepared, however the install has ended. */
  discard?(): void;
}

async function stopAndHandOver(
  desktop: DesktopState,
  { prepare, handOver, discard }: Installer,
): Promise<"installed" | "cancelled"> {
  let stopping = false;
  const beforeStop = async () => {
    await prepare?.();
    stopping = true;
  };
  try {
    return await desktop.lifecycle.confirmAndStopForUpdate(handOver, { beforeStop }).finally(discard);
  } catch (error) {
    if (!stopping) throw error;
    return endAfterFailure(desktop, error as Error);
  }
}

/** Nothing is left of the desktop but this process, which keeps its profile from the next one. */
async function endAfterFailure(desktop: DesktopState, error: Error): Promise<never> {
  console.error("[quillmoor updates]", error);
  // Whoever starts the desktop again needs the profile more than the message does.
  desktop.runtime.on("secondLaunch", () => process.exit(1));
  try {
    await desktop.runtime.showError("Quillmoor failed to update", error.message);
  } finally {
    process.exit(1);
  }
}

/** Done when the new program asks for our profile, which it gets at the end of this process. Fails when it can't run. */
async function startNextVersion(desktop: DesktopState, appImage: string): Promise<void> {
  const mark = `--replaces=${process.pid}`;
  const next = await spawnDetachedExecutable(desktop, appImage, [...profileSwitches(desktop), mark]);
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  next.once("exit", (code, signal) => {
    if (code === 0) resolve();
    else reject(new Error(`The new version has ended with ${signal ?? `code ${code}`}`));
  });
  desktop.runtime.on("secondLaunch", (args) => {
    // The person, whose window has gone, may have started the old program again.
    if (args.includes(mark)) resolve();
    return false;
  });
  const patience = setTimeout(resolve, STARTING_MS);
  await promise.finally(() => clearTimeout(patience));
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
): Promise<ChildProcess> {
  const { QUILLMOOR_RUN_AS_SCRIPT: _, QUILLMOOR_HOME = "", ...environment } = process.env;
  const home = QUILLMOOR_HOME.trim() === "" ? {} : { QUILLMOOR_HOME: directoryPlan.productHomeDirectory };
  return startDetached(program, args, { env: { ...environment, ...home } });
}
