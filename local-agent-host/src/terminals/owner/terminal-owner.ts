import { once } from "node:events";
import { chmodSync, realpathSync, rmSync } from "node:fs";
import { createServer, type Socket } from "node:net";
import { isMainThread } from "node:worker_threads";
import { bytesToHex, randomBytes } from "@quillmoor/encoding/digests";
import { acquireOwnerLock } from "@quillmoor/sqlite-node/writer-lock";
import { closeAll } from "@quillmoor/worker-owner/close-all";
import { openTerminalAdmission, type TerminalAdmissionClient } from "../journal/terminal-admission-client.ts";
import { HostProcessService } from "../processes/host-process-service.ts";
import type { TerminalOwnerEvent } from "../terminal-protocol.ts";
import { TerminalConnection, type TerminalConnectionHost } from "./terminal-connection.ts";
import { createTerminalEnvironmentLaunch, type TerminalEnvironmentLaunch } from "./terminal-environment-launch.ts";
import { encodeOutputFrame, encodeTerminalOwnerFrame, isBehind, writeOwnerFrame } from "./terminal-frames.ts";
import type { PrepareIdentity } from "./terminal-requests.ts";

export interface TerminalOwnerOptions {
  /** What every peer must begin with. */
  readonly token?: string;
  /** Whether peers may start terminals with sealed environments, which need a `prepare` that adds PATH and HOME. */
  readonly environmentLaunch?: boolean;
  readonly prepare?: PrepareIdentity;
  /** Called when there was neither a peer nor a running terminal for `idleMs`. */
  readonly onIdle?: () => void;
  readonly idleMs?: number;
}

const MAX_CONNECTIONS = 32;
const IDLE_MS = 60_000;
const windows = process.platform === "win32";

/** Serves the terminals of a private directory to local peers, until the function that it returns is called. */
export async function startTerminalPtyOwner(
  directory: string,
  endpoint: string,
  options: TerminalOwnerOptions = {},
): Promise<() => Promise<void>> {
  const unlock = await acquireOwnerLock(`${realpathSync(directory)}.lock`);
  let admission: TerminalAdmissionClient;
  try {
    admission = await openTerminalAdmission(directory);
  } catch (error) {
    unlock();
    throw error;
  }
  const owner = new TerminalOwner(endpoint, options, admission, unlock);
  try {
    await owner.listen();
  } catch (error) {
    // The reason matters more than what else may fail now.
    await owner.stop().catch(() => {});
    throw error;
  }
  return () => owner.stop();
}

class TerminalOwner implements TerminalConnectionHost {
  readonly incarnation = bytesToHex(randomBytes(32));
  readonly admission: TerminalAdmissionClient;
  readonly service = new HostProcessService({ peersLag: () => this.#peersLag() });
  readonly prepare: PrepareIdentity;
  readonly token: string | undefined;
  readonly #endpoint: string;
  readonly #options: TerminalOwnerOptions;
  readonly #unlock: () => void;
  readonly #server = createServer((socket) => this.#connect(socket));
  readonly #connections = new Map<Socket, TerminalConnection>();
  readonly #admitted = new Set<Socket>();
  readonly #underway = new Set<Promise<void>>();
  #attachments = 0;
  #idleTimer: NodeJS.Timeout | undefined;
  #stopping = false;
  /** Whether the journal still holds a terminal that has ended. */
  #admissionFailed = false;

  constructor(endpoint: string, options: TerminalOwnerOptions, admission: TerminalAdmissionClient, unlock: () => void) {
    this.#endpoint = endpoint;
    this.#options = options;
    this.#unlock = unlock;
    this.admission = admission;
    this.token = options.token;
    this.prepare = options.prepare ?? ((_method, _params, identity) => identity);
    this.service.subscribe((event) => this.#publish(event));
  }

  async listen(): Promise<void> {
    if (!windows) rmSync(this.#endpoint, { force: true });
    const listening = once(this.#server, "listening");
    withoutOthers(() => this.#server.listen(this.#endpoint));
    if (!windows && this.#server.listening) chmodSync(this.#endpoint, 0o600);
    await listening;
    this.#idleCheck();
  }

  async stop(): Promise<void> {
    if (this.#stopping) return;
    this.#stopping = true;
    clearTimeout(this.#idleTimer);
    await Promise.all([...this.#connections.values()].map((connection) => connection.close()));
    await this.service.shutdown();
    for (const socket of this.#connections.keys()) socket.destroy();
    await new Promise((resolve) => this.#server.close(resolve));
    await closeAll([() => this.#closeJournal(), this.#unlock]);
  }

  openLaunch(issuer: unknown): TerminalEnvironmentLaunch | undefined {
    if (this.#options.environmentLaunch !== true) return undefined;
    this.#attachments += 1;
    const { admission: journal, incarnation } = this;
    const instance = `terminal:${incarnation}:${this.#attachments}`;
    // Whether it is a key is tested where it is parsed.
    return createTerminalEnvironmentLaunch({ journal, incarnation, issuer: issuer as string, instance });
  }

  admit(socket: Socket): void {
    this.#admitted.add(socket);
    this.#idleCheck();
  }

  track(work: Promise<void>): void {
    this.#underway.add(work);
    void work.then(() => this.#underway.delete(work));
  }

  settle(token: string): void {
    this.admission.release(token).catch(() => {
      this.#admissionFailed = true;
    });
  }

  #connect(socket: Socket): void {
    if (this.#connections.size >= MAX_CONNECTIONS) {
      socket.destroy();
      return;
    }
    const connection = new TerminalConnection(this, socket);
    this.#connections.set(socket, connection);
    // What there is to do about it is done when the socket closes, which follows.
    socket.on("error", () => {});
    socket.on("close", () => {
      this.#connections.delete(socket);
      this.#admitted.delete(socket);
      this.#idleCheck();
      this.track(connection.close());
    });
  }

  #publish(event: TerminalOwnerEvent): void {
    const isOutput = event.method === "process/outputDelta";
    const frame = isOutput ? encodeOutputFrame(event.params) : encodeTerminalOwnerFrame(event);
    for (const socket of this.#admitted) writeOwnerFrame(socket, frame);
    if (event.method === "process/exited") this.#idleCheck();
  }

  #peersLag(): boolean {
    for (const socket of this.#admitted) if (isBehind(socket)) return true;
    return false;
  }

  #isIdle(): boolean {
    return !this.#stopping && this.#admitted.size === 0 && this.service.runningCount === 0;
  }

  #idleCheck(): void {
    const { onIdle, idleMs = IDLE_MS } = this.#options;
    if (onIdle === undefined) return;
    if (!this.#isIdle()) {
      clearTimeout(this.#idleTimer);
      this.#idleTimer = undefined;
      return;
    }
    this.#idleTimer ??= setTimeout(() => {
      this.#idleTimer = undefined;
      if (this.#isIdle()) onIdle();
    }, idleMs);
  }

  async #closeJournal(): Promise<void> {
    // With too many calls pending, the journal would be torn down in the middle of them.
    await Promise.all(this.#underway);
    await this.admission.close();
    if (this.#admissionFailed) throw new Error("Terminal admission settlement unconfirmed");
  }
}

/** What is made here is closed to other users from the start: who connects before a `chmod` stays connected. */
function withoutOthers(make: () => void): void {
  // A worker can't set it, since it belongs to the whole process.
  const umask = isMainThread ? process.umask(0o077) : undefined;
  try {
    make();
  } finally {
    if (umask !== undefined) process.umask(umask);
  }
}
