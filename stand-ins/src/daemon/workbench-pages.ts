import type { DaemonJsonLineChannel } from "@quillmoor/daemon-ipc/daemon-json-line-channel";
import { tell } from "@quillmoor/daemon-ipc/daemon-server";
import { type DaemonHelloFrame, isDaemonFrame } from "@quillmoor/daemon-ipc/frames";
import { isRecord } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { WorkerOwnerUnavailable } from "@quillmoor/worker-owner/client";
import type { StandInAgent, Turn } from "../agent.ts";
import type { Conversation } from "../conversation.ts";
import type { NetworkSide } from "../network-side.ts";
import {
  type HostAnswer,
  type HostFrameMessage,
  type HostNotice,
  type HostStatusMessage,
  LOCAL_HOST,
} from "../workbench/host-messages.ts";

/**
 * The commands that a page may give in its person's name. The service knows others, one of which answers a bearer
 * token, and leaves it to us who may name them.
 */
const COMMANDS: ReadonlySet<string> = new Set([
  "send",
  "quillmoor/channels/direct/open",
  "quillmoor/channels/sync",
  "quillmoor/channels/messages/list",
]);

/** Serves the conversation to every page that is connected, and tells them of the turns that work on it. */
export class WorkbenchPages {
  readonly #network: NetworkSide;
  readonly #conversation: Conversation;
  readonly #agent: StandInAgent;
  /** Each page's channel, with the session of its person. */
  readonly #pages = new Map<DaemonJsonLineChannel, string>();

  constructor(network: NetworkSide, conversation: Conversation, agent: StandInAgent) {
    this.#network = network;
    this.#conversation = conversation;
    this.#agent = agent;
  }

  maySee({ humanSession }: DaemonHelloFrame): boolean {
    return this.#network.accounts.authenticate(humanSession) !== null;
  }

  connect(channel: DaemonJsonLineChannel, { humanSession }: DaemonHelloFrame): void {
    this.#pages.set(channel, humanSession!);
    channel.subscribeClose(() => this.#pages.delete(channel));
    channel.subscribeMessage((frame) => {
      if (isDaemonFrame(frame, "app-host/message")) void this.#answer(channel, frame.payload);
    });
    const { botId } = this.#conversation;
    const botName = this.#network.actors.get(botId)!.displayName;
    post(channel, { type: "host/status", hostId: LOCAL_HOST, status: { state: "ready", botId, botName } });
    // Else a desktop whose page was reloaded would count no task, and quit without asking.
    if (this.#agent.running) postFrame(channel, this.#notice(this.#agent.running, "started"));
  }

  tellTurn(turn: Turn, phase: "started" | "completed"): void {
    for (const channel of this.#pages.keys()) postFrame(channel, this.#notice(turn, phase));
  }

  /** Ends the pages of a session. They come back with the next one. */
  signOut(session: string): void {
    for (const [channel, held] of this.#pages) {
      if (held !== session) continue;
      this.#pages.delete(channel);
      channel.close();
    }
  }

  /** Ends all pages. What they have asked for is for the next daemon: a closing one would refuse it. */
  close(): void {
    for (const channel of this.#pages.keys()) channel.close();
    this.#pages.clear();
  }

  async #answer(channel: DaemonJsonLineChannel, payload: unknown): Promise<void> {
    const request = parseRequest(payload);
    const session = this.#pages.get(channel);
    if (!request || session === undefined) return;
    const { id, method, params } = request;
    try {
      const login = this.#network.accounts.authenticate(session);
      // The page comes back with its next session, and then asks again.
      if (!login) return this.signOut(session);
      postFrame(channel, { id, result: await this.#run(login.context, method, params) });
    } catch (error) {
      // Whether it was done, only the next daemon knows, and the page asks that one again.
      if (error instanceof WorkerOwnerUnavailable) return channel.close();
      postFrame(channel, { id, error: { message: error instanceof Error ? error.message : String(error) } });
    }
  }

  async #run(person: ActorContext, method: string, params: unknown): Promise<unknown> {
    const { collaboration } = this.#network;
    if (method === "request/get" && isRecord(params)) {
      const { state, reason } = collaboration.getRequest(person, String(params.requestId));
      return { state, reason };
    }
    if (!COMMANDS.has(method)) throw new Error("method_not_found");
    return collaboration.communicate(person, method, params);
  }

  #notice({ turnId }: Turn, phase: "started" | "completed"): HostNotice {
    const { threadId } = this.#network.collaboration.binding(this.#conversation.botId)!;
    return { method: `turn/${phase}`, params: { threadId, turnId } };
  }
}

function parseRequest(payload: unknown): { id: number; method: string; params: unknown } | null {
  if (!isRecord(payload) || payload.type !== "host/frame" || typeof payload.frame !== "string") return null;
  let request: unknown;
  try {
    request = JSON.parse(payload.frame);
  } catch {
    return null;
  }
  if (!isRecord(request)) return null;
  const { id, method, params } = request;
  return typeof id === "number" && typeof method === "string" ? { id, method, params } : null;
}

function postFrame(channel: DaemonJsonLineChannel, frame: HostAnswer | HostNotice): void {
  post(channel, { type: "host/frame", hostId: LOCAL_HOST, frame: JSON.stringify(frame) });
}

function post(channel: DaemonJsonLineChannel, payload: HostStatusMessage | HostFrameMessage): void {
  tell(channel, { type: "app-host/message", payload });
}
