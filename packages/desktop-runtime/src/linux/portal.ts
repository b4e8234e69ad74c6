import { SessionBus, unwrap } from "./session-bus.ts";

const PORTAL = { destination: "org.freedesktop.portal.Desktop", path: "/org/freedesktop/portal/desktop" };
const SETTINGS = { ...PORTAL, interface: "org.freedesktop.portal.Settings" };
const INHIBIT = { ...PORTAL, interface: "org.freedesktop.portal.Inhibit" };

const COLOR_SCHEME_DARK = 1;
const SUSPEND = 4;

/** How long the start of the desktop may wait for an answer. */
const SETTINGS_MS = 200;

/** Whether the person has chosen dark colours for the system; false when nobody says so in time. */
export async function readPrefersDark(): Promise<boolean> {
  try {
    const bus = await SessionBus.connect(AbortSignal.timeout(SETTINGS_MS));
    const [scheme] = await bus.call(SETTINGS, "Read", "ss", "org.freedesktop.appearance", "color-scheme");
    bus.close();
    return unwrap(scheme) === COLOR_SCHEME_DARK;
  } catch {
    // No session bus, no portal, or one that doesn't know the setting: the deadline ends what is still open.
    return false;
  }
}

/** Keeps the system from suspending by itself, until the returned function is called or the session ends. */
export async function inhibitSuspend(reason: string, lost: (error: Error) => void): Promise<() => void> {
  const bus = await SessionBus.connect();
  try {
    await bus.call(INHIBIT, "Inhibit", "sua{sv}", "", SUSPEND, [["reason", ["s", reason]]]);
    void bus.ended.then(() => lost(new Error("The session has ended")));
    return () => bus.close();
  } catch (error) {
    bus.close();
    throw error;
  }
}
