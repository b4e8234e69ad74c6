import type { Socket } from "node:net";
import { timingSafeEqualBytes } from "@quillmoor/encoding/digests";
import { isRecord, isWholeNumber } from "@quillmoor/encoding/value-rules";
import {
  TERMINAL_OWNER_PROTOCOL,
  type TerminalOwnerAttachedFrame,
  type TerminalOwnerHealthyFrame,
  type TerminalOwnerIncompatibleFrame,
  type TerminalOwnerRequest,
} from "../terminal-protocol.ts";
import type { TerminalEnvironmentLaunch } from "./terminal-environment-launch.ts";
import { readOwnerFrames, sendOwnerFrame } from "./terminal-frames.ts";
import { type TerminalOwnerCore, TerminalRequests } from "./terminal-requests.ts";

const ADMISSION_MS = 5000;
const MAX_REQUESTS = 128;

/** The owner, as its connections see it. */
export interface TerminalConnectionHost extends TerminalOwnerCore {
  readonly token: string | undefined;
  /** Undefined when terminals get no sealed environments here. Fails for what isn't an issuer's key. */
  openLaunch(issuer: unknown): TerminalEnvironmentLaunch | undefined;
  admit(socket: Socket): void;
  /** The owner won't end before this is done. */
  track(work: Promise<void>): void;
}

/** One peer: its first frame says what it wants, and each later one is a request. */
export class TerminalConnection {
  readonly #host: TerminalConnectionHost;
  readonly #socket: Socket;
  readonly #admissionTimer: NodeJS.Timeout;
  #receive = (frame: unknown) => this.#greet(frame);
  #launch: TerminalEnvironmentLaunch | undefined;
  #inFlight = 0;

  constructor(host: TerminalConnectionHost, socket: Socket) {
    this.#host = host;
    this.#socket = socket;
    this.#admissionTimer = setTimeout(() => socket.destroy(), ADMISSION_MS).unref();
    readOwnerFrames(socket, (frame) => this.#receive(frame));
  }

  /** Gives up what was held for the peer's terminals that haven't started. */
  async close(): Promise<void> {
    clearTimeout(this.#admissionTimer);
    await this.#launch?.close();
  }

  /** Runs to its end at once, since the first requests may arrive together with this frame. */
  #greet(frame: unknown): void {
    const { type, protocol, token, environmentIssuer }: Record<string, unknown> = isRecord(frame) ? frame : {};
    if (!isToken(token, this.#host.token)) this.#socket.destroy();
    else if (protocol !== TERMINAL_OWNER_PROTOCOL) this.#answer({ type: "incompatible" });
    else if (type === "probe") this.#answer({ type: "healthy", protocol: TERMINAL_OWNER_PROTOCOL });
    else if (type === "attach") this.#attach(environmentIssuer);
    else this.#answer({ type: "incompatible" });
  }

  #attach(issuer: unknown): void {
    try {
      if (issuer !== undefined) this.#launch = this.#host.openLaunch(issuer);
    } catch {
      this.#answer({ type: "incompatible" });
      return;
    }
    clearTimeout(this.#admissionTimer);
    const requests = new TerminalRequests(this.#host, this.#socket, this.#launch);
    this.#receive = (frame) => this.#request(requests, frame);
    this.#host.admit(this.#socket);
    sendOwnerFrame(this.#socket, {
      type: "attached",
      protocol: TERMINAL_OWNER_PROTOCOL,
      pid: process.pid,
      terminalAdmission: 1,
      ...(this.#launch && { environmentLaunch: 1 }),
    } satisfies TerminalOwnerAttachedFrame);
  }

  /** Answers a peer that gets no more, whatever else it sends. */
  #answer(frame: TerminalOwnerHealthyFrame | TerminalOwnerIncompatibleFrame): void {
    this.#receive = () => {};
    sendOwnerFrame(this.#socket, frame);
    this.#socket.end();
  }

  #request(requests: TerminalRequests, frame: unknown): void {
    if (!isRequest(frame) || this.#inFlight >= MAX_REQUESTS) {
      this.#socket.destroy();
      return;
    }
    this.#inFlight += 1;
    this.#host.track(
      requests.run(frame).then(() => {
        this.#inFlight -= 1;
      }),
    );
  }
}

function isToken(token: unknown, expected: string | undefined): boolean {
  if (expected === undefined) return true;
  return typeof token === "string" && timingSafeEqualBytes(Buffer.from(token), Buffer.from(expected));
}

function isRequest(frame: unknown): frame is TerminalOwnerRequest {
  return (
    isRecord(frame) &&
    isWholeNumber(frame.id, 1) &&
    typeof frame.method === "string" &&
    frame.method.startsWith("process/") &&
    isRecord(frame.identity) &&
    typeof frame.identity.quotaOwner === "string"
  );
}
