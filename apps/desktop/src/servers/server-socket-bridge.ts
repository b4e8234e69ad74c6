import type { DesktopServerPortMessage } from "@quillmoor/app-host-protocol/remote-server";
import type { Port } from "@quillmoor/desktop-runtime/contract/bridge";
import { utf8ByteLength } from "@quillmoor/encoding/digests";
import { WebSocket } from "ws";
import { appserverUrl } from "./server-partition.ts";

const HANDSHAKE_MS = 10_000;
const INCOMING_LIMIT = 100 * 1024 * 1024;
const OUTGOING_LIMIT = 16 * 1024 * 1024;

interface ServerCredentials {
  readonly origin: string;
  readonly cookie: string;
  readonly userAgent: string;
}

/** Joins a page's port to the WebSocket of a remote server, until one of them ends. */
export class ServerSocketBridge {
  readonly #port: Port;
  readonly #onClosed: () => void;
  #socket: WebSocket | undefined;
  #closed = false;

  constructor(port: Port, onClosed: () => void) {
    this.#port = port;
    this.#onClosed = onClosed;
    port.on("closed", () => this.close());
    port.on("message", (message) => this.#send(message));
    port.on("caughtUp", () => this.#socket?.resume());
    port.start();
  }

  /** @param refused the server doesn't accept the credentials any more */
  open({ origin, cookie, userAgent }: ServerCredentials, refused: () => void): void {
    if (this.#closed) return;
    const socket = new WebSocket(appserverUrl(origin).replace(/^http/, "ws"), {
      headers: { origin, "user-agent": userAgent, cookie },
      handshakeTimeout: HANDSHAKE_MS,
      maxPayload: INCOMING_LIMIT,
    });
    this.#socket = socket;
    socket.on("open", () => this.#tell({ type: "open" }));
    socket.on("message", (data, isBinary) => {
      if (!isBinary) this.#tell({ type: "message", data: String(data) });
      // The server sends faster than the page reads.
      if (this.#port.isBehind) socket.pause();
    });
    // Raised also by our own end of a socket that isn't open yet.
    socket.on("error", () => this.fail());
    socket.on("close", () => this.#endWith({ type: "close" }));
    socket.on("unexpected-response", (_request, response) => {
      if (response.statusCode === 401 || response.statusCode === 403) refused();
      this.fail();
    });
  }

  fail(): void {
    this.#endWith({ type: "error" });
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#socket?.terminate();
    this.#port.close();
    this.#onClosed();
  }

  #send(message: unknown): void {
    if (this.#closed) return;
    if (
      typeof message === "string" &&
      utf8ByteLength(message) <= OUTGOING_LIMIT &&
      this.#socket?.readyState === WebSocket.OPEN
    ) {
      this.#socket.send(message);
    } else this.fail();
  }

  #tell(message: DesktopServerPortMessage): void {
    if (!this.#closed) this.#port.post(message);
  }

  #endWith(message: DesktopServerPortMessage): void {
    this.#tell(message);
    this.close();
  }
}
