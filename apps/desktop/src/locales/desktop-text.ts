import type { LocaleRuntime } from "@quillmoor/i18n/locale-runtime";

/** What the desktop itself says, in ICU message syntax. The catalogs beside this file translate it by the same ids. */
export const ENGLISH = {
  "desktop.open": "Open Quillmoor",
  "desktop.quit": "Quit Quillmoor",
  "desktop.quitConfirm.app.detail":
    "Hiding keeps Quillmoor running in the background so remote devices stay connected and active tasks can finish. Quitting completely will disconnect Remote Control and stop local tasks.",
  "desktop.quitConfirm.both.title": "Remote Control and local tasks are running",
  "desktop.quitConfirm.cancel": "Cancel",
  "desktop.quitConfirm.keepRunning": "Keep Running in Background",
  "desktop.quitConfirm.quitNow": "Quit Completely",
  "desktop.quitConfirm.relay.title": "Remote Control is active",
  "desktop.quitConfirm.remember": "Remember my choice when pressing Quit",
  "desktop.quitConfirm.tasks.title":
    "{count, plural, one {# local task is still running} other {# local tasks are still running}}",
  "desktop.quitConfirm.trayTasks.detail": "Quitting completely will stop active local tasks immediately.",
  "desktop.quitConfirm.updateNow": "Restart and Update",
  "desktop.quitConfirm.updateTasks.detail":
    "Restarting to install the update will stop active local tasks immediately.",
  "desktop.server.signIn": "Sign in to your server",
  "desktop.tray.cloudHub.connecting": "◐ Dudiv Ive Compute: Connecting…",
  "desktop.tray.cloudHub.online": "● Dudiv Ive Compute: {count, plural, one {# connected} other {# connected}}",
  "desktop.tray.menuBarOnly": "Hide Dock Icon When Closed",
  "desktop.tray.openAtLogin": "Launch at Login",
  "desktop.tray.relay.connecting": "◐ Remote Control: Connecting…",
  "desktop.tray.relay.off": "○ Remote Control: Off",
  "desktop.tray.relay.online": "● Remote Control: Online",
  "desktop.tray.relay.onlineActive": "● Remote Control: Online ({count, plural, one {# session} other {# sessions}})",
  "desktop.tray.relay.settings": "Remote Control Settings…",
  "desktop.tray.sleep.ac": "On Power Adapter",
  "desktop.tray.sleep.active": "☕ Preventing automatic sleep",
  "desktop.tray.sleep.always": "Always",
  "desktop.tray.sleep.menu": "Prevent Automatic Sleep",
  "desktop.tray.sleep.off": "Off",
  "desktop.tray.tasks.running": "⚡ {count, plural, one {# local task running} other {# local tasks running}}",
  "desktop.tray.tooltip.relayConnecting": "Remote Control Connecting",
  "desktop.tray.tooltip.relayOnline": "Remote Control Online",
  "desktop.tray.tooltip.tasksRunning": "{count, plural, one {# task running} other {# tasks running}}",
  "desktop.tray.update.available": "Update Available (v{version})…",
  "desktop.tray.update.ready": "Restart to Update (v{version})",
} as const;

export type DesktopTextId = keyof typeof ENGLISH;

/** The text in the language that is current now. */
export function desktopText(
  locale: LocaleRuntime,
  id: DesktopTextId,
  values?: Record<string, string | number>,
): string {
  return locale.getSnapshot().intl.formatMessage({ id, defaultMessage: ENGLISH[id] }, values);
}
