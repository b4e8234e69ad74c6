import { isRecord } from "@quillmoor/encoding/value-rules";

/** The version of the messages between the workbench page and the daemon. */
export const APP_HOST_PROTOCOL_VERSION = 2;

/** Asks the desktop to join the transferred port to the daemon. The name of the IPC channel too. */
export const CONNECT_APP_HOST_MESSAGE = "quillmoor:connect-app-host";

export interface ConnectAppHostMessage {
  readonly type: typeof CONNECT_APP_HOST_MESSAGE;
  readonly protocolVersion: typeof APP_HOST_PROTOCOL_VERSION;
  /** Names the page's connection to the daemon; it need not be unique. */
  readonly rendererId: string;
}

/** The desktop's last word on that port, after which it closes. */
export interface AppHostFatalMessage {
  readonly type: "fatal";
  readonly error: {
    readonly code: "DAEMON_NOT_READY" | "DAEMON_CONNECTION_FAILED" | "DAEMON_CONNECTION_CLOSED";
    readonly message: string;
    readonly retryable: true;
  };
}

export function isConnectAppHostMessage(value: unknown): value is ConnectAppHostMessage {
  return (
    isRecord(value) &&
    value.type === CONNECT_APP_HOST_MESSAGE &&
    value.protocolVersion === APP_HOST_PROTOCOL_VERSION &&
    typeof value.rendererId === "string" &&
    value.rendererId !== ""
  );
}
