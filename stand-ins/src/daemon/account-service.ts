import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { DaemonJsonLineChannel } from "@quillmoor/daemon-ipc/daemon-json-line-channel";
import { tell } from "@quillmoor/daemon-ipc/daemon-server";
import { randomToken, sha256, timingSafeEqualBytes } from "@quillmoor/encoding/digests";
import { thePerson } from "../conversation.ts";
import type { NetworkSide } from "../network-side.ts";

/** A desktop that hosts the account service's windows. Its two secrets are the cookies of the workbench page. */
interface Attachment {
  readonly browserProof: string;
  readonly sessionToken: string;
  /** When it ends, by the clock. */
  readonly until: number;
}

/** Logins hold for eight hours. A new attachment brings a new one, so each ends before. */
const ATTACHMENT_MS = 7.5 * 60 * 60 * 1000;

/** A timer of hours stands still while the machine sleeps, which a login doesn't. So the clock is looked at often. */
const LOOK_MS = 5000;

/** Signs the person at this machine in for each desktop that attaches, and out when it leaves. */
export class AccountService {
  readonly #network: NetworkSide;
  readonly #endpoint: string;
  readonly #onSignedOut: (sessionToken: string) => void;
  readonly #server = createServer((request, response) => this.#answer(request, response));
  readonly #attachments = new Map<DaemonJsonLineChannel, Attachment>();
  readonly #looks = setInterval(() => this.#endOldAttachments(), LOOK_MS).unref();

  constructor(network: NetworkSide, endpoint: string, onSignedOut: (sessionToken: string) => void) {
    this.#network = network;
    this.#endpoint = endpoint;
    this.#onSignedOut = onSignedOut;
  }

  listen(): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#server.once("error", reject);
      this.#server.listen(this.#endpoint, resolve);
    });
  }

  async attach(channel: DaemonJsonLineChannel): Promise<void> {
    const { token: sessionToken } = await this.#network.issueLogin(thePerson());
    const browserProof = randomToken();
    this.#attachments.set(channel, { browserProof, sessionToken, until: Date.now() + ATTACHMENT_MS });
    channel.subscribeClose(() => this.#detach(channel));
    tell(channel, { type: "account/attached", browserProof, sessionToken, endpoint: this.#endpoint });
  }

  close(): Promise<void> {
    clearInterval(this.#looks);
    return new Promise((resolve) => {
      this.#server.close(() => resolve());
      this.#server.closeAllConnections();
    });
  }

  #endOldAttachments(): void {
    for (const [channel, { until }] of this.#attachments) {
      if (Date.now() < until) continue;
      channel.close();
      this.#detach(channel);
    }
  }

  #detach(channel: DaemonJsonLineChannel): void {
    const attachment = this.#attachments.get(channel);
    if (!attachment) return;
    this.#attachments.delete(channel);
    this.#onSignedOut(attachment.sessionToken);
    this.#network.revokeLogin(attachment.sessionToken).catch(() => {
      // The daemon is closing, and the login ends by itself.
    });
  }

  #answer({ url, headers }: IncomingMessage, response: ServerResponse): void {
    if (url !== "/__quillmoor_account/session") reply(response, 404, { error: "missing" });
    else if (this.#isSignedIn(headers.cookie)) reply(response, 200, { displayName: thePerson().displayName });
    else reply(response, 401, { error: "signed_out" });
  }

  #isSignedIn(cookie = ""): boolean {
    const cookies = cookie.split("; ");
    return [...this.#attachments.values()].some(
      ({ browserProof, sessionToken }) =>
        holds(cookies, `qm_desktop_owner=${browserProof}`) && holds(cookies, `qm_human=${sessionToken}`),
    );
  }
}

function holds(cookies: readonly string[], expected: string): boolean {
  return cookies.some((cookie) => timingSafeEqualBytes(sha256(cookie), sha256(expected)));
}

function reply(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { "content-type": "application/json", "cache-control": "no-store" });
  response.end(JSON.stringify(body));
}
