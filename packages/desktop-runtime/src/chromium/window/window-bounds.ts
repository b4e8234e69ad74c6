import type { Protocol } from "devtools-protocol";
import type { Session } from "../engine/pipe-client.ts";
import type { EnginePage } from "../page/page.ts";

export type Bounds = Protocol.Browser.Bounds;

/** The engine's names for the windows of its pages. */
const windowIds = new WeakMap<Session, number>();

/** Where the window of a page is. */
export async function readBounds(page: EnginePage): Promise<Bounds> {
  const { browser, windowId } = await findWindow(page);
  return (await browser.send("Browser.getWindowBounds", { windowId })).bounds;
}

export async function setBounds(page: EnginePage, bounds: Bounds): Promise<void> {
  const { browser, windowId } = await findWindow(page);
  await browser.send("Browser.setWindowBounds", { windowId, bounds });
}

async function findWindow(page: EnginePage): Promise<{ browser: Session; windowId: number }> {
  const session = await page.session;
  assertOpen(page);
  const browser = session.parent!;
  // Asked once, while the page is new: nothing tells that it is about to close itself.
  const windowId = windowIds.get(session) ?? (await askForWindow(browser, session.targetId!));
  windowIds.set(session, windowId);
  assertOpen(page);
  return { browser, windowId };
}

async function askForWindow(browser: Session, targetId: string): Promise<number> {
  return (await browser.send("Browser.getWindowForTarget", { targetId })).windowId;
}

/** An engine that is asked about the window of a page that is closing may crash. */
function assertOpen(page: EnginePage): void {
  if (page.destroyed || page.closing) throw new Error("The page is closing");
}
