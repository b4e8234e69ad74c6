import type { Socket } from "node:net";
import { isRecord, isText } from "@quillmoor/encoding/value-rules";
import type { TerminalAdmissionClient } from "../journal/terminal-admission-client.ts";
import type { HostProcessService } from "../processes/host-process-service.ts";
import { type ProcessParameters, processParameters } from "../processes/process-parameters.ts";
import { TerminalCapacityError } from "../terminal-limits.ts";
import type { ProcessIdentity, TerminalOwnerReply, TerminalOwnerRequest } from "../terminal-protocol.ts";
import type { TerminalEnvironmentLaunch } from "./terminal-environment-launch.ts";
import { flushed, isBehind, sendOwnerFrame } from "./terminal-frames.ts";

/** Makes the identity with which a request runs from the one that its peer states. */
export type PrepareIdentity = (
  method: string,
  params: unknown,
  identity: ProcessIdentity,
) => ProcessIdentity | PromiseLike<ProcessIdentity>;

/** What the requests of all connections run on. */
export interface TerminalOwnerCore {
  /** Names this run of the owner in the journal. */
  readonly incarnation: string;
  readonly admission: TerminalAdmissionClient;
  readonly service: HostProcessService;
  readonly prepare: PrepareIdentity;
  /** Releases the reservation of a terminal that has ended, in the background. */
  settle(token: string): void;
}

/** A terminal that may start: with this identity, and under the reservation with this token. */
interface AdmittedSpawn {
  readonly identity: ProcessIdentity;
  readonly token: string;
}

/**
 * Of one terminal, these run in the order in which they came. Otherwise typed text would be mixed up, and a place that is
 * given up at once would be reserved after that.
 */
const IN_TURN = new Set([
  "process/writeStdin",
  "process/resizePty",
  "process/kill",
  "process/environmentReserve",
  "process/environmentAbandon",
]);

/** Runs the requests of one connection, side by side, and answers each. */
export class TerminalRequests {
  readonly #core: TerminalOwnerCore;
  readonly #socket: Socket;
  readonly #launch: TerminalEnvironmentLaunch | undefined;
  /** The last request in turn, by process handle. */
  readonly #turns = new Map<unknown, Promise<void>>();

  constructor(core: TerminalOwnerCore, socket: Socket, launch: TerminalEnvironmentLaunch | undefined) {
    this.#core = core;
    this.#socket = socket;
    this.#launch = launch;
  }

  /** Completes when the request is answered, and never fails. */
  async run(request: TerminalOwnerRequest): Promise<void> {
    if (!IN_TURN.has(request.method)) return this.#answer(request);
    const processHandle = isRecord(request.params) ? request.params.processHandle : undefined;
    const turn = (this.#turns.get(processHandle) ?? Promise.resolve()).then(() => this.#answer(request));
    this.#turns.set(processHandle, turn);
    await turn;
    if (this.#turns.get(processHandle) === turn) this.#turns.delete(processHandle);
  }

  async #answer(request: TerminalOwnerRequest): Promise<void> {
    try {
      await this.#perform(request, (result) => this.#reply({ id: request.id, result }));
    } catch (error) {
      const isFull = error instanceof TerminalCapacityError;
      this.#reply({ id: request.id, error: isFull ? "capacity" : "unavailable" });
    }
  }

  #reply(reply: TerminalOwnerReply): void {
    sendOwnerFrame(this.#socket, reply);
  }

  async #perform(request: TerminalOwnerRequest, reply: (result?: unknown) => void): Promise<void> {
    const { method } = request;
    const params = processParameters(request.params);
    if (method === "process/environmentReserve" || method === "process/environmentAbandon") {
      return reply(await this.#changeHold(method, request.identity, params));
    }
    // A prepared directory comes from the owner's own preparation only.
    const { cwd: _, ...identity } = request.identity;
    if (method.startsWith("process/quota")) return reply(await this.#useJournal(method, identity, params));
    if (method === "process/spawn") return this.#spawn(identity, params, reply);

    const prepared = await this.#core.prepare(method, params, identity);
    if (method === "process/attach") {
      // Others may have waited for the same moment, so it looks again.
      while (isBehind(this.#socket) && !this.#socket.destroyed) await flushed(this.#socket);
    }
    if (this.#socket.destroyed) return;
    reply(this.#core.service.dispatchPrepared(method, params, prepared));
  }

  async #spawn(stated: ProcessIdentity, params: ProcessParameters, reply: (result: unknown) => void): Promise<void> {
    const { admission, service } = this.#core;
    const isDelivered = this.#launch !== undefined || stated.launch !== undefined;
    const { identity, token } = await (isDelivered
      ? this.#launchDelivered(stated, params)
      : this.#reserve(stated, params));
    if (this.#socket.destroyed) return admission.release(token);
    let mayRun = false;
    const physical = {
      started: () => {
        mayRun = true;
      },
      exited: () => this.#core.settle(token),
    };
    try {
      // Answered in the same turn: a peer hears of a terminal before it hears from it.
      reply(service.dispatchPrepared("process/spawn", params, identity, physical));
    } catch (error) {
      if (!mayRun) await admission.release(token);
      throw error;
    }
  }

  async #reserve(stated: ProcessIdentity, params: ProcessParameters): Promise<AdmittedSpawn> {
    const { admission, incarnation, prepare } = this.#core;
    const identity = await prepare("process/spawn", params, stated);
    const token = await admission.reserve("local", identity.quotaOwner, incarnation, params.processHandle as string);
    return { identity, token };
  }

  async #launchDelivered(stated: ProcessIdentity, params: ProcessParameters): Promise<AdmittedSpawn> {
    const launch = this.#launch;
    if (launch === undefined) throw new Error("Delivered terminal environment required");
    try {
      if (stated.launch === undefined || stated.lifecycleAuthority === true) {
        throw new Error("Delivered terminal environment required");
      }
      const identity = await this.#core.prepare("process/spawn", params, await launch.open(stated, params));
      return { identity, token: await launch.launched(params, identity.quotaOwner) };
    } catch (error) {
      // What refused the spawn matters more than a hold that can't be given up: it ends by itself.
      await launch.abandon(params).catch(() => {});
      throw error;
    }
  }

  async #changeHold(method: string, identity: ProcessIdentity, params: ProcessParameters): Promise<unknown> {
    const launch = this.#launch;
    const mayHold = isText(identity.quotaOwner, { max: 512, empty: true }) && identity.lifecycleAuthority !== true;
    if (launch === undefined || !mayHold) throw new Error("Delivered terminal environment unavailable");
    if (method === "process/environmentReserve") return launch.reserve(identity, params);
    await launch.abandon(params);
    return {};
  }

  async #useJournal(method: string, identity: ProcessIdentity, params: ProcessParameters): Promise<unknown> {
    if (identity.lifecycleAuthority !== true) throw new Error("Private terminal admission required");
    const { admission } = this.#core;
    const { quotaOwner } = identity;
    // The journal tests each of them.
    const { resource, operation, token, proof } = params as {
      resource: string;
      operation: string;
      token: string;
      proof: unknown;
    };
    switch (method) {
      case "process/quotaProbe":
        return admission.probe();
      case "process/quotaReserve":
        return admission.reserve("remote", quotaOwner, resource, operation);
      case "process/quotaResourceDestroyed":
        return admission.destroyRemoteResource(quotaOwner, resource);
      case "process/quotaRelease":
        if (proof === "exited" || proof === "not-created") return admission.release(token);
    }
    throw new Error("Invalid terminal admission operation");
  }
}
