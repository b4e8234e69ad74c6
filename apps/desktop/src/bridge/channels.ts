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
import type { Bridge, Caller, Port } from "@quillmoor/desktop-runtime/contract/bridge";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { type CallerContext, trustedLoginCaller } from "./trusted-caller.ts";

type Guard = (desktop: CallerContext, caller: Caller) => boolean;

const trusted: Guard = trustedLoginCaller;
const mainPage: Guard = (desktop, caller) => caller.page === desktop.mainPage;
const anyPage: Guard = () => true;

/** The page's call is answered by a handler of the desktop. */
export interface Request<Channel extends string = string> {
  readonly kind: "request";
  readonly channel: Channel;
  /** What the member takes; the page passes on this many arguments. */
  readonly parameters: readonly string[];
  readonly guard: Guard;
  /** Why a caller is refused, or the answer that it gets instead. */
  readonly refusal: string | object;
  /** The page neither waits for this one nor learns of a failure. */
  readonly unanswered?: true;
}

/** The page's call is handed over and never answered. */
export interface Message<Channel extends string = string> {
  readonly kind: "message";
  readonly channel: Channel;
  readonly guard: Guard;
}

/** The page waits for a yes or no; a refused caller gets a no. */
export interface Question<Channel extends string = string> {
  readonly kind: "question";
  readonly channel: Channel;
  readonly guard: Guard;
}

/** The page subscribes; the desktop sends. */
export interface Event<Channel extends string = string> {
  readonly kind: "event";
  readonly channel: Channel;
  /** The arguments of the page's listener, or null when the value is dropped. */
  readonly receive: (value: unknown) => unknown[] | null;
  /** The message that the page posts before it calls the listener. */
  readonly acknowledgement?: string;
}

/** The page posts a message with one port to its own window, and the bridge script passes both on. */
interface PortHandOff<Channel extends string = string, Data = unknown> {
  readonly kind: "port";
  readonly channel: Channel;
  readonly guard: Guard;
  readonly accepts: (data: unknown) => data is Data;
  /** Whether the page learns of a refusal by its ports closing. */
  readonly closeRefused: boolean;
}

function requests(guard: Guard, refusal: string | object) {
  return <const Channel extends string>(channel: Channel, ...parameters: string[]): Request<Channel> => ({
    kind: "request",
    channel,
    parameters,
    guard,
    refusal,
  });
}

function event<const Channel extends string>(
  channel: Channel,
  receive: Event["receive"] = (value) => [value],
): Event<Channel> {
  return { kind: "event", channel, receive };
}

function message<const Channel extends string>(channel: Channel, guard: Guard): Message<Channel> {
  return { kind: "message", channel, guard };
}

function question<const Channel extends string>(channel: Channel, guard: Guard): Question<Channel> {
  return { kind: "question", channel, guard };
}

const texts = (value: unknown) => (typeof value === "string" ? [value] : null);
const records = (value: unknown) => (isRecord(value) ? [value] : null);

const server = requests(trusted, "Untrusted server configuration caller");
const locale = requests(trusted, "Untrusted locale caller");
const extensionData = requests(trusted, "Untrusted extension storage caller");
const connectors = requests(mainPage, "Untrusted Connector configuration request");
const speech = requests(trusted, "Untrusted speech caller");
const speechEngine = requests(trusted, "Unsupported speech caller");
const projects = requests(trusted, "Untrusted project picker caller");
const sqliteDebug = requests(trusted, "Untrusted SQLite debug caller");
const uiPreferences = requests(trusted, "Untrusted UI preference caller");
const clientResources = requests(trusted, "Untrusted client resource caller");
const skills = requests(trusted, "Untrusted Tallowby caller");
const relay = requests(trusted, "Untrusted relay caller");
const navigation = requests(trusted, "Untrusted navigation caller");
const updates = requests(trusted, "Untrusted updates caller");
const browserMenu = requests(trusted, "Untrusted browser menu caller");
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
 * that record from this table, and `register` applies it on the desktop's.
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
const ACKNOWLEDGE_SETTINGS = message("quillmoor:ack-open-settings", mainPage);

