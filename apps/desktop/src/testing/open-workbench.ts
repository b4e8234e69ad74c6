/*
 * Opens a desktop, loads its renderer origin in a page that runs the desktop's own bridge script,
 * and makes that page and its window the main ones before a test gets them.
 */
import type { TestContext } from "node:test";
import { desktopBridgeScript } from "../bridge/bridge-script.ts";
import { openDesktop, type TestDesktopOptions } from "./open-desktop.ts";

/** A desktop whose workbench page has its real bridge. */
export async function openWorkbench(context: TestContext, options: TestDesktopOptions = {}) {
  const opened = await openDesktop(context, options);
  const { desktop, runtime } = opened;
  const page = await runtime.openPage(`${desktop.rendererOrigin}/`, { bridgeScript: desktopBridgeScript(desktop) });
  Object.assign(desktop, { mainPage: page, mainWindow: page.window });
  return { desktop, runtime, page };
}
