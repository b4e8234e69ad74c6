import type { ChildProcess } from "node:child_process";
import { readFileSync } from "node:fs";
import { connect } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import { bytesToHex, randomBytes, sha256Hex } from "@quillmoor/encoding/digests";
import {
  type ConnectedDaemonChannel,
  connectDaemon,
  DaemonBuildMismatchError,
  DaemonNotThereYetError,
  helloFrame,
  isDaemonEndpointUnavailable,
} from "./connect-daemon.ts";
import { DaemonAccountAttachment, type OpenRemote } from "./daemon-account-attachment.ts";
import { DaemonAppHostConnection } from "./daemon-app-host-connection.ts";
import { DaemonJsonLineChannel } from "./daemon-json-line-channel.ts";
import { type DaemonLaunchOptions, daemonLaunchSpec, daemonLogPath, openDaemonLog } from "./daemon-launch.ts";
import { loadExistingToken, loadOrCreateToken } from "./daemon-token.ts";
import { exchange, refuseFatal } from "./exchange.ts";
import {
  type AccountAttachFrame,
  type DaemonConnectionRole,
  type DaemonShutdownFrame,
  isDaemonFrame,
  type RelayRequestFrame,
} from "./frames.ts";
import { startDetached } from "./start-detached.ts";

export interface DaemonClientOptions extends DaemonLaunchOptions {
  readonly tokenPath: string;
  /** With "existing", the token file must be there already. */
  readonly tokenMode?: "existing";
  /** The session of the person at the page, or none when nobody is signed in. */
  readonly createHumanSession?: () => Promise<string | undefined>;
}

interface StartedDaemon {
  readonly process: ChildProcess;
  /** Fires when it should have been ready. */
  readonly overdue: AbortSignal;
  /** Set once a daemon has answered since: this one, or another that was about to open. */
  answered: boolean;
}

const READY_MS = 12_000;
const CLOSING_MS = 10_000;
const RETRY_MS = 100;
const SHUTDOWN: DaemonShutdownFrame = { type: "daemon/shutdown" };

/**
 * The desktop's one client of its daemon. It keeps no connection and no belief that the daemon runs: each request finds
 * a daemon first, or starts one, and then opens a connection of its own. So a daemon that died is back with the next.
 */
export class QuillmoorDaemonClientManager {
  readonly #options: DaemonClientOptions;
  readonly #authToken: string;
  #expectedFingerprint: string | null;
  #ensureOperation: Promise<void> | undefined;
  /** The daemon that we started last. */
  #started: StartedDaemon | undefined;
  #shuttingDown = false;

  private constructor(options: DaemonClientOptions, authToken: string) {
    this.#options = options;
    this.#authToken = authToken;
    this.#expectedFingerprint = fingerprintOf(options.daemonEntry);
  }

  /** Contacts nobody yet. */
  static async open(options: DaemonClientOptions): Promise<QuillmoorDaemonClientManager> {
    const load = options.tokenMode === "existing" ? loadExistingToken : loadOrCreateToken;
    return new QuillmoorDaemonClientManager(options, load(options.tokenPath));
  }

