import type { Protocol } from "devtools-protocol";
import type { Session } from "./pipe-client.ts";

export type Bounds = Protocol.Browser.Bounds;

/** Where the window of a page is. */
export async function readBounds(session: Session): Promise<Bounds> {
  return (await session.parent!.send("Browser.getWindowForTarget", { targetId: session.targetId! })).bounds;
}

export async function setBounds(session: Session, bounds: Bounds): Promise<void> {
  const { windowId } = await session.parent!.send("Browser.getWindowForTarget", { targetId: session.targetId! });
  await session.parent!.send("Browser.setWindowBounds", { windowId, bounds });
}
