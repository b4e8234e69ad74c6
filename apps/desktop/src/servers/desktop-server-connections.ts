import {
  type DesktopServerConnection,
  parseDesktopServerConnection,
  remoteServerOrigin,
} from "@quillmoor/app-host-protocol/remote-server";
import type { Port } from "@quillmoor/desktop-runtime/contract/bridge";
import type { Partition } from "@quillmoor/desktop-runtime/contract/partition";
import type { DesktopRuntime } from "@quillmoor/desktop-runtime/contract/runtime";
import type { AppWindow } from "@quillmoor/desktop-runtime/contract/window";
import { bytesToHex, randomBytes } from "@quillmoor/encoding/digests";
import { readServerCookies, serverPartition } from "./server-partition.ts";
import { ServerSocketBridge } from "./server-socket-bridge.ts";
import { ServerSignInCancelled, signInToServer } from "./sign-in-window.ts";
import { ServerAccessDenied, ServerSignInRequired, verifyDesktopServer } from "./verify-desktop-server.ts";

interface DesktopServerPorts {
  /** The window that a sign-in belongs to. */
  parent(): AppWindow | null;
  /** The page's connection is good for nothing any more. */
  revoked(connection: DesktopServerConnection): void;
  loginTitle(): string;
}

/** What a server takes a person for. It stays in this process; the page holds only its key. */
interface CredentialSession {
  readonly connection: DesktopServerConnection;
  readonly cookie: string;
}

const ATTEMPT_MS = 300_000;

/** The workbench page's ways to remote servers: it finds them, signs the person in, and carries what is said. */
export class DesktopServerConnections {
  readonly #runtime: DesktopRuntime;
  readonly #ports: DesktopServerPorts;
  readonly #attempts = new Map<string, AbortController>();
  readonly #bridges = new Set<ServerSocketBridge>();
  readonly #sessions = new Map<string, CredentialSession>();
  #closed = false;

  constructor(runtime: DesktopRuntime, ports: DesktopServerPorts) {
    this.#runtime = runtime;
    this.#ports = ports;
  }

  /**
   * Finds the server at an address and has the person sign in where it wants that. Null when they don't, or when this
   * attempt was cancelled; another one cancels it.
   */
  async prepare(id: string, address: string): Promise<DesktopServerConnection | null> {
    if (this.#closed || !/^[A-Za-z0-9-]{1,100}$/.test(id) || this.#attempts.has(id)) {
      throw new Error("Invalid server configuration attempt");
    }
    for (const other of this.#attempts.keys()) this.cancel(other);
    const attempt = new AbortController();
    this.#attempts.set(id, attempt);
    const limit = setTimeout(() => attempt.abort(), ATTEMPT_MS);
    try {
      return await this.#connect(remoteServerOrigin(address), attempt.signal);
    } catch (error) {
      if (attempt.signal.aborted || error instanceof ServerSignInCancelled) return null;
      throw error;
    } finally {
      clearTimeout(limit);
      // What still asks the server stops.
      attempt.abort();
      if (this.#attempts.get(id) === attempt) this.#attempts.delete(id);
    }
  }

  cancel(id: string): void {
    this.#attempts.get(id)?.abort();
    this.#attempts.delete(id);
  }

  /** Whether a stored connection still serves: itself, one in its place, or null. */
  async validate(value: unknown): Promise<DesktopServerConnection | null> {
    const connection = parseDesktopServerConnection(value);
    if (this.#closed) return null;
    if (this.#sessionOf(connection)) return connection;
    try {
      return await this.#verify(connection.origin);
    } catch (error) {
      if (error instanceof ServerSignInRequired || error instanceof ServerAccessDenied) return null;
      throw error;
    }
  }

  /** Joins a page's port to the server. All that goes wrong is told on the port. */
  connect(value: unknown, port: Port): void {
    const connection = parseDesktopServerConnection(value);
    const bridge = new ServerSocketBridge(port, () => this.#bridges.delete(bridge));
    this.#bridges.add(bridge);
    const session = this.#sessionOf(connection);
    if (this.#closed) bridge.fail();
    else if (session) void this.#open(bridge, session);
    else {
      this.#ports.revoked(connection);
      bridge.fail();
    }
  }

  /** The page that held the connections is gone, or another document has taken its place. */
  releaseRenderer(): void {
    for (const id of this.#attempts.keys()) this.cancel(id);
    for (const bridge of this.#bridges) bridge.close();
    this.#sessions.clear();
  }

  close(): void {
    this.#closed = true;
    this.releaseRenderer();
  }

  async #connect(origin: string, signal: AbortSignal): Promise<DesktopServerConnection> {
    const verify = () => this.#verify(origin, signal);
    try {
      return await verify();
    } catch (error) {
      if (!(error instanceof ServerSignInRequired)) throw error;
    }
    return signInToServer(this.#runtime, {
      origin,
      partition: serverPartition(this.#runtime, origin),
      title: this.#ports.loginTitle(),
      parent: this.#ports.parent(),
      signal,
      verify,
    });
  }

  async #verify(origin: string, signal?: AbortSignal): Promise<DesktopServerConnection> {
    const partition = serverPartition(this.#runtime, origin);
    await verifyDesktopServer(origin, partition, signal);
    return this.#credentialSession(origin, partition, signal);
  }

  /** The connection for the cookies that the server's partition holds now. */
  async #credentialSession(
    origin: string,
    partition: Partition,
    signal?: AbortSignal,
  ): Promise<DesktopServerConnection> {
    const cookie = await readServerCookies(partition, origin);
    signal?.throwIfAborted();
    for (const session of this.#sessions.values()) {
      if (session.connection.origin === origin && session.cookie === cookie) return session.connection;
    }
    const connection = { origin, accountKey: bytesToHex(randomBytes(32)) };
    this.#sessions.set(connection.accountKey, { connection, cookie });
    return connection;
  }

  #sessionOf({ origin, accountKey }: DesktopServerConnection): CredentialSession | undefined {
    const session = this.#sessions.get(accountKey);
    return session?.connection.origin === origin ? session : undefined;
  }

  async #open(bridge: ServerSocketBridge, { connection, cookie }: CredentialSession): Promise<void> {
    const { origin, accountKey } = connection;
    try {
      const userAgent = await serverPartition(this.#runtime, origin).userAgent();
      bridge.open({ origin, cookie, userAgent }, () => {
        this.#sessions.delete(accountKey);
        this.#ports.revoked(connection);
      });
    } catch {
      bridge.fail();
    }
  }
}
