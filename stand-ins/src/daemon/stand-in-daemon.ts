import { existsSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { connectDaemon, DaemonBuildMismatchError } from "@quillmoor/daemon-ipc/connect-daemon";
import type { DaemonJsonLineChannel } from "@quillmoor/daemon-ipc/daemon-json-line-channel";
import { DaemonServer, tell } from "@quillmoor/daemon-ipc/daemon-server";
import type { DaemonHelloFrame, DesktopFrame, RelayRequestFrame } from "@quillmoor/daemon-ipc/frames";
import { FileLocked } from "@quillmoor/sqlite-node/exclusive-file";
import { acquireOwnerLock } from "@quillmoor/sqlite-node/writer-lock";
import { closeAll } from "@quillmoor/worker-owner/close-all";
import { StandInAgent } from "../agent.ts";
import { Conversation } from "../conversation.ts";
import { NetworkSide } from "../network-side.ts";
import { isDiskFull } from "../plain-failure.ts";
import { serveTerminals } from "../terminal-line.ts";
import { AccountService } from "./account-service.ts";
import { WorkbenchPages } from "./workbench-pages.ts";

/** How a daemon behaves that isn't as quick, as new or as talkative as it should be. */
export interface DaemonBehaviour {
  readonly buildId?: string;
  /** How long it takes before it listens. */
  readonly startMs?: number;
  /** How long it takes to close, while it hangs up on everybody. */
  readonly closeMs?: number;
  /** Accepts connections and never says a word. */
  readonly silent?: boolean;
  /** How long an input waits for its turn, and a turn lasts. */
  readonly turnMs?: number;
  /** What it says of remote control. */
  readonly relayStatus?: object;
}

interface DaemonOptions extends DaemonBehaviour {
  readonly endpoint: string;
  readonly runtimeDirectory: string;
  /** The server directory. */
  readonly accountDirectory: string;
  readonly authToken: string;
  readonly fingerprint: string;
}

/** How long an older daemon may take to close. */
const CLOSING_MS = 60_000;
const PLACE_LOOK_MS = 100;
const SOCKETS_LOOK_MS = 5000;

/** Another daemon serves the profile already. */
export class DaemonNotNeeded extends Error {
  override readonly name = "DaemonNotNeeded";
}

/**
 * Takes the place of the daemon: it serves a server directory to the desktop of a profile, and goes on without it. One
 * bot works there, for the one person at this machine.
 */
export class StandInDaemon {
  readonly #options: DaemonOptions;
  readonly #startedAt = Date.now();
  readonly #server: DaemonServer;
  readonly #ended = Promise.withResolvers<void>();
  /** What has been opened, first things first. */
  readonly #closers: (() => unknown)[] = [];
  #accounts: AccountService | undefined;
  #pages: WorkbenchPages | undefined;
  #closed: Promise<void> | undefined;

  /** Waits for a closing daemon of the same profile to end. Fails when one serves there. */
  static async start(options: DaemonOptions): Promise<StandInDaemon> {
    const daemon = new StandInDaemon(options);
    try {
      await daemon.#open();
      return daemon;
    } catch (error) {
      await daemon.close();
      throw error;
    }
  }

  private constructor(options: DaemonOptions) {
    this.#options = options;
    // Whoever doesn't ask hears of no failure.
    this.#ended.promise.catch(() => {});
    this.#server = new DaemonServer({
      authToken: options.authToken,
      daemonFingerprint: options.fingerprint,
      buildId: options.buildId,
      silent: options.silent,
      refusal: (hello) =>
        hello.role === "app-host" && !this.#pages?.maySee(hello) ? "Nobody is signed in at this page" : undefined,
      serve: (channel, hello) => this.#serve(channel, hello),
      stop: () => void this.close(),
    });
  }

  /** Done once it has closed, whoever asked for that; fails with what it can't go on after. */
  get ended(): Promise<void> {
    return this.#ended.promise;
  }

  close(): Promise<void> {
    this.#closed ??= this.#close();
    return this.#closed;
  }

  async #open(): Promise<void> {
    const { endpoint, accountDirectory, startMs = 0, turnMs } = this.#options;
    this.#closers.push(await this.#takePlace());
    const accountEndpoint = join(dirname(endpoint), "account.sock");
    const terminalEndpoint = join(dirname(endpoint), "terminal.sock");
    const sockets = [endpoint, accountEndpoint, terminalEndpoint];
    // A daemon that was killed leaves its sockets behind.
    for (const socket of sockets) rmSync(socket, { force: true });
    // The desktop takes a free endpoint for a stopped daemon, so all the rest is closed before.
    this.#closers.push(() => this.#server.close());

    const fail = (error: unknown) => this.#ended.reject(error);
    const agent = new StandInAgent(
      join(accountDirectory, "engine-host.jsonl"),
      (turn, phase) => this.#pages?.tellTurn(turn, phase),
      turnMs,
    );
    const network = await NetworkSide.open(accountDirectory, agent.host, { onFailure: fail });
    this.#closers.push(() => network.close());
    const conversation = await Conversation.open(network);
    const pages = new WorkbenchPages(network, conversation, agent);
    this.#pages = pages;

    const stop = new AbortController();
    const working = workDespiteFullDisk(stop.signal, () =>
      agent.work(network.collaboration, () => conversation.signedInBot(), stop.signal),
    );
    working.catch(fail);
    this.#closers.push(() => {
      stop.abort();
      return working;
    });
    const accounts = new AccountService(network, accountEndpoint, (session) => pages.signOut(session));
    this.#accounts = accounts;
    this.#closers.push(() => accounts.close());
    await accounts.listen();
    this.#closers.push(await serveTerminals(conversation, accountDirectory, terminalEndpoint));
    this.#closers.push(() => pages.close());
    await pause(startMs);
    await this.#server.listen(endpoint);
    const looks = setInterval(() => this.#endWithout(sockets), SOCKETS_LOOK_MS).unref();
    this.#closers.push(() => clearInterval(looks));
  }

  /** Once somebody has removed one, nobody can reach this daemon any more, and it would keep every other one out. */
  #endWithout(sockets: readonly string[]): void {
    const lost = sockets.find((socket) => !existsSync(socket));
    if (lost === undefined) return;
    console.error(`${lost} is gone, and a new daemon has to make it`);
    void this.close();
  }

  async #takePlace(): Promise<() => void> {
    const patience = AbortSignal.timeout(CLOSING_MS);
    for (;;) {
      try {
        return await acquireOwnerLock(join(this.#options.runtimeDirectory, "quillmoor-daemon.lock"));
      } catch (error) {
        if (!isHeldByAnother(error) || patience.aborted) throw error;
      }
      // One that was still starting may be there by now. Else we would follow it, when nobody wants a daemon any more.
      if (await this.#isServed()) throw new DaemonNotNeeded("Another daemon serves already");
      await pause(PLACE_LOOK_MS);
    }
  }

  /** Whether a daemon answers, of whatever build. One that is closing hangs up. */
  async #isServed(): Promise<boolean> {
    const { endpoint, authToken } = this.#options;
    const greeting = { endpoint, authToken, role: "control", connectionId: `probe:${process.pid}` } as const;
    try {
      const { channel } = await connectDaemon({ ...greeting, expectedFingerprint: null, humanSession: undefined });
      channel.close();
      return true;
    } catch (error) {
      return error instanceof DaemonBuildMismatchError;
    }
  }

  async #close(): Promise<void> {
    this.#server.turnAway();
    await pause(this.#options.closeMs ?? 0);
    try {
      await closeAll(this.#closers.reverse());
      this.#ended.resolve();
    } catch (error) {
      this.#ended.reject(error);
    }
  }

  #serve(channel: DaemonJsonLineChannel, hello: DaemonHelloFrame): void {
    if (hello.role === "app-host") {
      this.#pages?.connect(channel, hello);
      return;
    }
    channel.subscribeMessage((received) => {
      const frame = received as DesktopFrame;
      if (frame.type === "account/attach") this.#accounts?.attach(channel).catch(() => channel.close());
      if (frame.type === "relay/request") this.#answerRelay(channel, frame);
    });
  }

  #answerRelay(channel: DaemonJsonLineChannel, { id, action }: RelayRequestFrame): void {
    if (action !== "status") {
      tell(channel, { type: "relay/response", id, ok: false, error: "This daemon has no relay" });
      return;
    }
    const status = { enrolled: false, ...this.#options.relayStatus };
    const result = { ...status, daemonProcessId: process.pid, daemonStartedAt: this.#startedAt };
    tell(channel, { type: "relay/response", id, ok: true, result });
  }
}

/** While the disk is full, the bot keeps what it works on, and tries again. */
async function workDespiteFullDisk(stop: AbortSignal, work: () => Promise<void>): Promise<void> {
  for (;;) {
    try {
      return await work();
    } catch (error) {
      if (stop.aborted || !isDiskFull(error)) throw error;
    }
  }
}

/** A lock that the system doesn't let us write, as on a full disk, fails like one that is held. */
function isHeldByAnother(error: unknown): boolean {
  return error instanceof FileLocked && (error.cause as NodeJS.ErrnoException).syscall === undefined;
}
