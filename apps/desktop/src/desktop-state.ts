import type { DaemonAccountAttachment } from "@quillmoor/daemon-ipc/daemon-account-attachment";
import type { QuillmoorDaemonClientManager } from "@quillmoor/daemon-ipc/daemon-client-manager";
import type { Page } from "@quillmoor/desktop-runtime/contract/page";
import type { DesktopRuntime } from "@quillmoor/desktop-runtime/contract/runtime";
import type { AppWindow } from "@quillmoor/desktop-runtime/contract/window";
import type { LocaleRuntime } from "@quillmoor/i18n/locale-runtime";
import type { ManagedDatabase } from "@quillmoor/sqlite-node/open";
import type { BrowserGuests } from "./browser/browser-guests.ts";
import type { BrowserPermissionPolicy } from "./browser/permissions/browser-permission-policy.ts";
import type { DesktopLifecycle } from "./lifecycle/desktop-lifecycle.ts";
import type { ToldOfCtrlC } from "./lifecycle/quit-guard.ts";
import type { DesktopPowerSaveCoordinator } from "./power/desktop-power-save-coordinator.ts";
import type { SleepBlocker } from "./power/sleep-blocker.ts";
import type { DesktopProductSession } from "./product/desktop-product.ts";
import { type DesktopProductIdentity, PRODUCTION } from "./product/identity.ts";
import type { DesktopDirectoryPlan } from "./profile/directory-plan.ts";
import type { DesktopServerConnections } from "./servers/desktop-server-connections.ts";
import type { NativeSpeechManager } from "./speech/native-speech-manager.ts";
import type { DesktopUiPreferenceStore } from "./storage/desktop-ui-preference-store.ts";
import type { PrivateStorage } from "./storage/private-storage.ts";
import type { DesktopTray } from "./tray/desktop-tray.ts";
import type { DesktopUpdateCoordinator } from "./updates/desktop-update-coordinator.ts";
import type { MainWindowFrameBinding } from "./windows/main-window-frame.ts";
import type { WindowAppearanceMessage } from "./windows/window-appearance.ts";

/**
 * What the parts of one desktop share. A process has one; a test makes a new one for each desktop and gives the values
 * that matter to it.
 */
export class DesktopState {
  readonly runtime: DesktopRuntime;

  // How this process was started.
  readonly platform: NodeJS.Platform = process.platform;
  readonly product: DesktopProductIdentity = PRODUCTION;
  readonly packaged: boolean = false;
  readonly resourcesDirectory!: string;
  readonly applicationDirectory!: string;
  readonly directoryPlan!: DesktopDirectoryPlan;
  /** The remote server whose pages are all that this desktop shows. */
  readonly thinServer: string | null = null;
  readonly devWorktreeLabel: string | null = null;
  readonly devRendererOrigin: string | null = null;
  readonly devLoopbackStateFile: string | null = null;

  // Made while the program loads, before anybody can ask for them.
  lifecycle!: DesktopLifecycle;
  locale!: LocaleRuntime;
  powerSave!: DesktopPowerSaveCoordinator;
  servers!: DesktopServerConnections;
  speech!: NativeSpeechManager;

  // The profile, opened once it is ours.
  /** The directories in force, which preparation may have changed from the plan. */
  desktopPaths: DesktopDirectoryPlan | null = null;
  browserMetadata: PrivateStorage | null = null;
  speechPreferences: PrivateStorage | null = null;
  productStorage: PrivateStorage | null = null;
  clientDatabase: ManagedDatabase | null = null;
  uiPreferences: DesktopUiPreferenceStore | null = null;
  sitePermissions: BrowserPermissionPolicy | null = null;

  // The windows.
  mainWindow: AppWindow | null = null;
  /** The workbench page. A window that shows a remote server has none. */
  mainPage: Page | null = null;
  mainWindowFrameBinding: MainWindowFrameBinding | null = null;
  currentWindowAppearance!: WindowAppearanceMessage;
  browserGuests: BrowserGuests | null = null;
  readonly remoteWindows = new Set<AppWindow>();

  // The way to the daemon.
  /** None in a thin desktop, and none once the runtime stops. */
  daemonManager: QuillmoorDaemonClientManager | null = null;
  loopbackHost: { close(): Promise<void> } | null = null;
  rendererOrigin: string | null = null;
  accountAttachment: DaemonAccountAttachment | null = null;
  readonly daemonBridges = new Set<{ close(): void }>();
  daemonBridgeSequence = 0;

  // What the daemon last said of remote control.
  relayEnrolledState = false;
  relayConnectedState = false;
  relayActiveWatchers = 0;
  hubMachinesActiveCount = 0;
  hubMachinesConnectedCount = 0;
  relaySleepBlocker!: SleepBlocker;
  relayStatusPollTimer: NodeJS.Timeout | null = null;
  relayStatusPollInFlight = false;

  tray: DesktopTray | null = null;
  desktopUpdates: DesktopUpdateCoordinator | null = null;
  /** What the terminal was last told of another Ctrl+C. */
  toldOfCtrlC: ToldOfCtrlC | null = null;
  /** Set by an update whose installer ends the process itself. */
  allowNativeQuitForUpdate = false;

  // Links and settings requests that wait for somebody to take them.
  desktopProductSession: DesktopProductSession | null = null;
  desktopProductReady = false;
  pendingProductUrls: string[] = [];
  pendingRelayPairUrls: string[] = [];
  pendingHubEnrollUrls: string[] = [];
  pendingSettingsSection: string | null = null;
  startupCallbackFlight: Promise<boolean> | null = null;

  constructor(runtime: DesktopRuntime, values: Partial<Omit<DesktopState, "runtime">> = {}) {
    this.runtime = runtime;
    Object.assign(this, values);
  }
}