const CONNECT_SERVER: PortHandOff<typeof CONNECT_DESKTOP_SERVER, DesktopServerConnectMessage> = {
  kind: "port",
  channel: CONNECT_DESKTOP_SERVER,
  guard: trusted,
  accepts: isDesktopServerConnectMessage,
  closeRefused: true,
};

const CONNECT_APP_HOST: PortHandOff<typeof CONNECT_APP_HOST_MESSAGE, ConnectAppHostMessage> = {
  kind: "port",
  channel: CONNECT_APP_HOST_MESSAGE,
  guard: mainPage,
  accepts: isConnectAppHostMessage,
  closeRefused: false,
};

/** In the order in which the page's side tries them. */
export const PORT_HAND_OFFS = [CONNECT_SERVER, CONNECT_APP_HOST] as const;

type Members<Table> = Table extends { readonly channel: string } ? Table : Members<Table[keyof Table]>;
type Entry =
  Exclude<Members<typeof DESKTOP_BRIDGE>, Event> | typeof ACKNOWLEDGE_SETTINGS | (typeof PORT_HAND_OFFS)[number];
type EntryOf<Channel> = Extract<Entry, { readonly channel: Channel }>;
type RequestChannel = Extract<Entry, Request>["channel"];

type Handler<Of> = Of extends Request
  ? (caller: Caller, ...args: unknown[]) => unknown
  : Of extends Message
    ? (caller: Caller, value: unknown) => void
    : Of extends Question
      ? (caller: Caller) => boolean
      : Of extends PortHandOff<string, infer Data>
        ? (message: Data, port: Port) => void
        : never;

const ENTRIES: ReadonlyMap<string, Entry | Event> = new Map(
  [
    ...Object.values(DESKTOP_BRIDGE).flatMap((member): (Entry | Event)[] =>
      "channel" in member ? [member] : Object.values(member),
    ),
    ACKNOWLEDGE_SETTINGS,
    ...PORT_HAND_OFFS,
  ].map((entry) => [entry.channel, entry]),
);

/**
 * Gives a channel its one handler. The table's guard stands before it: what arrives at the handler comes from a caller
 * that may call, but its arguments are still anything.
 */
export function register<Channel extends Entry["channel"]>(
  desktop: CallerContext & { readonly runtime: { readonly bridge: Bridge } },
  channel: Channel,
  handler: Handler<EntryOf<Channel>>,
): void {
  const { bridge } = desktop.runtime;
  const entry = ENTRIES.get(channel) as Entry;
  const handle = handler as (...args: unknown[]) => unknown;
  if (entry.kind === "request") {
    bridge.handle(channel, (caller, ...args) => {
      if (entry.guard(desktop, caller)) return handle(caller, ...args);
      if (typeof entry.refusal === "string") throw new Error(entry.refusal);
      return entry.refusal;
    });
  } else if (entry.kind === "question") {
    bridge.answer(channel, (caller) => entry.guard(desktop, caller) && handle(caller));
  } else if (entry.kind === "message") {
    bridge.receive(channel, (caller, value) => {
      if (entry.guard(desktop, caller)) handle(caller, value);
    });
  } else {
    bridge.receive(channel, (caller, data, ports) => {
      const [port] = ports;
      if (port && ports.length === 1 && entry.guard(desktop, caller) && entry.accepts(data)) handle(data, port);
      else if (entry.closeRefused) for (const refused of ports) refused.close();
    });
  }
}

/** What a handler raises when it can't take its arguments either: the failure that an untrusted caller gets. */
export function refusal(channel: RequestChannel): Error {
  return new Error((ENTRIES.get(channel) as Request).refusal as string);
}
