import { execFile } from "node:child_process";
import { join } from "node:path";
import { promisify } from "node:util";
import { receiveProductUrl, registerDesktopProtocol } from "../bridge/product-urls.ts";
import { trustedLoginCaller } from "../bridge/trusted-caller.ts";
import { createSitePermissions } from "../browser/permissions/ask-person.ts";
import type { DesktopState } from "../desktop-state.ts";
import { activateDesktopProduct, createDesktopProduct } from "../product/desktop-product.ts";
import { openDesktopClientStorage } from "../storage/desktop-client-storage.ts";
import { DesktopUiPreferenceStore } from "../storage/desktop-ui-preference-store.ts";
import { openFilePrivateStorage } from "../storage/private-storage.ts";

const LSREGISTER =
  "/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister";

/** Opens what the profile keeps, in this order. It must be ours by now, for this may change its files. */
export const PROFILE_STEPS: readonly ((desktop: DesktopState) => unknown)[] = [
  openPrivateStorages,
  leaveLaunchDirectory,
  openClientDatabase,
  registerDesktopBundle,
  activateProduct,
];

async function openPrivateStorages(desktop: DesktopState): Promise<void> {
  const open = (name: string) => openFilePrivateStorage(join(desktop.desktopPaths!.userDataDirectory, name));
  desktop.browserMetadata = await open("browser-metadata");
  desktop.speechPreferences = await open("voice-input");
  desktop.productStorage = await open("private-storage");
  desktop.sitePermissions = createSitePermissions(desktop);
}

/** A running program keeps its working directory from being unmounted, and on Windows from being removed. */
function leaveLaunchDirectory({ desktopPaths }: DesktopState): void {
  process.chdir(desktopPaths!.runtimeDirectory);
}

function openClientDatabase(desktop: DesktopState): void {
  desktop.clientDatabase = openDesktopClientStorage(desktop.desktopPaths!.userDataDirectory);
  desktop.uiPreferences = new DesktopUiPreferenceStore(desktop.clientDatabase);
}

async function activateProduct(desktop: DesktopState): Promise<void> {
  const { runtime, lifecycle } = desktop;
  desktop.desktopProductSession = await activateDesktopProduct(
    createDesktopProduct,
    {
      userDataDirectory: desktop.desktopPaths!.userDataDirectory,
      privateStorage: desktop.productStorage!,
      openExternal: (url) => runtime.openUrl(url),
      showWindow: () => lifecycle.show(),
      registerProtocol: () => registerDesktopProtocol(desktop),
    },
    runtime.bridge,
    (caller) => trustedLoginCaller(desktop, caller),
  );
  desktop.desktopProductReady = true;
  for (const url of desktop.pendingProductUrls.splice(0)) receiveProductUrl(desktop, url);
}

/** macOS otherwise learns of a moved application, and of its links, only some time later. */
async function registerDesktopBundle({ packaged, platform }: DesktopState): Promise<void> {
  if (platform !== "darwin" || !packaged) return;
  const bundle = join(process.execPath, "../../..");
  try {
    await promisify(execFile)(LSREGISTER, ["-f", bundle], { timeout: 5000 });
  } catch (error) {
    console.error("[quillmoor protocol] LaunchServices registration failed:", error);
  }
}
