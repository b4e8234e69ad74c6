import { setTimeout as pause } from "node:timers/promises";
import { runAll } from "@quillmoor/worker-owner/close-all";
import type { DesktopState } from "../desktop-state.ts";
import { stopRelayStatusPolling } from "../relay/relay-status.ts";

/** How long a page that hangs keeps the desktop from quitting. */
const SAVING_MS = 1000;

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
  yield () => Promise.race([letPageSave(desktop), pause(SAVING_MS, undefined, { ref: false })]);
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

/**
 * Takes the page out of the person's hands, and lets it save what they wrote last. What it saves may wait for
 * an earlier answer, so it is done once it answers and has saved nothing meanwhile.
 */
async function letPageSave({ mainWindow, mainPage, clientDatabase }: DesktopState): Promise<void> {
  mainWindow?.hide();
  if (!mainPage || !clientDatabase) return;
  const { debugger: page } = mainPage;
  try {
    const changes = clientDatabase.database.prepare("SELECT total_changes() AS count");
    page.attach("1.3");
    // Not every window manager hides a window.
    await page.send("Input.setIgnoreInputEvents", { ignore: true });
    let seen: unknown;
    do {
      seen = changes.get()?.count;
      await page.send("Runtime.evaluate", { expression: "0" });
    } while (changes.get()?.count !== seen);
  } catch {
    // The page has gone, or its time is over.
  }
}
