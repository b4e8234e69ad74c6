/*
 * Speaks the owner's protocol from the client's side. The constructor connects and sends an attach
 * frame; the first frame that comes back settles `answer`, and later ones are either replies,
 * matched to their calls by id, or events, which go to the log. When the socket closes, whatever
 * still waits is settled, so no test hangs on a lost connection.
 */
import type { ChildProcess } from "node:child_process";
import { once } from "node:events";
import { connect, type Socket } from "node:net";
import { setTimeout } from "node:timers/promises";
import { encodeTerminalOwnerFrame, terminalOwnerFrameReader } from "../terminals/owner/terminal-frames.ts";
import {
  type ProcessIdentity,
  type ProcessSpawnParams,
  TERMINAL_OWNER_PROTOCOL,
  type TerminalOwnerAttachFrame,
  type TerminalOwnerEvent,
  type TerminalOwnerReply,
} from "../terminals/terminal-protocol.ts";
import { TerminalLog } from "./terminal-log.ts";

/**
 * Shared by all peers and calls, so its stack shows where this module was loaded, not which call
 * failed.
 */
const LOST = new Error("Connection lost");

/** For tests and benchmarks: a local program that uses the terminal owner through its socket. */
export class TerminalPeer {
  readonly socket: Socket;
  readonly log = new TerminalLog();
  /** The owner's answer to the first frame. */
  readonly answer: Promise<unknown>;
  readonly #identity: ProcessIdentity;
  /**
   * Calls without a reply yet, by request id.
   */
  readonly #calls = new Map<number, PromiseWithResolvers<unknown>>();
  #lastId = 0;

  /** Attaches to an owner that has only just been started as a program. */
  static async attachTo(owner: ChildProcess, endpoint: string): Promise<TerminalPeer> {
    while (owner.exitCode === null && owner.signalCode === null) {
      const peer = new TerminalPeer(endpoint);
      // Null means that the connection closed before any frame came, as it does while nobody
      // listens yet. Each try needs a new peer, since a peer connects only once.
      if ((await peer.answer) !== null) return peer;
      await setTimeout(5);
    }
    throw new Error("The terminal owner couldn't start");
  }

  constructor(endpoint: string, hello: object = {}, identity: Partial<ProcessIdentity> = {}) {
    // The environment given here is the whole one of a new process, so without PATH a shell might
    // not find its programs.
    this.#identity = { quotaOwner: "ada", env: { PATH: process.env.PATH ?? "" }, ...identity };
    this.socket = connect(endpoint);
    const answer = Promise.withResolvers<unknown>();
    this.answer = answer.promise;
    const read = terminalOwnerFrameReader();
    // Replaces itself after the first frame. The loop below reads the variable anew for each
    // frame, so a second frame in the same piece already goes to `#receive`.
    let receive = (frame: unknown) => {
      answer.resolve(frame);
      receive = (later) => this.#receive(later as TerminalOwnerReply | TerminalOwnerEvent);
    };
    this.socket.on("data", (piece) => {
      for (const frame of read(piece)) receive(frame);
    });
    // Without a listener Node would throw the error. The close event follows it and does the work.
    this.socket.on("error", () => {});
    this.socket.on("close", () => {
      // Has no effect once an answer has come.
      answer.resolve(null);
      this.log.end(LOST);
      for (const call of this.#calls.values()) call.reject(LOST);
    });
    const attach: TerminalOwnerAttachFrame = { type: "attach", protocol: TERMINAL_OWNER_PROTOCOL };
    // `hello` comes last and can override any field of the attach frame. The socket holds the
    // frame back until it is connected.
    this.send({ ...attach, ...hello });
  }

  send(frame: object): void {
    this.socket.write(encodeTerminalOwnerFrame(frame));
  }

  /** The result, or an error with the reply's text. */
  call<Result = unknown>(method: string, params?: object, identity: object = {}): Promise<Result> {
    // The close handler has already run by now, so nothing would ever settle a new call.
    if (this.socket.closed) return Promise.reject(LOST);
    this.#lastId += 1;
    const call = Promise.withResolvers<unknown>();
    this.#calls.set(this.#lastId, call);
    this.send({ id: this.#lastId, method: `process/${method}`, params, identity: { ...this.#identity, ...identity } });
    return call.promise as Promise<Result>;
  }

  /** Starts a shell script on a terminal. */
  run(processHandle: string, script: string, identity: object = {}): Promise<unknown> {
    const command = ["sh", "-c", script];
    const params: ProcessSpawnParams = { processHandle, tty: true, command, size: { cols: 80, rows: 24 } };
    return this.call("spawn", params, identity);
  }

  type(processHandle: string, text: string): Promise<unknown> {
    return this.call("writeStdin", { processHandle, deltaBase64: Buffer.from(text).toString("base64") });
  }

  async close(): Promise<void> {
    if (this.socket.closed) return;
    this.socket.destroy();
    // The constructor's close listener was added earlier and runs first, so open calls are
    // rejected before this returns.
    await once(this.socket, "close");
  }

  #receive(frame: TerminalOwnerReply | TerminalOwnerEvent): void {
    // Events carry no id; replies do.
    if (!("id" in frame)) {
      this.log.note(frame);
      return;
    }
    const call = this.#calls.get(frame.id);
    this.#calls.delete(frame.id);
    // The reply's code, such as "capacity", becomes the error's message. A reply without a result
    // resolves to undefined, and one with an unknown id is ignored.
    if ("error" in frame) call?.reject(new Error(frame.error));
    else call?.resolve(frame.result);
  }
}
