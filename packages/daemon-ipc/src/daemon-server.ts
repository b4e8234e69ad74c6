import { createServer, type Socket } from "node:net";
import { sha256, timingSafeEqualBytes } from "@quillmoor/encoding/digests";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { DaemonJsonLineChannel } from "./daemon-json-line-channel.ts";
import {
  type DaemonFrame,
  type DaemonHelloFrame,
  type DaemonStorageOutcome,
  type DesktopFrame,
  QUILLMOOR_DAEMON_BUILD_ID,
  QUILLMOOR_DAEMON_PROTOCOL_VERSION,
} from "./frames.ts";

export interface DaemonServerOptions {
  readonly authToken: string;
  readonly daemonFingerprint: string;
  readonly buildId?: string | undefined;
  readonly storageOutcomes?: readonly DaemonStorageOutcome[];
  /** Accepts connections and never says a word. */
  readonly silent?: boolean | undefined;
  /** Why somebody with the right token is refused all the same. */
  refusal?(hello: DaemonHelloFrame): string | undefined;
  /** Takes a connection over, right behind its ready frame. */
  serve?(channel: DaemonJsonLineChannel, hello: DaemonHelloFrame): void;
  /** Somebody has asked the daemon to end, and been answered. */
  stop?(): void;
}

/** The daemon's side of the line: who may connect, and in which order it ends. What it serves is up to its owner. */
export class DaemonServer {
  readonly #options: DaemonServerOptions;
  readonly #server = createServer((socket) => this.#accept(socket));
  readonly #channels = new Set<DaemonJsonLineChannel>();
  #turnsAway = false;

  constructor(options: DaemonServerOptions) {
    this.#options = options;
  }

  /** How many connections are open. */
  get connections(): number {
    return this.#channels.size;
  }

  listen(endpoint: string): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#server.once("error", reject);
      this.#server.listen(endpoint, resolve);
    });
  }

  /** From now on a new connection ends without a frame. */
  turnAway(): void {
    this.#turnsAway = true;
  }

  /** Ends every connection, and gives the endpoint up. */
  close(): Promise<void> {
    const closed = new Promise<void>((resolve) => this.#server.close(() => resolve()));
    for (const channel of this.#channels) channel.close();
    return closed;
  }

  #accept(socket: Socket): void {
    if (this.#turnsAway) {
      socket.destroy();
      return;
    }
    const channel = new DaemonJsonLineChannel(socket);
    this.#channels.add(channel);
    socket.once("close", () => this.#channels.delete(channel));
    const unsubscribe = channel.subscribeMessage((frame) => {
      if (this.#options.silent) return;
      unsubscribe();
      const refusal = this.#hasToken(frame)
        ? this.#options.refusal?.(frame)
        : "The first frame names no token of this daemon";
      if (refusal === undefined) this.#greet(channel, frame as DaemonHelloFrame);
      else refuse(channel, "UNAUTHORIZED", refusal);
    });
  }

  #hasToken(frame: unknown): frame is DaemonHelloFrame {
    return (
      isRecord(frame) &&
      frame.type === "daemon/hello" &&
      typeof frame.authToken === "string" &&
      timingSafeEqualBytes(sha256(frame.authToken), sha256(this.#options.authToken))
    );
  }

  #greet(channel: DaemonJsonLineChannel, hello: DaemonHelloFrame): void {
    const { buildId = QUILLMOOR_DAEMON_BUILD_ID, daemonFingerprint, storageOutcomes } = this.#options;
    tell(channel, {
      type: "daemon/ready",
      protocolVersion: QUILLMOOR_DAEMON_PROTOCOL_VERSION,
      buildId,
      daemonFingerprint,
      ...(storageOutcomes && { storageOutcomes }),
    });
    this.#options.serve?.(channel, hello);
    if (hello.role !== "control") return;
    channel.subscribeMessage((frame) => {
      if ((frame as DesktopFrame).type !== "daemon/shutdown") return;
      tell(channel, { type: "daemon/shutting-down" });
      this.#options.stop?.();
    });
  }
}

export function refuse(channel: DaemonJsonLineChannel, code: string, message: string): void {
  tell(channel, { type: "daemon/fatal", code, message });
  channel.close();
}

/** Says something to a desktop that may have left. */
export function tell(channel: DaemonJsonLineChannel, frame: DaemonFrame): void {
  try {
    channel.send(frame);
  } catch {
    // It has left.
  }
}
