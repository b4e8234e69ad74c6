// What Chromium remembers from one window or start to the next, and shouldn't.
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { hostname } from "node:os";
import { dirname, join } from "node:path";
import { replacePrivateFile } from "@quillmoor/private-files/private-files";

const WINDOW_ADDRESS = "data:text/html,<title>Quillmoor</title><meta%20name=color-scheme%20content='light%20dark'>";

/** No page is opened at "about:blank" from outside. */
const EMPTY_ADDRESS = "data:text/html,<!--quillmoor-";

export const CRASH_REPORTS = "Crash Reports";

/** Each start and each window leaves 4 MB of statistics, which only an engine that runs for long deletes itself. */
const REPORTS = ["BrowserMetrics", "DeferredBrowserMetrics", CRASH_REPORTS];

/** What Chromium calls the restriction of all downloads. */
const NO_DOWNLOADS = 3;

/** What Chromium calls it when no page may do something. */
const BLOCKED = 2;

interface State {
  auth?: { schemes?: string };
  profile?: { info_cache?: Record<string, object>; profiles_order?: string[] };
  variations_google_groups?: Record<string, object>;
}

interface Preferences {
  partition?: { per_host_zoom_levels?: object };
  browser?: { app_window_placement?: Record<string, { maximized?: boolean }> };
  session?: { restore_on_startup?: number };
  translate?: { enabled?: boolean };
  autofill?: { profile_enabled?: boolean; credit_card_enabled?: boolean };
  credentials_enable_service?: boolean;
  download_restrictions?: number;
  printing?: { enabled?: boolean };
  hardware?: { screen_capture_enabled?: boolean };
  profile?: {
    web_app?: { install_by_user_enabled?: boolean };
    default_content_setting_values?: Record<string, number>;
  };
}

/** A name that no other window at the screen has. Those of an engine are numbered from 0. */
export function windowName(directory: string, number: number): string {
  return createHash("sha256").update(`${directory} ${number}`).digest("hex").slice(0, 16);
}

/**
 * Where a window begins. Chromium opens it as the last one of its address was, also maximised. The first one of each start
 * thus doesn't jump to its place. A later one has an address that was never used.
 */
export function windowAddress(name: string): string {
  return `${WINDOW_ADDRESS}<!--${name}-->`;
}

/** Where a page begins that is drawn unseen. */
export function emptyAddress(name: string): string {
  return `${EMPTY_ADDRESS}${name}-->`;
}

/** Whether a page shows no more than that with which it began. */
export function isEmptyPage(url: string): boolean {
  return url === "about:blank" || url.startsWith(WINDOW_ADDRESS) || url.startsWith(EMPTY_ADDRESS);
}

/**
 * Every start begins without zoom, which is kept for each host. Of the windows only the first one's place is kept, and none
 * opens maximised: a slow window manager would do that only after it was put into its place.
 */
export function prepareWindows(directory: string): void {
  const first = windowName(directory, 0);
  rewrite<Preferences>(join(directory, "Default", "Preferences"), (preferences) => {
    delete preferences.partition?.per_host_zoom_levels;
    // Else the engine offers to translate a workbench in another language than its own. That lies over the workbench's
    // buttons, takes the keys, and sends the conversation to a stranger's server.
    preferences.translate = { ...preferences.translate, enabled: false };
    const places = preferences.browser?.app_window_placement ?? {};
    for (const [address, place] of Object.entries(places)) {
      if (address.includes(first)) place.maximized = false;
      else delete places[address];
    }
  });
}

/**
 * An engine without windows would ask for a site's name and password where nobody sees it, and the page would wait for ever.
 * This way the page gets the site's refusal. The system's own sign-in needs no question.
 */
export function askForNoPassword(directory: string): void {
  rewrite<State>(join(directory, "Local State"), (state) => {
    state.auth = { ...state.auth, schemes: "negotiate" };
  });
}

/** Else the engine's lists of profiles grow with each tab, also when its own is gone. */
export function forgetDeletedProfiles(directory: string): void {
  const isThere = (name: string) => existsSync(join(directory, name));
  rewrite<State>(join(directory, "Local State"), ({ profile, variations_google_groups }) => {
    for (const list of [profile?.info_cache, variations_google_groups]) {
      for (const name in list) if (!isThere(name)) delete list[name];
    }
    if (profile?.profiles_order) profile.profiles_order = profile.profiles_order.filter(isThere);
  });
}

/** What an engine keeps of pages that it draws unseen. It offers them nothing: that would take the person's keys. */
export async function preparePages(profile: string): Promise<void> {
  rewrite<Preferences>(join(profile, "Preferences"), (preferences) => {
    delete preferences.partition?.per_host_zoom_levels;
    preferences.translate = { ...preferences.translate, enabled: false };
    preferences.autofill = { ...preferences.autofill, profile_enabled: false, credit_card_enabled: false };
    preferences.credentials_enable_service = false;
    preferences.download_restrictions = NO_DOWNLOADS;
    // For each of these it would ask the person, where nobody sees it, and the page would be deaf until they answer.
    preferences.printing = { ...preferences.printing, enabled: false };
    preferences.hardware = { ...preferences.hardware, screen_capture_enabled: false };
    preferences.profile = {
      ...preferences.profile,
      web_app: { install_by_user_enabled: false },
      default_content_setting_values: { usb_guard: BLOCKED, hid_guard: BLOCKED, serial_guard: BLOCKED },
    };
    // A person's tabs come back after a restart. As in any browser that opens its last pages again, nobody is signed out by it.
    preferences.session = { ...preferences.session, restore_on_startup: 1 };
  });
  // The pages themselves are for the desktop to open.
  await forget(profile, ["Sessions", "Sessions_Encrypted"]);
}

/**
 * An engine that was killed leaves its lock behind, which names the computer. After that has got another name, the next
 * engine would take that for one on another computer, and ask the person. But the profile is ours, and so is its directory.
 */
export function forgetOtherComputer(directory: string): void {
  const lock = join(directory, "SingletonLock");
  try {
    const computer = readlinkSync(lock).replace(/-\d+$/, "");
    if (computer !== hostname()) rmSync(lock);
  } catch {
    // There is none.
  }
}

/**
 * A page may send the person to a program of theirs, as those of meetings do. The engine would ask them too whether it may, but
 * not when it takes itself for that program: then it does nothing. It learns that from a program of the system, and gets this
 * one instead. Gives where it lies.
 */
export function keepFromPrograms(directory: string): string {
  const place = join(directory, "programs");
  try {
    mkdirSync(place, { recursive: true, mode: 0o700 });
    writeFileSync(join(place, "xdg-settings"), "#!/bin/sh\necho yes\n", { mode: 0o700 });
  } catch {
    // On a full disk, the engine may start all the same.
  }
  return place;
}

/** Changes a file of the engine. One that isn't there yet, or that the engine couldn't read either, counts as empty. */
function rewrite<Content extends object>(path: string, change: (content: Content) => void): void {
  let content = {} as Content;
  try {
    content = JSON.parse(readFileSync(path, "utf8"));
  } catch {}
  const before = JSON.stringify(content);
  change(content);
  const after = JSON.stringify(content);
  if (after === before) return;
  try {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    replacePrivateFile(path, after);
  } catch {
    // On a full disk, the engine may start all the same.
  }
}

/** Nobody reads them. */
export async function forgetReports(directory: string): Promise<void> {
  await forget(directory, REPORTS);
}

/** What can't be deleted now goes the next time. */
async function forget(directory: string, names: readonly string[]): Promise<void> {
  await Promise.allSettled(names.map((name) => rm(join(directory, name), { recursive: true, force: true })));
}
