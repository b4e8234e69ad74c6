/// <reference lib="dom" />
import {
  APP_HOST_PROTOCOL_VERSION,
  type AppHostFatalMessage,
  CONNECT_APP_HOST_MESSAGE,
  type ConnectAppHostMessage,
} from "@quillmoor/app-host-protocol/app-host";
import {
  type HostAnswer,
  type HostFrameMessage,
  type HostNotice,
  type HostRequest,
  type HostStatusMessage,
  LOCAL_HOST,
} from "./host-messages.ts";

const FIRST_RETRY_MS = 250;
const LAST_RETRY_MS = 5000;

interface DaemonLineObserver {
  connected(status: HostStatusMessage["status"]): void;
  lost(): void;
  notice(notice: HostNotice): void;
}

/** The line went while the daemon owed an answer. What was asked may have been done all the same. */
export class LineLost extends Error {
  override readonly name = "LineLost";
}

/** The page's line to the daemon. One that is lost is opened again, for as long as the page lives. */
export class DaemonLine {
  readonly #observer: DaemonLineObserver;
  readonly #asked = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
  #lastId = 0;
  #retryMs = FIRST_RETRY_MS;
  #port: MessagePort | null = null;

  constructor(observer: DaemonLineObserver) {
    this.#observer = observer;
  }

  open(): void {
    const { port1, port2 } = new MessageChannel();
    this.#port = port1;
    port1.addEventListener("message", ({ data }) => this.#receive(port1, data));
    port1.addEventListener("close", () => this.#lose(port1));
    port1.start();
    const message: ConnectAppHostMessage = {
      type: CONNECT_APP_HOST_MESSAGE,
      protocolVersion: APP_HOST_PROTOCOL_VERSION,
      rendererId: crypto.randomUUID(),
    };
    window.postMessage(message, location.origin, [port2]);
  }

  ask(method: string, params: object): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (!this.#port) throw new LineLost();
      const id = ++this.#lastId;
      this.#asked.set(id, { resolve, reject });
      const frame = JSON.stringify({ id, method, params } satisfies HostRequest);
      this.#port.postMessage({ type: "host/frame", hostId: LOCAL_HOST, frame } satisfies HostFrameMessage);
    });
  }

  #receive(port: MessagePort, message: HostStatusMessage | HostFrameMessage | AppHostFatalMessage): void {
    if (port !== this.#port) return;
    if (message.type === "fatal") {
      this.#lose(port);
    } else if (message.type === "host/status") {
      this.#retryMs = FIRST_RETRY_MS;
      this.#observer.connected(message.status);
    } else {
      const frame: HostAnswer | HostNotice = JSON.parse(message.frame);
      if ("id" in frame) this.#settle(frame);
      else this.#observer.notice(frame);
    }
  }

  #settle({ id, result, error }: HostAnswer): void {
    const asked = this.#asked.get(id);
    this.#asked.delete(id);
    if (error) asked?.reject(new Error(error.message));
    else asked?.resolve(result);
  }

  #lose(port: MessagePort): void {
    if (port !== this.#port) return;
    this.#port = null;
    port.close();
    const asked = [...this.#asked.values()];
    this.#asked.clear();
    for (const { reject } of asked) reject(new LineLost());
    this.#observer.lost();
    setTimeout(() => this.open(), this.#retryMs);
    this.#retryMs = Math.min(this.#retryMs * 2, LAST_RETRY_MS);
  }
}
