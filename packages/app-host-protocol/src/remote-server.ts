import { isRecord, isText } from "@quillmoor/encoding/value-rules";
import { isSecureOrLoopback, webUrl } from "./web-url.ts";

/** What a page holds of a remote server: never its credentials, only the key under which the desktop keeps them. */
export interface DesktopServerConnection {
  readonly origin: string;
  readonly accountKey: string;
}

/** Asks the desktop to join the transferred port to the server's WebSocket. The name of the IPC channel too. */
export const CONNECT_DESKTOP_SERVER = "quillmoor:connect-desktop-server";

export interface DesktopServerConnectMessage extends DesktopServerConnection {
  readonly type: typeof CONNECT_DESKTOP_SERVER;
}

/** What the desktop posts on that port. The page posts texts, each of which is sent as one frame. */
export type DesktopServerPortMessage =
  | { readonly type: "open" }
  | { readonly type: "message"; readonly data: string }
  | { readonly type: "error" }
  | { readonly type: "close" };

/** The origin of a server address that a person or a command line gave. */
export function remoteServerOrigin(input: unknown): string {
  if (!isText(input, { max: 2048, empty: true })) throw new TypeError("Invalid server address");
  const url = webUrl(new URL(input).href);
  if (!url || !isSecureOrLoopback(url) || url.pathname !== "/" || url.search !== "" || url.hash !== "") {
    throw new TypeError("Use an HTTPS server origin or a loopback HTTP origin");
  }
  return url.origin;
}

/** A new record with nothing but the known fields. */
export function parseDesktopServerConnection(value: unknown): DesktopServerConnection {
  if (!isRecord(value)) throw new TypeError("Invalid desktop server connection");
  const { origin, accountKey } = value;
  if (typeof origin !== "string" || typeof accountKey !== "string" || !/^[0-9a-f]{64}$/.test(accountKey)) {
    throw new TypeError("Invalid desktop server connection");
  }
  const url = webUrl(origin);
  if (!url || url.origin !== origin || !isSecureOrLoopback(url)) throw new TypeError("Invalid desktop server origin");
  return { origin, accountKey };
}

export function isDesktopServerConnectMessage(value: unknown): value is DesktopServerConnectMessage {
  if (!isRecord(value) || value.type !== CONNECT_DESKTOP_SERVER) return false;
  try {
    parseDesktopServerConnection(value);
    return true;
  } catch {
    return false;
  }
}
