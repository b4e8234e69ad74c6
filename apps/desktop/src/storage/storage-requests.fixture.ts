// A page and a desktop that keeps what the page saves; run as a program, they save something and wait to be killed.
import { FakeRuntime } from "@quillmoor/desktop-runtime/testing/fake-runtime";
import { DesktopState } from "../desktop-state.ts";
import { openDesktopClientStorage } from "./desktop-client-storage.ts";
import { DesktopUiPreferenceStore } from "./desktop-ui-preference-store.ts";
import { registerStorageRequests } from "./storage-requests.ts";

/**
 * Serves both as the desktop's renderer origin and as the start of the page's address, so the two
 * agree.
 */
const ORIGIN = "http://127.0.0.1:4000";

export const connectors = {
  version: 1,
  connectors: [{ id: "git", hostId: "here", server: "git", title: "Git" }],
  selections: [],
};
export const draft = { namespace: "server", name: "composer-draft", id: "1", authority: "local" };

/**
 * The store requests are registered before the page is opened. The caller gets the page's side of
 * the bridge and has to call `close` to release the database.
 */
export async function openStoragePage(directory: string) {
  const runtime = new FakeRuntime();
  const clientDatabase = openDesktopClientStorage(directory);
  const uiPreferences = new DesktopUiPreferenceStore(clientDatabase);
  const desktop = new DesktopState(runtime, { clientDatabase, uiPreferences, rendererOrigin: ORIGIN });
  registerStorageRequests(desktop);
  const page = await runtime.openPage(`${ORIGIN}/`);
  desktop.mainPage = page;
  return { page: page.side, close: () => clientDatabase.database.close() };
}

// True only when the module is run as a program, so a test that imports it gets the helpers
// without the saves.
if (import.meta.main) {
  const { page } = await openStoragePage(process.argv[2]!);
  await page.invoke("quillmoor:ui-preference-compare-and-set", "locale.override", 0, '"zh-CN"');
  await page.invoke("quillmoor:extension-data-commit", "notes", 0, 1, ["kept"]);
  await page.invoke("quillmoor:connector-configuration-save", 0, connectors);
  await page.invoke("quillmoor:client-resource-commit", draft, 0, { version: 1, savedAt: 1, value: "half a sen" });
  // Sent after the four saves have been answered, so whoever hears it may expect them to outlast a
  // kill.
  process.send!("saved");
  // Keeps the process alive until it is killed, with the database still open.
  setInterval(() => {}, 60_000);
}
