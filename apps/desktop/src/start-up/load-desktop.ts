import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import type { DesktopRuntime } from "@quillmoor/desktop-runtime/contract/runtime";
import { registerAppHostConnections } from "../bridge/app-host-bridge.ts";
import { receiveProductUrl, registerProductUrlRequests } from "../bridge/product-urls.ts";
import { registerProjectRequests } from "../bridge/project-folder-picker.ts";
import { registerBrowserRequests } from "../browser/browser-requests.ts";
import { registerSqliteDebugRequests } from "../debug/sqlite-debug-reader.ts";
import { DesktopState } from "../desktop-state.ts";
import { createDesktopLifecycle } from "../lifecycle/create-lifecycle.ts";
import { createDesktopLocaleRuntime, registerLocaleRequests } from "../locales/desktop-locale.ts";
import { DesktopPowerSaveCoordinator } from "../power/desktop-power-save-coordinator.ts";
import { SleepBlocker } from "../power/sleep-blocker.ts";
import type { DesktopProductIdentity } from "../product/identity.ts";
import { resolveDesktopDirectoryPlan } from "../profile/directory-plan.ts";
import { registerRelayRequests } from "../relay/relay-requests.ts";
import { createServerConnections, registerServerRequests } from "../servers/server-requests.ts";
import { registerTallowbyRequests } from "../skills/tallowby.ts";
import { NativeSpeechManager } from "../speech/native-speech-manager.ts";
import { registerSpeechRequests, speechHelperPath } from "../speech/speech-requests.ts";
import { registerStorageRequests } from "../storage/storage-requests.ts";
import { refreshDesktopTrayState } from "../tray/tray-state.ts";
import { registerUpdateRequests } from "../updates/desktop-updates.ts";
import { createMainWindow } from "../windows/main-window.ts";
import { initialWindowAppearance, registerWindowRequests } from "../windows/window-appearance.ts";

interface DesktopProgram {
  readonly product: DesktopProductIdentity;
  /** What belongs to the desktop and isn't part of it: the daemon and the workbench page. */
  readonly resourcesDirectory: string;
  /** The arguments of this launch. */
  readonly args: readonly string[];
  /** Whether it was installed from a package; else it runs in its source tree. */
  readonly packaged?: boolean;
}

/** Makes everything that needs no profile. From then on every request of a page has its handler. */
export function loadDesktop(
  runtime: DesktopRuntime,
  { product, resourcesDirectory, args, packaged = false }: DesktopProgram,
): DesktopState {
  const switches = readSwitches(args);
  const desktop: DesktopState = new DesktopState(runtime, {
    product,
    packaged,
    resourcesDirectory,
    applicationDirectory: join(import.meta.dirname, "../.."),
    directoryPlan: resolveDesktopDirectoryPlan({
      appDataDirectory: runtime.applicationDataDirectory,
      homeDirectory: homedir(),
      product,
      requestedUserDataDirectory: switches.userDataDirectory,
      requestedProductHomeDirectory: process.env.QUILLMOOR_HOME,
    }),
    thinServer: switches.serverUrl,
    ...(!packaged && readDevelopmentVariables()),
    locale: createDesktopLocaleRuntime(),
    currentWindowAppearance: initialWindowAppearance(runtime),
    relaySleepBlocker: new SleepBlocker(runtime.power),
    powerSave: new DesktopPowerSaveCoordinator(new SleepBlocker(runtime.power), () => refreshDesktopTrayState(desktop)),
  });
  desktop.speech = new NativeSpeechManager(speechHelperPath(desktop));
  desktop.servers = createServerConnections(desktop);
  desktop.lifecycle = createDesktopLifecycle(desktop, () => createMainWindow(desktop));
  for (const registerRequests of [
    registerAppHostConnections,
    registerBrowserRequests,
    registerLocaleRequests,
    registerProductUrlRequests,
    registerProjectRequests,
    registerRelayRequests,
    registerServerRequests,
    registerSpeechRequests,
    registerSqliteDebugRequests,
    registerStorageRequests,
    registerTallowbyRequests,
    registerUpdateRequests,
    registerWindowRequests,
  ]) {
    registerRequests(desktop);
  }
  runtime.mac?.on("openUrl", (url) => receiveProductUrl(desktop, url));
  return desktop;
}

function readSwitches(args: readonly string[]) {
  const text = { type: "string" } as const;
  const { values } = parseArgs({
    args: [...args],
    strict: false,
    options: { "user-data-dir": text, "server-url": text },
  });
  // Without a value a switch says nothing.
  const read = (value: unknown) => (typeof value === "string" && value !== "" ? value : undefined);
  return { userDataDirectory: read(values["user-data-dir"]), serverUrl: read(values["server-url"]) ?? null };
}

/** For work on the source tree alone. */
function readDevelopmentVariables() {
  const read = (name: string) => process.env[name]?.trim() || null;
  const rendererOrigin = read("QUILLMOOR_DEV_RENDERER_ORIGIN");
  const stateFile = read("QUILLMOOR_DEV_LOOPBACK_STATE_FILE");
  return {
    devWorktreeLabel: read("QUILLMOOR_DEV_WORKTREE_LABEL"),
    devRendererOrigin: rendererOrigin && /^http:\/\/127\.0\.0\.1:\d+$/.test(rendererOrigin) ? rendererOrigin : null,
    devLoopbackStateFile: stateFile && resolve(stateFile),
  };
}
