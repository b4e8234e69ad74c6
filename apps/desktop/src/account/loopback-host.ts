import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { createAccountRouteProxy } from "@quillmoor/workbench-server/account-route-proxy";
import { createWorkbenchStaticServer } from "@quillmoor/workbench-server/workbench-static-server";
import type { DesktopState } from "../desktop-state.ts";
import { attachDesktopAccount } from "./desktop-account.ts";

/** The origin of the workbench page. The first call makes it: with the daemon, the server of the page, and the account. */
export async function ensureLoopbackHost(desktop: DesktopState): Promise<string> {
  if (desktop.rendererOrigin !== null) return desktop.rendererOrigin;
  if (!desktop.daemonManager) throw new Error("Quillmoor Daemon is not configured");
  await desktop.daemonManager.ensureStarted();
  const server = await createWorkbenchStaticServer({
    root: rendererRoot(desktop),
    accountService: createAccountRouteProxy(() => desktop.accountAttachment?.endpoint),
  });
  try {
    const { port } = await server.listen();
    const loopbackOrigin = `http://127.0.0.1:${port}`;
    if (desktop.devLoopbackStateFile) {
      await writeFile(desktop.devLoopbackStateFile, `${JSON.stringify({ loopbackOrigin })}\n`);
    }
    const origin = desktop.devRendererOrigin ?? loopbackOrigin;
    desktop.loopbackHost = server;
    desktop.rendererOrigin = origin;
    await attachDesktopAccount(desktop, origin);
    return origin;
  } catch (error) {
    desktop.loopbackHost = null;
    desktop.rendererOrigin = null;
    await server.close().catch(() => {}); // It may never have listened.
    throw error;
  }
}

/** The directory of the workbench page. */
function rendererRoot({ packaged, resourcesDirectory }: DesktopState): string {
  return join(resourcesDirectory, packaged ? "renderer" : "workbench");
}
