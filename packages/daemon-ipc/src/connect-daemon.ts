import { connect } from "node:net";
import { isFileError } from "@quillmoor/private-files/private-files";
import { DaemonJsonLineChannel } from "./daemon-json-line-channel.ts";
import { exchange, refuseFatal } from "./exchange.ts";
import {
  type DaemonConnectionRole,
  type DaemonHelloFrame,
  type DaemonReadyFrame,
  type DaemonStorageOutcome,
  isDaemonFrame,
  parseStorageSummary,
  QUILLMOOR_DAEMON_BUILD_ID,
  QUILLMOOR_DAEMON_PROTOCOL_VERSION,
} from "./frames.ts";

interface DaemonGreeting {
  readonly endpoint: string;
  readonly authToken: string;
  readonly role: DaemonConnectionRole;
  readonly connectionId: string;
  /** The fingerprint that the daemon must have; null when any will do. */
  readonly expectedFingerprint: string | null;
  /** On app-host connections: the session of the person at the page. */
  readonly humanSession: (() => Promise<string | undefined>) | undefined;
}

/** A connection behind its handshake. What the daemon has sent since then waits in the channel. */
export interface ConnectedDaemonChannel {
  readonly channel: DaemonJsonLineChannel;
  readonly storage: readonly DaemonStorageOutcome[] | undefined;
}

/** Another build of the daemon answers: it can be retired, but not worked with. */
export class DaemonBuildMismatchError extends Error {
  override readonly name = "DaemonBuildMismatchError";

  constructor() {
    super("Quillmoor Daemon protocol/build mismatch");
  }
}

/** The daemon hung up before it had said a word: it is closing, or not yet open. */
export class DaemonNotThereYetError extends Error {
  override readonly name = "DaemonNotThereYetError";
}

const HANDSHAKE_MS = 2500;

/** Whether a connection failed because nobody listens. */
export function isDaemonEndpointUnavailable(error: unknown): boolean {
  return isFileError(error, "ENOENT") || isFileError(error, "ECONNREFUSED");
}

export function helloFrame(
  greeting: Pick<DaemonGreeting, "authToken" | "role" | "connectionId">,
  humanSession?: string,
): DaemonHelloFrame {
  const { authToken, role, connectionId } = greeting;
  return {
    type: "daemon/hello",
    protocolVersion: QUILLMOOR_DAEMON_PROTOCOL_VERSION,
    buildId: QUILLMOOR_DAEMON_BUILD_ID,
    authToken,
    connectionId,
    role,
    ...(humanSession !== undefined && { humanSession }),
  };
}

/** Connects, says who we are, and makes sure that the daemon is the one we know. */
export async function connectDaemon(greeting: DaemonGreeting): Promise<ConnectedDaemonChannel> {
  const channel = new DaemonJsonLineChannel(connect(greeting.endpoint));
  let heard = false;
  try {
    const ready = await exchange(channel, {
      ask: async () => channel.send(helloFrame(greeting, await humanSession(greeting))),
      read(frame) {
        heard = true;
        refuseFatal(frame);
        return isDaemonFrame(frame, "daemon/ready") ? frame : undefined;
      },
      withinMs: HANDSHAKE_MS,
      timedOut: "Timed out connecting to Quillmoor Daemon",
      ended(error) {
        const closed = error ?? new Error("Quillmoor Daemon closed during handshake");
        // A hang-up shows as an end, a reset or a broken pipe, as chance will have it.
        const hungUp = error === null || isFileError(error, "ECONNRESET") || isFileError(error, "EPIPE");
        return hungUp && !heard ? new DaemonNotThereYetError(closed.message, { cause: error }) : closed;
      },
    });
    checkIdentity(ready, greeting.expectedFingerprint);
    return { channel, storage: parseStorageSummary(ready) };
  } catch (error) {
    channel.destroy();
    throw error;
  }
}

async function humanSession(greeting: DaemonGreeting): Promise<string | undefined> {
  if (greeting.role !== "app-host" || !greeting.humanSession) return undefined;
  let session: string | undefined;
  try {
    session = await greeting.humanSession();
  } catch (error) {
    throw error instanceof Error ? error : new Error("Human session unavailable");
  }
  if (!session) throw new Error("Native Human identity is not ready");
  return session;
}

function checkIdentity(ready: DaemonReadyFrame, expectedFingerprint: string | null): void {
  if (
    ready.protocolVersion !== QUILLMOOR_DAEMON_PROTOCOL_VERSION ||
    ready.buildId !== QUILLMOOR_DAEMON_BUILD_ID ||
    (expectedFingerprint !== null && ready.daemonFingerprint !== expectedFingerprint)
  ) {
    throw new DaemonBuildMismatchError();
  }
}
