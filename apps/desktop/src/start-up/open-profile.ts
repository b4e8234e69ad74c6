import { execFile } from "node:child_process";
import { join } from "node:path";
import { promisify } from "node:util";
import { receiveProductUrl, registerDesktopProtocol } from "../bridge/product-urls.ts";
import { trustedLoginCaller } from "../bridge/trusted-caller.ts";
import { createSitePermissions } from "../browser/site-permissions.ts";
import type { DesktopState } from "../desktop-state.ts";
import { activateDesktopProduct, createDesktopProduct } from "../product/desktop-product.ts";
import { openDesktopClientStorage } from "../storage/desktop-client-storage.ts";
import { DesktopUiPreferenceStore } from "../storage/desktop-ui-preference-store.ts";
import { openFilePrivateStorage } from "../storage/private-storage.ts";

const LSREGISTER =
  "/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister";

/** Opens what the profile keeps. It must be ours by now, for this may change its files. */
export async function openProfile(desktop: DesktopState): Promise<void> {
  const { userDataDirectory, runtimeDirectory } = desktop.desktopPaths!;
  desktop.browserMetadata = await openFilePrivateStorage(join(userDataDirectory, "browser-metadata"));
  desktop.sitePermissions = createSitePermissions(desktop);
  desktop.speechPreferences = await openFilePrivateStorage(join(userDataDirectory, "voice-input"));
  desktop.productStorage = await openFilePrivateStorage(join(userDataDirectory, "private-storage"));
  process.chdir(runtimeDirectory);
  desktop.clientDatabase = openDesktopClientStorage(userDataDirectory);
  desktop.uiPreferences = new DesktopUiPreferenceStore(desktop.clientDatabase);
  await registerDesktopBundle(desktop).catch((error) =>
    console.error("[quillmoor protocol] LaunchServices registration failed:", error),
  );
  await activateProduct(desktop);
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
  await promisify(execFile)(LSREGISTER, ["-f", bundle], { timeout: 5000 });
}