  /** Done when a daemon of our build answers. */
  async ensureStarted(): Promise<void> {
    this.#refuseWhenShuttingDown();
    this.#ensureOperation ??= this.#probeOrStart().finally(() => {
      this.#ensureOperation = undefined;
    });
    await this.#ensureOperation;
  }

  /** Makes the desktop the host of the account service's windows. */
  attachAccount(origin: string, openRemote: OpenRemote): Promise<DaemonAccountAttachment> {
    return this.#reach(() => this.#attachAccount(origin, openRemote));
  }

  /** Has the daemon run one action of remote control, and answers its result. */
  async requestRelay(action: string, payload?: unknown): Promise<unknown> {
    const id = bytesToHex(randomBytes(8));
    const { channel } = await this.#reach(() => this.#open("control", `relay:${process.pid}:${id}`));
    try {
      const response = await exchange(channel, {
        ask: () => channel.send({ type: "relay/request", id, action, payload } satisfies RelayRequestFrame),
        read(frame) {
          refuseFatal(frame);
          return isDaemonFrame(frame, "relay/response") && frame.id === id ? frame : undefined;
        },
        withinMs: 20_000,
        timedOut: "Timed out waiting for Quillmoor Daemon relay control",
        ended: () => new Error("Quillmoor Daemon closed during relay control request"),
      });
      if (response.ok !== true) throw new Error(response.error ?? "Zevud Ivave action failed");
      return response.result;
    } finally {
      channel.close();
    }
  }

  /** Opens a page's conversation with the daemon, for the person who is signed in. */
  async connectAppHost(connectionId: string): Promise<DaemonAppHostConnection> {
    return new DaemonAppHostConnection(await this.#reach(() => this.#open("app-host", connectionId)));
  }

  /** Ends the daemon, also one that is still starting. Never fails, and starts none. */
  async shutdown(): Promise<void> {
    if (this.#shuttingDown) return;
    this.#shuttingDown = true;
    await this.#ensureOperation?.catch(() => {});
    try {
      const { channel } = await this.#openForShutdown();
      await exchange(channel, {
        ask: () => channel.send(SHUTDOWN),
        read: (frame) => isDaemonFrame(frame, "daemon/shutting-down") || undefined,
        withinMs: 2000,
        timedOut: "Quillmoor Daemon did not answer the shutdown",
        ended: () => new Error("Quillmoor Daemon closed"),
      }).catch(() => {});
      channel.close();
      // One that has heard us may take its time.
      if (!(await this.#endpointCloses())) return;
    } catch {
      // Nobody there to be stopped, or somebody who doesn't listen to us.
    }
    await this.#endStarted();
  }

  /** Finds or starts a daemon for a request, once more if that one has just left. */
  async #reach<Result>(request: () => Promise<Result>): Promise<Result> {
    await this.ensureStarted();
    try {
      this.#refuseWhenShuttingDown();
      return await request();
    } catch (error) {
      if (!isNobodyThere(error)) throw error;
    }
    await this.ensureStarted();
    return request();
  }

  async #attachAccount(origin: string, openRemote: OpenRemote): Promise<DaemonAccountAttachment> {
    const { channel } = await this.#open("control", `account:${process.pid}`);
    try {
      const attached = await exchange(channel, {
        ask: () => channel.send({ type: "account/attach", origin } satisfies AccountAttachFrame),
        read(frame) {
          refuseFatal(frame);
          return isDaemonFrame(frame, "account/attached") ? frame : undefined;
        },
        withinMs: 5000,
        timedOut: "Quillmoor Daemon did not attach the account service",
        ended: () => new DaemonNotThereYetError("Quillmoor Daemon closed before attaching the account service"),
      });
      return new DaemonAccountAttachment(channel, attached, openRemote);
    } catch (error) {
      channel.close();
      throw error;
    }
  }

  async #probeOrStart(mayTryAgain = true): Promise<void> {
    if (await this.#adopt()) return;
    this.#refuseWhenShuttingDown();
    // One that takes its time, perhaps over its databases, gets no other beside it.
    if (!this.#isStarting()) this.#started = await this.#spawnDaemon();
    try {
      await this.#untilReady();
    } catch (error) {
      if (!mayTryAgain || !wasEnded(this.#started?.process)) throw error;
      await this.#probeOrStart(false);
    }
  }

  /** Whether a daemon of our build answers; false when there is none, and none that is just closing. */
  async #adopt(): Promise<boolean> {
    const patience = AbortSignal.timeout(CLOSING_MS);
    for (;;) {
      try {
        await this.#probe();
        return true;
      } catch (error) {
        if (error instanceof DaemonBuildMismatchError) return this.#retireMismatchedDaemon(error);
        if (isDaemonEndpointUnavailable(error)) return false;
        if (!(error instanceof DaemonNotThereYetError) || patience.aborted) {
          throw caused("A process owns the Quillmoor Daemon endpoint but cannot be adopted", error);
        }
      }
      await this.#pause();
    }
  }

  /** Ends a daemon of another build. True when one of ours already serves in its place. */
  async #retireMismatchedDaemon(mismatch: DaemonBuildMismatchError): Promise<boolean> {
    await this.#askOtherBuildToStop();
    const patience = AbortSignal.timeout(CLOSING_MS);
    while (!patience.aborted) {
      try {
        await this.#probe();
        return true;
      } catch (error) {
        if (isDaemonEndpointUnavailable(error)) return false;
        if (!(error instanceof DaemonBuildMismatchError || error instanceof DaemonNotThereYetError)) throw error;
      }
      await this.#pause();
    }
    throw caused("An Quillmoor Daemon from another build did not stop", mismatch);
  }

  /** Takes whatever build answers, which `connectDaemon` wouldn't. */
  async #askOtherBuildToStop(): Promise<void> {
    const channel = new DaemonJsonLineChannel(connect(this.#options.endpoint));
    await exchange(channel, {
      ask: () => channel.send(helloFrame(this.#greeting("control", `retire:${process.pid}`))),
      read(frame) {
        refuseFatal(frame);
        if (isDaemonFrame(frame, "daemon/ready")) channel.send(SHUTDOWN);
        return isDaemonFrame(frame, "daemon/shutting-down") || undefined;
      },
      withinMs: 5000,
      timedOut: "Quillmoor Daemon did not answer the shutdown",
      ended: () => new Error("Quillmoor Daemon closed"),
    }).catch(() => {
      // Whatever it said, the endpoint tells whether it has stopped.
    });
    channel.destroy();
  }

  async #spawnDaemon(): Promise<StartedDaemon> {
    const { daemonEntry, runtimeDirectory } = this.#options;
    // An update may have replaced the file since the last daemon was started from it.
    this.#expectedFingerprint = fingerprintOf(daemonEntry);
    const { executable, args, options } = daemonLaunchSpec(this.#options, this.#authToken);
    const log = await openDaemonLog(runtimeDirectory);
    try {
      const process = await startDetached(executable, args, { ...options, stdio: ["ignore", log.fd, log.fd] });
      return { process, overdue: AbortSignal.timeout(READY_MS), answered: false };
    } finally {
      await log.close();
    }
  }

  /** Fails when the daemon has ended, or takes too long. */
  async #untilReady(): Promise<void> {
    const patience = AbortSignal.timeout(READY_MS);
    let last: unknown;
    while (!patience.aborted) {
      // Asked before the probe: ours may end because another daemon has just opened.
      const isStarting = this.#isStarting();
      try {
        return await this.#probe();
      } catch (error) {
        if (!isNobodyThere(error)) {
          throw caused("The Quillmoor Daemon endpoint became reachable but failed its handshake", error);
        }
        last = error;
        if (!isStarting && isDaemonEndpointUnavailable(error)) break;
      }
      await this.#pause();
    }
    const failure = caused("Quillmoor Daemon did not become ready", last);
    failure.message += `. See ${daemonLogPath(this.#options.runtimeDirectory)}`;
    throw failure;
  }

  /** A daemon that is still starting can be told to stop only once it listens. */
  async #openForShutdown(): Promise<ConnectedDaemonChannel> {
    for (;;) {
      try {
        return await this.#open("control", `shutdown:${process.pid}`);
      } catch (error) {
        if (!this.#isStarting() || this.#started?.overdue.aborted) throw error;
      }
      await pause(RETRY_MS);
    }
  }

  /** Whether a daemon of ours lives that hasn't answered yet. */
  #isStarting(): boolean {
    return this.#started?.answered === false && isRunning(this.#started.process);
  }

  /**
   * Ends a daemon of ours that lives on all the same: it hangs, or it waits for the place of the one that has just stopped,
   * which an earlier desktop was starting when it was killed.
   */
  async #endStarted(): Promise<void> {
    if (!this.#started) return;
    const { process } = this.#started;
    const patience = AbortSignal.timeout(1000);
    while (!patience.aborted && isRunning(process)) await pause(20);
    process.kill("SIGTERM");
  }

  /** Whether nobody listens any more, at the latest after a while. */
  async #endpointCloses(): Promise<boolean> {
    const patience = AbortSignal.timeout(4000);
    while (!patience.aborted) {
      if (!(await accepts(this.#options.endpoint))) return true;
      await pause(80);
    }
    return false;
  }

  async #probe(): Promise<void> {
    const { channel } = await this.#open("control", `probe:${process.pid}`);
    channel.close();
  }

  async #open(role: DaemonConnectionRole, connectionId: string): Promise<ConnectedDaemonChannel> {
    try {
      const connected = await connectDaemon(this.#greeting(role, connectionId));
      this.#noteAnswer();
      return connected;
    } catch (error) {
      if (error instanceof DaemonBuildMismatchError) this.#noteAnswer();
      throw error;
    }
  }

  #noteAnswer(): void {
    if (this.#started) this.#started.answered = true;
  }

  #greeting(role: DaemonConnectionRole, connectionId: string) {
    return {
      endpoint: this.#options.endpoint,
      authToken: this.#authToken,
      role,
      connectionId,
      expectedFingerprint: this.#expectedFingerprint,
      humanSession: this.#options.createHumanSession,
    };
  }

  async #pause(): Promise<void> {
    this.#refuseWhenShuttingDown();
    await pause(RETRY_MS);
    this.#refuseWhenShuttingDown();
  }

  #refuseWhenShuttingDown(): void {
    if (this.#shuttingDown) throw new Error("Quillmoor Daemon is shutting down");
  }
}

/** What a daemon started from this file must report; null when the file can't be read, and any daemon will do. */
function fingerprintOf(daemonEntry: string): string | null {
  try {
    return sha256Hex(readFileSync(daemonEntry));
  } catch {
    return null;
  }
}

function isRunning({ exitCode, signalCode }: ChildProcess): boolean {
  return exitCode === null && signalCode === null;
}

/** Whether somebody has ended it, as a log-out does with every program in no order, or it wasn't needed. */
function wasEnded(daemon: ChildProcess | undefined): boolean {
  return daemon !== undefined && (daemon.exitCode === 0 || daemon.signalCode !== null);
}

/** Whether a connection failed because a daemon has gone, or hasn't come yet. */
function isNobodyThere(error: unknown): boolean {
  return isDaemonEndpointUnavailable(error) || error instanceof DaemonNotThereYetError;
}

function caused(what: string, cause: unknown): Error {
  return new Error(`${what}: ${cause instanceof Error ? cause.message : String(cause)}`, { cause });
}

function accepts(endpoint: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(endpoint);
    socket.once("connect", () => {
      socket.destroy();
      resolve(true);
    });
    socket.on("error", () => resolve(false));
  });
}
