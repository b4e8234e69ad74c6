import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { refusal, register } from "../bridge/register.ts";
import type { DesktopState } from "../desktop-state.ts";
import { registerAutomationRequests } from "./automation-requests.ts";
import { isMetadataKey, readBrowserMetadata, writeBrowserMetadata } from "./browser-metadata.ts";
import { clearClosedTabs } from "./closed-tabs.ts";
import { registerCopyMenuRequests } from "./copy-menu.ts";
import { changeSiteSettings } from "./permissions/site-settings.ts";

/** What the workbench page asks of the desktop for its browser. */
export function registerBrowserRequests(desktop: DesktopState): void {
  registerAutomationRequests(desktop);
  registerCopyMenuRequests(desktop);

  register(desktop, "quillmoor:browser-state-read", () => readBrowserMetadata(desktop.browserMetadata!));
  register(desktop, "quillmoor:browser-state-write", (_caller, key, value) => {
    if (!isMetadataKey(key) || typeof value !== "string") throw refusal("quillmoor:browser-state-write");
    JSON.parse(value);
    writeBrowserMetadata(desktop.browserMetadata!, key, value);
  });

  register(desktop, "quillmoor:browser-track-pointer", (_caller, guestId, trackingId, enabled) => {
    if (!isWholeNumber(guestId) || !isText(trackingId, { max: 100, empty: true }) || typeof enabled !== "boolean") {
      throw refusal("quillmoor:browser-track-pointer");
    }
    desktop.browserGuests?.trackPointer(guestId, trackingId, enabled);
  });
  register(desktop, "quillmoor:browser-site-settings", (_caller, guestId, action) => {
    if (typeof guestId !== "number" || (action !== "permissions" && action !== "clear-data")) {
      throw refusal("quillmoor:browser-site-settings");
    }
    return changeSiteSettings(desktop, guestId, action);
  });
  register(desktop, "quillmoor:browser-clear-closed-data", () => clearClosedTabs(desktop));
}
