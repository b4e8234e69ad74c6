import type { Protocol } from "devtools-protocol";
import type { Session } from "../engine/pipe-client.ts";
import type { EnginePage } from "../page/page.ts";

export type Bounds = Protocol.Browser.Bounds;

/** Where the window of a page is. */
export async function readBounds(page: EnginePage): Promise<Bounds> {
  return (await findWindow(page)).bounds;
}

export async function setBounds(page: EnginePage, bounds: Bounds): Promise<void> {
  const { windowId } = await findWindow(page);
  const { parent: browser } = await openSession(page);
  await browser!.send("Browser.setWindowBounds", { windowId, bounds });
}

async function findWindow(page: EnginePage): Promise<Protocol.Browser.GetWindowForTargetResponse> {
  const { parent: browser, targetId } = await openSession(page);
  return browser!.send("Browser.getWindowForTarget", { targetId: targetId! });
}

/** An engine that is asked about the window of a page that is closing may crash. */
async function openSession(page: EnginePage): Promise<Session> {
  const session = await page.session;
  if (page.destroyed || page.closing) throw new Error("The page is closing");
  return session;
}
