import type { DaemonJsonLineChannel } from "./daemon-json-line-channel.ts";
import {
  type AccountAttachedFrame,
  type AccountOpenRemoteFrame,
  type AccountOpenRemoteResultFrame,
  isDaemonFrame,
} from "./frames.ts";

/** Opens the window of a remote server. */
export type OpenRemote = (origin: string) => Promise<unknown>;

/** The desktop as host of the account service's windows, for as long as the daemon keeps the connection. */
export class DaemonAccountAttachment {
  readonly browserProof: string;
  readonly sessionToken: string;
  readonly endpoint: string;
  readonly #channel: DaemonJsonLineChannel;

  constructor(channel: DaemonJsonLineChannel, attached: AccountAttachedFrame, openRemote: OpenRemote) {
    this.#channel = channel;
    this.browserProof = attached.browserProof;
    this.sessionToken = attached.sessionToken;
    this.endpoint = attached.endpoint;
    channel.subscribeMessage((frame) => {
      if (isDaemonFrame(frame, "account/open-remote")) void this.#openRemote(frame, openRemote);
    });
  }

  /** The listener hears once that the daemon has ended the attachment, also when that came before. */
  subscribeClose(listener: () => void): () => void {
    return this.#channel.subscribeClose(() => listener());
  }

  /** Calls no listener any more. */
  close(): void {
    this.#channel.close();
  }

  async #openRemote({ id, origin }: AccountOpenRemoteFrame, openRemote: OpenRemote): Promise<void> {
    const ok = await Promise.resolve(origin)
      .then(openRemote)
      .then(
        () => true,
        () => false,
      );
    try {
      this.#channel.send({ type: "account/open-remote-result", id, ok } satisfies AccountOpenRemoteResultFrame);
    } catch {
      // The attachment has ended meanwhile, and nobody waits for the result.
    }
  }
}
