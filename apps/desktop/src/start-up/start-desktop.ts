import { parse } from "node:path";
import { openDesktopRuntime } from "@quillmoor/desktop-runtime/open";
import { resolveDesktopProduct } from "../product/identity.ts";
import { loadDesktop } from "./load-desktop.ts";
import { claimProfile, startUp } from "./start-up.ts";

/**
 * Runs this process as the desktop, until the person quits.
 * @param resourcesDirectory where the daemon and the workbench page lie
 */
export async function startDesktop(resourcesDirectory: string): Promise<void> {
  const product = resolveDesktopProduct(parse(process.execPath).name);
  const args = process.argv.slice(2);
  const desktop = loadDesktop(await openDesktopRuntime(product.displayName), { product, resourcesDirectory, args });
  try {
    if (!(await claimProfile(desktop))) process.exit(0);
    await startUp(desktop, args);
  } catch (error) {
    if (desktop.lifecycle.quitting) {
      console.error("The start-up was cut off:", error);
      return;
    }
    await desktop.runtime.showError("Quillmoor failed to start", failureText(error));
    process.exit(1);
  }
}

function failureText(error: unknown): string {
  return error instanceof Error ? `${error.message}\n\n${error.stack ?? ""}` : String(error);
}
