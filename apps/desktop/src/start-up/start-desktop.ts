import { parse } from "node:path";
import { openDesktopRuntime } from "@quillmoor/desktop-runtime/open";
import { resolveDesktopProduct } from "../product/identity.ts";
import { loadDesktop } from "./load-desktop.ts";
import { claimProfile, showFailedStart, startUp } from "./start-up.ts";

/**
 * Runs this process as the desktop, until the person quits: first the runtime, then the state and all that listens, then
 * the profile, on which `startUp` opens the stores, the daemon, the window and the tray. Gives the origin of its page once
 * that is there, or null when it has none.
 * @param resourcesDirectory where the daemon and the workbench page lie
 */
export async function startDesktop(resourcesDirectory: string, args: readonly string[]): Promise<string | null> {
  const product = resolveDesktopProduct(parse(process.execPath).name);
  const desktop = loadDesktop(await openDesktopRuntime(product.displayName), { product, resourcesDirectory, args });
  try {
    if (!(await claimProfile(desktop))) {
      console.log("Quillmoor is open already.");
      process.exit(0);
    }
    await startUp(desktop, args);
    return desktop.rendererOrigin;
  } catch (error) {
    if (desktop.lifecycle.quitting) {
      console.error(`The start-up was cut off: ${(error as Error).message}`);
      return null;
    }
    await showFailedStart(desktop, error);
    process.exit(1);
  }
}
