import { setTimeout as pause } from "node:timers/promises";
import type { DesktopState } from "../desktop-state.ts";
import { openRemoteWindow } from "../servers/remote-window.ts";

const HUMAN_COOKIE = "qm_human";

/**
 * Makes the desktop the host of the account service's windows, and gives the workbench page on the origin the cookies
 * that prove it. The last attachment stays in force until then.
 */
export async function attachDesktopAccount(desktop: DesktopState, origin: string): Promise<void> {
  if (!desktop.daemonManager) throw new Error("Quillmoor Daemon is not configured");
  const attachment = await desktop.daemonManager.attachAccount(origin, (server) => openRemoteWindow(desktop, server));
  const { browserProof, sessionToken } = attachment;
  try {
    const cookie = { url: origin, httpOnly: true };
    const partition = desktop.runtime.partition();
    await partition.setCookie({ ...cookie, name: "qm_desktop_owner", value: browserProof, sameSite: "strict" });
    await partition.setCookie({ ...cookie, name: HUMAN_COOKIE, value: sessionToken, sameSite: "lax" });
  } catch (error) {
    attachment.close();
    throw error;
  }
  desktop.accountAttachment?.close();
  desktop.accountAttachment = attachment;
  attachment.subscribeClose(() => {
    if (desktop.accountAttachment !== attachment) return;
    desktop.accountAttachment = null;
    void reattachDesktopAccount(desktop, origin);
  });
}

/**
 * The session of the person at the workbench page, for the daemon. None without an attachment: the cookie of the last one
 * stays, and a page that came back with it would find nobody signed in.
 */
export async function readHumanSession(desktop: DesktopState): Promise<string | undefined> {
  const { runtime, rendererOrigin, accountAttachment } = desktop;
  if (rendererOrigin === null || accountAttachment === null) return undefined;
  const cookies = await runtime.partition().cookies(rendererOrigin);
  const sessions = cookies.filter(({ name }) => name === HUMAN_COOKIE);
  return sessions.length === 1 ? sessions[0]?.value : undefined;
}

/** Tries until a daemon is there again, or nobody needs one. */
async function reattachDesktopAccount(desktop: DesktopState, origin: string): Promise<void> {
  const isWanted = () =>
    !desktop.lifecycle.quitting && desktop.rendererOrigin === origin && desktop.accountAttachment === null;
  for (let attempt = 0; isWanted(); attempt++) {
    await pause(Math.min(5000, 250 * 2 ** attempt), undefined, { ref: false });
    if (!isWanted()) return;
    try {
      // An attachment that ends at once begins the next round itself.
      return await attachDesktopAccount(desktop, origin);
    } catch (error) {
      console.error("[quillmoor account] reattach failed", error instanceof Error ? error.message : String(error));
    }
  }
}
