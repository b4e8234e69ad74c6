/*
 * Holds the table of what the workbench page can ask of the desktop, from which both sides work.
 * Each entry names its channel and says who may use it, what a refused caller gets and, for an
 * event, how the value becomes the listener's arguments. The makers at the top fix guard and
 * refusal for a group, so an entry adds just a channel and its parameter names. Ports stand apart
 * at the end, because the page hands them over with a message to its own window. A channel name
 * changed here must also change where its handler is registered or its event is sent.
 */
import {
  CONNECT_APP_HOST_MESSAGE,
  type ConnectAppHostMessage,
  isConnectAppHostMessage,
} from "@quillmoor/app-host-protocol/app-host";
import {
  CONNECT_DESKTOP_SERVER,
  type DesktopServerConnectMessage,
  isDesktopServerConnectMessage,
} from "@quillmoor/app-host-protocol/remote-server";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { anyPage, event, mainPage, message, type PortHandOff, question, requests, trusted } from "./channel-kinds.ts";

/**
 * Gives the listener one argument when the value is text, and drops the value otherwise: "updates"
 * becomes ["updates"], and 7 becomes null. An empty text passes, which is why the settings event
 * tests for it first.
 */
const texts = (value: unknown) => (typeof value === "string" ? [value] : null);
/**
 * Passes a record on as the one argument and drops anything else, so a listener for update states
 * needn't check that it got an object.
 */
const records = (value: unknown) => (isRecord(value) ? [value] : null);

/**
 * Returns a function that makes request entries, all with this guard and this refusal. The names
 * given after the channel count too: the page passes on as many arguments as there are names, so
 * `prepare` with "id" and "origin" carries two, and a third would be lost. A handler that takes
 * one more value needs one more name in the table.
 */
const server = requests(trusted, "Untrusted server configuration caller");
const locale = requests(trusted, "Untrusted locale caller");
const extensionData = requests(trusted, "Untrusted extension storage caller");
/**
 * Asks only that the call comes from the main page, so a frame inside that page gets through as
 * well. The groups with `trusted` refuse such a frame.
 */
const connectors = requests(mainPage, "Untrusted Connector configuration request");
const speech = requests(trusted, "Untrusted speech caller");
/**
 * Same guard as `speech` but another refusal text. It serves `probe` and `start`, while stopping,
 * cancelling and the preferences use the one above.
 */
const speechEngine = requests(trusted, "Unsupported speech caller");
const projects = requests(trusted, "Untrusted project picker caller");
const sqliteDebug = requests(trusted, "Untrusted SQLite debug caller");
const uiPreferences = requests(trusted, "Untrusted UI preference caller");
const clientResources = requests(trusted, "Untrusted client resource caller");
const skills = requests(trusted, "Untrusted Tallowby caller");
const relay = requests(trusted, "Untrusted relay caller");
const navigation = requests(trusted, "Untrusted navigation caller");
const updates = requests(trusted, "Untrusted updates caller");
/**
 * The three members of the menu share this refusal, but `cancel` is also marked as unanswered, so
 * the page doesn't learn if a cancel was refused or failed.
 */
const browserMenu = requests(trusted, "Untrusted browser menu caller");
/**
 * The refusal is an object, not a text, so a refused caller gets it as the answer to its call
 * instead of an error. Code on the page can then read `ok` and `error.code` as for an ordinary
 * result, and "not-dispatched" tells it that the method was not run.
 */
const automation = requests(trusted, {
  ok: false,
  error: {
    code: "INVALID_CALLER",
    message: "Invalid browser automation caller",
    retryable: false,
    outcome: "not-dispatched",
  },
});

/**
 * What the workbench page can ask of the desktop, by the members of its global `quillmoorDesktop`. The page's side makes
 * that record from this table. On the desktop's, the room that has the answer gives the channel its handler with
 * `register`, in a function that `load-desktop.ts` calls.
 */
