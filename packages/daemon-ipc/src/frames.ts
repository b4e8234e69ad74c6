import { isRecord, isWholeNumber } from "@quillmoor/encoding/value-rules";

export const QUILLMOOR_DAEMON_PROTOCOL_VERSION = 1;
export const QUILLMOOR_DAEMON_BUILD_ID = "quillmoor-daemon-v4";

/** What a connection is for: one controls the daemon, the other carries a page's messages. */
export type DaemonConnectionRole = "control" | "app-host";

/** The first frame of every connection. */
export interface DaemonHelloFrame {
  readonly type: "daemon/hello";
  readonly protocolVersion: number;
  readonly buildId: string;
  readonly authToken: string;
  readonly connectionId: string;
  readonly role: DaemonConnectionRole;
  /** On app-host connections, the session of the person at the page. */
  readonly humanSession?: string;
}

/** The daemon's answer to it. */
export interface DaemonReadyFrame {
  readonly type: "daemon/ready";
  readonly protocolVersion: number;
  readonly buildId: string;
  /** SHA-256 of the entry file that the daemon was started from. */
  readonly daemonFingerprint: string;
  readonly storageOutcomes?: readonly DaemonStorageOutcome[];
}

export interface DaemonFatalFrame {
  readonly type: "daemon/fatal";
  readonly code: string;
  readonly message: string;
}

export interface DaemonShutdownFrame {
  readonly type: "daemon/shutdown";
}

export interface DaemonShuttingDownFrame {
  readonly type: "daemon/shutting-down";
}

/** Makes the desktop the host of the account service's windows, for as long as the connection lasts. */
export interface AccountAttachFrame {
  readonly type: "account/attach";
  readonly origin: string;
}

export interface AccountAttachedFrame {
  readonly type: "account/attached";
  readonly browserProof: string;
  readonly sessionToken: string;
  /** The socket of the account service. */
  readonly endpoint: string;
}

export interface AccountOpenRemoteFrame {
  readonly type: "account/open-remote";
  readonly id: unknown;
  readonly origin: string;
}

export interface AccountOpenRemoteResultFrame {
  readonly type: "account/open-remote-result";
  readonly id: unknown;
  readonly ok: boolean;
}

export interface RelayRequestFrame {
  readonly type: "relay/request";
  readonly id: string;
  readonly action: string;
  readonly payload?: unknown;
}

export interface RelayResponseFrame {
  readonly type: "relay/response";
  readonly id: string;
  readonly ok: boolean;
  readonly result?: unknown;
  readonly error?: string | null;
}

/** One message between a page and the daemon, which the desktop passes on as it is. */
export interface AppHostMessageFrame {
  readonly type: "app-host/message";
  readonly payload: unknown;
}

export type DesktopFrame =
  | DaemonHelloFrame
  | DaemonShutdownFrame
  | AccountAttachFrame
  | AccountOpenRemoteResultFrame
  | RelayRequestFrame
  | AppHostMessageFrame;

export type DaemonFrame =
  | DaemonReadyFrame
  | DaemonFatalFrame
  | DaemonShuttingDownFrame
  | AccountAttachedFrame
  | AccountOpenRemoteFrame
  | RelayResponseFrame
  | AppHostMessageFrame;

type FrameOf<Type extends DaemonFrame["type"]> = Extract<DaemonFrame, { readonly type: Type }>;

/** Knows a frame of the daemon by its type. What else it holds is taken as it comes, except where a parser says more. */
export function isDaemonFrame<Type extends DaemonFrame["type"]>(frame: unknown, type: Type): frame is FrameOf<Type> {
  return isRecord(frame) && frame.type === type;
}

/** How one of the daemon's stores was opened. */
export interface DaemonStorageOutcome {
  readonly name: string;
  readonly status: "fresh" | "up-to-date" | "migrated" | "adopted" | "moved-aside";
  readonly appliedVersion: number;
  readonly movedAside: boolean;
  readonly hostId?: string;
  readonly backupPath?: string;
}

const STORAGE_STATUSES: readonly unknown[] = ["fresh", "up-to-date", "migrated", "adopted", "moved-aside"];

/** The storage summary of a ready frame, with nothing but the known fields; undefined when it has none. */
export function parseStorageSummary(ready: object): readonly DaemonStorageOutcome[] | undefined {
  const { storageOutcomes, storage } = ready as Record<string, unknown>;
  const summary = storageOutcomes ?? storage;
  if (summary === undefined) return undefined;
  if (!Array.isArray(summary)) throw new Error("Invalid daemon storage summary");
  return summary.map(parseStorageOutcome);
}

function parseStorageOutcome(entry: unknown): DaemonStorageOutcome {
  if (isRecord(entry)) {
    const { name, status, appliedVersion, movedAside, hostId, backupPath } = entry;
    if (
      typeof name === "string" &&
      /^[a-z][a-z0-9-]{0,79}$/.test(name) &&
      STORAGE_STATUSES.includes(status) &&
      isWholeNumber(appliedVersion, 1) &&
      typeof movedAside === "boolean" &&
      (hostId === undefined || (typeof hostId === "string" && hostId !== "")) &&
      (backupPath === undefined || typeof backupPath === "string")
    ) {
      return {
        name,
        status: status as DaemonStorageOutcome["status"],
        appliedVersion,
        movedAside,
        ...(hostId !== undefined && { hostId }),
        ...(backupPath !== undefined && { backupPath }),
      };
    }
  }
  throw new Error("Invalid daemon storage summary");
}
