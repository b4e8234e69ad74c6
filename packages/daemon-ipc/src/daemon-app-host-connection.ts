import type { ConnectedDaemonChannel } from "./connect-daemon.ts";
import { type AppHostMessageFrame, type DaemonStorageOutcome, isDaemonFrame } from "./frames.ts";

/** One page's conversation with the daemon. What arrives before anybody listens waits for the first listener. */
export class DaemonAppHostConnection {
  readonly storage: readonly DaemonStorageOutcome[] | undefined;
  readonly #channel: ConnectedDaemonChannel["channel"];

  constructor({ channel, storage }: ConnectedDaemonChannel) {
    this.#channel = channel;
    this.storage = storage;
  }

  send(payload: unknown): void {
    this.#channel.send({ type: "app-host/message", payload } satisfies AppHostMessageFrame);
  }

  subscribeMessage(listener: (payload: unknown) => void): () => void {
    return this.#channel.subscribeMessage((frame) => {
      if (isDaemonFrame(frame, "app-host/message")) listener(frame.payload);
    });
  }

  /** The listener hears once of an end that wasn't our doing, also when that came before: its error, or null. */
  subscribeClose(listener: (error: Error | null) => void): () => void {
    return this.#channel.subscribeClose(listener);
  }

  /** Calls no listener any more. */
  close(): void {
    this.#channel.close();
  }
}