export const DESKTOP_BRIDGE = {
  servers: {
    validate: server("quillmoor:server-validate", "connection"),
    prepare: server("quillmoor:server-prepare", "id", "origin"),
    cancel: server("quillmoor:server-cancel", "id"),
    onRevoked: event("quillmoor:server-revoked"),
  },
  locale: {
    getSystemLocale: locale("quillmoor:system-locale"),
    setApplicationLocale: locale("quillmoor:application-locale", "locale"),
  },
  extensionData: {
    read: extensionData("quillmoor:extension-data-read", "scope"),
    compareAndSet: extensionData("quillmoor:extension-data-commit", "scope", "revision", "version", "value"),
    subscribe: event("quillmoor:extension-data-changed"),
  },
  connectorConfiguration: {
    load: connectors("quillmoor:connector-configuration-load"),
    compareAndSet: connectors("quillmoor:connector-configuration-save", "revision", "value"),
    subscribe: event("quillmoor:connector-configuration-changed", () => []),
  },
  /** On macOS only. */
  speech: {
    probe: speechEngine("quillmoor:speech-probe", "language"),
    readPreferences: speech("quillmoor:speech-preferences-read"),
    writePreferences: speech("quillmoor:speech-preferences-write", "preferences"),
    start: speechEngine("quillmoor:speech-start", "id", "options"),
    stop: speech("quillmoor:speech-stop", "id"),
    cancel: speech("quillmoor:speech-cancel", "id"),
    onEvent: event("quillmoor:speech-event"),
  },
  projects: {
    pickDirectory: projects("quillmoor:project-folder-pick"),
  },
  sqliteDebug: {
    list: sqliteDebug("quillmoor:sqlite-debug-list"),
    tables: sqliteDebug("quillmoor:sqlite-debug-tables", "databaseId"),
    rows: sqliteDebug("quillmoor:sqlite-debug-rows", "databaseId", "table", "offset", "limit"),
  },
  uiPreferences: {
    load: uiPreferences("quillmoor:ui-preference-load", "key"),
    compareAndSet: uiPreferences("quillmoor:ui-preference-compare-and-set", "key", "expectedRevision", "valueJson"),
    subscribe: event("quillmoor:ui-preference-changed"),
  },
  clientResources: {
    read: clientResources("quillmoor:client-resource-read", "key"),
    compareAndSet: clientResources("quillmoor:client-resource-commit", "key", "revision", "record"),
    clearRemoteNamespace: clientResources("quillmoor:client-resource-clear-remote", "namespace"),
    listLocalKeys: clientResources("quillmoor:client-resource-list-local", "namespace", "name"),
    clearLocalResource: clientResources("quillmoor:client-resource-clear-local", "namespace", "name"),
  },
  tallowby: {
    get: skills("quillmoor:tallowby-get", "path"),
  },
  relay: {
    invoke: relay("quillmoor:relay-invoke", "action", "payload"),
    consumePairUrls: relay("quillmoor:relay-consume-pair-urls"),
    onPairUrl: event("quillmoor:relay-pair-url", texts),
    consumeHubEnrollUrls: relay("quillmoor:relay-consume-hub-enroll-urls"),
    onHubEnrollUrl: event("quillmoor:relay-hub-enroll-url", texts),
  },
  navigation: {
    consumePendingSettings: navigation("quillmoor:consume-pending-settings"),
    onOpenSettings: {
      ...event("quillmoor:open-settings", (section) => (section === "" ? null : texts(section))),
      acknowledgement: "quillmoor:ack-open-settings",
    },
  },
  updates: {
    getState: updates("quillmoor:updates-get-state"),
    invoke: updates("quillmoor:updates-invoke", "action"),
    onStateChanged: event("quillmoor:updates-state-changed", records),
  },
  browserState: {
    read: requests(trusted, "Untrusted browser metadata caller")("quillmoor:browser-state-read"),
    write: requests(trusted, "Invalid browser metadata write")("quillmoor:browser-state-write", "key", "value"),
  },
  remoteBrowserMenu: {
    show: browserMenu("quillmoor:remote-browser-menu-show", "id", "x", "y", "items"),
    cancel: { ...browserMenu("quillmoor:remote-browser-menu-cancel", "id"), unanswered: true },
    writeClipboard: browserMenu("quillmoor:remote-browser-clipboard-write", "data"),
  },
  browser: {
    connectAutomation: automation("quillmoor:browser-automation-connect", "guestId"),
    invokeAutomation: automation(
      "quillmoor:browser-automation-invoke",
      "guestId",
      "lease",
      "requestId",
      "method",
      "input",
    ),
    cancelAutomation: automation("quillmoor:browser-automation-cancel", "guestId", "lease", "requestId"),
    releaseAutomation: automation("quillmoor:browser-automation-release", "guestId", "lease"),
    trackPointer: requests(trusted, "Invalid browser pointer tracking request")(
      "quillmoor:browser-track-pointer",
      "guestId",
      "trackingId",
      "enabled",
    ),
    onPointer: event("quillmoor:browser-pointer"),
    clearClosedData: requests(trusted, "Untrusted browser settings caller")("quillmoor:browser-clear-closed-data"),
    siteSettings: requests(trusted, "Invalid browser settings request")(
      "quillmoor:browser-site-settings",
      "guestId",
      "action",
    ),
    onNewWindow: event("quillmoor:browser-new-window"),
  },
  onTrackpadRotate: event("quillmoor:trackpad-rotate", (degrees) => (Number.isFinite(degrees) ? [degrees] : null)),
  getWindowFullscreen: question("quillmoor:get-window-fullscreen", anyPage),
  getWindowFocused: question("quillmoor:window-focused", trusted),
  onWindowFullscreenChanged: event("quillmoor:window-fullscreen-changed", (value) =>
    isRecord(value) ? [value.isFullScreen] : null,
  ),
  setWindowAppearance: message("quillmoor:set-window-appearance", mainPage),
} as const;

/** Posted by the page's side itself when it has a settings section to open. */
export const ACKNOWLEDGE_SETTINGS = message("quillmoor:ack-open-settings", mainPage);

/**
 * Refused ports are closed, so a page that sent a malformed message or more than one port sees
 * them end instead of waiting on them. The guard is the strict one: a frame inside the main page
 * can't open a server connection.
 */
const CONNECT_SERVER: PortHandOff<typeof CONNECT_DESKTOP_SERVER, DesktopServerConnectMessage> = {
  kind: "port",
  channel: CONNECT_DESKTOP_SERVER,
  guard: trusted,
  accepts: isDesktopServerConnectMessage,
  closeRefused: true,
};

/**
 * A refused port stays open and the page hears nothing, unlike with a server port. This concerns
 * only a wrong caller or an invalid message. When the hand-off is accepted but the daemon can't be
 * reached, the handler itself posts a fatal message and closes the port.
 */
const CONNECT_APP_HOST: PortHandOff<typeof CONNECT_APP_HOST_MESSAGE, ConnectAppHostMessage> = {
  kind: "port",
  channel: CONNECT_APP_HOST_MESSAGE,
  guard: mainPage,
  accepts: isConnectAppHostMessage,
  closeRefused: false,
};

/** In the order in which the page's side tries them. */
export const PORT_HAND_OFFS = [CONNECT_SERVER, CONNECT_APP_HOST] as const;
