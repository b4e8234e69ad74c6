import type { DesktopState } from "../desktop-state.ts";
import { register } from "./register.ts";

type SettingsSection = "machines" | "updates" | "remote-access";

/** How many links of one kind wait for the page. */
const MAX_PENDING_URLS = 8;

/** Takes a "quillmoor://" link, wherever it came from, and returns at once. */
export function receiveProductUrl(desktop: DesktopState, url: string): void {
  if (url.startsWith("quillmoor://pair")) {
    desktop.pendingRelayPairUrls = newest([...desktop.pendingRelayPairUrls, url]);
    void deliver(async () => {
      await desktop.lifecycle.show();
      desktop.mainPage?.send("quillmoor:relay-pair-url", url);
    });
  } else if (url.startsWith("quillmoor://enroll-hub")) {
    desktop.pendingHubEnrollUrls = newest([...desktop.pendingHubEnrollUrls, url]);
    void deliver(async () => {
      await openDesktopSettings(desktop, "machines");
      sendOnceLoaded(desktop, "quillmoor:relay-hub-enroll-url", url);
    });
  } else if (!desktop.desktopProductReady) {
    desktop.pendingProductUrls.push(url);
  } else {
    void deliver(() => giveToProduct(desktop, url));
  }
}

/** Shows the main window and has its page open a section of the settings, now or once it has loaded. */
export async function openDesktopSettings(desktop: DesktopState, section: SettingsSection): Promise<void> {
  desktop.pendingSettingsSection = section;
  await desktop.lifecycle.show();
  sendOnceLoaded(desktop, "quillmoor:open-settings", section);
}

/** Makes this application the system's handler of "quillmoor://" links. */
export async function registerDesktopProtocol({ runtime }: Pick<DesktopState, "runtime">): Promise<void> {
  if (await runtime.registerScheme("quillmoor")) return;
  throw new Error("Could not register the desktop login callback. Please reopen the installed app.");
}

/** The page collects what came before it could listen. */
export function registerProductUrlRequests(desktop: DesktopState): void {
  register(desktop, "quillmoor:relay-consume-pair-urls", () => desktop.pendingRelayPairUrls.splice(0));
  register(desktop, "quillmoor:relay-consume-hub-enroll-urls", () => desktop.pendingHubEnrollUrls.splice(0));
  register(desktop, "quillmoor:consume-pending-settings", () => {
    const section = desktop.pendingSettingsSection;
    desktop.pendingSettingsSection = null;
    return section;
  });
  register(desktop, "quillmoor:ack-open-settings", () => {
    desktop.pendingSettingsSection = null;
  });
}

function newest(urls: string[]): string[] {
  return urls.slice(-MAX_PENDING_URLS);
}

/** A page that is still loading collects it by itself. */
function sendOnceLoaded({ mainPage }: DesktopState, channel: string, value: string): void {
  if (mainPage && !mainPage.loading) mainPage.send(channel, value);
}

async function giveToProduct(desktop: DesktopState, url: string): Promise<void> {
  const answer = desktop.desktopProductSession?.receiveUrl(url) ?? null;
  // The desktop may have been started for this link alone.
  if (answer && !desktop.mainWindow && !desktop.daemonManager) desktop.startupCallbackFlight = answer;
  await answer;
}

/** Links carry invitations, so a failure is told without its link. */
async function deliver(action: () => Promise<void>): Promise<void> {
  try {
    await action();
  } catch (error) {
    console.error("[quillmoor protocol] A link could not be shown:", error);
  }
}
