import { runAll } from "@quillmoor/worker-owner/close-all";
import type { DesktopState } from "../desktop-state.ts";
import { stopRelayStatusPolling } from "../relay/relay-status.ts";

/**
 * Stops everything that this process runs, also after a step that failed, and passes over what was never opened. Fails
 * with all failures together.
 */
export async function stopRuntime(desktop: DesktopState): Promise<void> {
  const { daemonManager, loopbackHost } = desktop;
  const failures = await runAll(closeServices(desktop));
  const servers = await Promise.allSettled([daemonManager?.shutdown(), loopbackHost?.close()]);
  failures.push(
    ...(await runAll([
      () => desktop.productStorage?.flush(),
      () => desktop.speechPreferences?.flush(),
      () => desktop.browserMetadata?.flush(),
    ])),
    ...servers.filter((server) => server.status === "rejected").map((server) => server.reason),
  );
  if (failures.length > 0) throw new AggregateError(failures, "Desktop shutdown failed");
}

/** Each step looks at the desktop when its turn comes: pages go on asking for a while. */
function* closeServices(desktop: DesktopState): Iterable<() => unknown> {
  yield () => desktop.mainWindowFrameBinding?.flush();
  yield () => stopRelayStatusPolling(desktop);
  yield () => desktop.desktopUpdates?.close();
  yield () => desktop.powerSave.close();
  yield () => desktop.servers.close();
  yield () => desktop.locale.dispose();
  yield () => desktop.speech.close();
  yield () => desktop.clientDatabase?.database.close();
  yield () => desktop.desktopProductSession?.dispose();
  for (const window of desktop.remoteWindows) yield () => window.destroy();
  // Without them, whatever a page still wants of the daemon or the desktop is refused.
  desktop.daemonManager = null;
  desktop.loopbackHost = null;
  desktop.rendererOrigin = null;
  for (const bridge of desktop.daemonBridges) yield () => bridge.close();
  const attachment = desktop.accountAttachment;
  desktop.accountAttachment = null;
  yield () => attachment?.close();
}
