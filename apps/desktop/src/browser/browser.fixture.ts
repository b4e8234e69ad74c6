import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { FakePage } from "@quillmoor/desktop-runtime/testing/fake-page";
import { openFilePrivateStorage } from "../storage/private-storage.ts";
import { openWorkbench } from "../testing/open-workbench.ts";
import { installBrowserGuests } from "./browser-guests.ts";
import { registerBrowserRequests } from "./browser-requests.ts";
import { createSitePermissions } from "./permissions/ask-person.ts";

export const SITE = "https://shop.example/";

/** A workbench page that can show tabs. `bridge` is its `quillmoorDesktop`. */
export async function openBrowser(context: TestContext) {
  const { desktop, runtime, page } = await openWorkbench(context);
  const directory = mkdtempSync(join(tmpdir(), "quillmoor-browser-"));
  const storage = await openFilePrivateStorage(directory);
  context.after(async () => {
    await storage.flush();
    rmSync(directory, { recursive: true });
  });
  desktop.browserMetadata = storage;
  desktop.sitePermissions = createSitePermissions(desktop);
  const guests = installBrowserGuests(page, desktop.sitePermissions);
  desktop.browserGuests = guests;
  registerBrowserRequests(desktop);
  return {
    desktop,
    runtime,
    page,
    storage,
    guests,
    // biome-ignore lint/suspicious/noExplicitAny: The page's scripts aren't typed.
    bridge: page.global<any>("quillmoorDesktop"),
    openTab: (storageId = "browser-1", src = SITE): Promise<FakePage> =>
      page.addGuest({ partition: `persist:quillmoor-browser:${storageId}`, src }),
  };
}
