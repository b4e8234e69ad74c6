import type { PermissionAsk } from "@quillmoor/desktop-runtime/contract/partition";
import type { DesktopState } from "../desktop-state.ts";

/** The workbench page may copy, fill the screen and listen. Nobody else may do anything. */
export function setMainPagePermissions(desktop: DesktopState): void {
  const allows = ({ page, url, permission, mediaTypes = [] }: PermissionAsk) => {
    const { mainPage, rendererOrigin } = desktop;
    if (page !== mainPage || rendererOrigin === null || !url.startsWith(`${rendererOrigin}/`)) return false;
    if (permission === "media") return mediaTypes.length > 0 && mediaTypes.every((type) => type === "audio");
    return permission === "clipboard-sanitized-write" || permission === "fullscreen";
  };
  desktop.runtime.partition().setPermissions({ request: allows, check: allows });
}
