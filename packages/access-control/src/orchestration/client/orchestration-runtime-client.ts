/*
 * Gives callers typed methods for the commands of the orchestration storage and passes them to a
 * transport. The command methods go through `request()`, which refuses work when the client is
 * closing or full and otherwise tracks the promise until it settles. `close()` relies on that
 * tracking to let issued work end before it closes the transport. A module-wide set of constructed
 * clients lets other code recognize one at run time.
 */
import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { AssistantThreadAllocation } from "../../assistants/thread-allocations.ts";
import type { ChannelSyncRequest } from "../../channels/channel-records.ts";
import type { CommunicationRequest } from "../../commands/communication-packet.ts";
import type { Execution } from "../../ledger/authority-queries.ts";
import type { ExecutionStateChange } from "../../ledger/execution-state.ts";
import type { RuntimeSnapshot } from "../threads/runtime-views.ts";
import {
  type ExternalConversationInput,
  type OrchestrationMethod,
  type OrchestrationTransport,
  orchestrationRuntimeFailure,
  type Payload,
  type Result,
} from "./orchestration-runtime-contract.ts";

/**
 * Holds its members weakly, so being recognized doesn't keep a client in memory.
 */
const services = new WeakSet<object>();

/** Whether the value is a client of the orchestration storage, which carries communication commands too. */
export function isOrchestrationRuntimeService(value: unknown): value is OrchestrationRuntimeClient {
  // Goes by identity: an object that merely has the same methods is not accepted.
  return typeof value === "object" && value !== null && services.has(value);
}

function markOrchestrationRuntimeService(service: object): void {
  services.add(service);
}

/** The one serial writer of the server database, as its callers hold it. */
export class OrchestrationRuntimeClient {
  readonly #transport: OrchestrationTransport;
  /** The requests that were issued and haven't settled, those that wait for the start included. */
  readonly #inFlight = new Set<Promise<unknown>>();
  /**
   * Undefined until the first `close()`; once set, it is never cleared, so a closed client can't
   * be used again.
   */
  #closing: Promise<void> | undefined;

  constructor(transport: OrchestrationTransport) {
    this.#transport = transport;
    markOrchestrationRuntimeService(this);
  }

  /**
   * Starts nothing itself, but hands out the promise that each request awaits anyway. Requests may
   * therefore be made before it resolves, and they count towards the capacity.
   */
  start(): Promise<void> {
    return this.#transport.ready;
  }

  request<Method extends OrchestrationMethod>(method: Method, payload: Payload<Method>): Promise<Result<Method>> {
    if (this.#closing) return Promise.reject(new Error("Orchestration storage is closing"));
    // Excess requests are rejected, not held back: with a capacity of 2 and two unsettled
    // requests, a third fails at once and the caller has to try again.
    if (this.#inFlight.size >= this.#transport.capacity) {
      return Promise.reject(new Error("Orchestration storage queue is full"));
    }
    const outcome = this.#send(method, payload);
    const settled = () => this.#inFlight.delete(outcome);
    this.#inFlight.add(outcome);
    // With `settled` as both handlers, the promise derived here doesn't reject when the request
    // fails. The failure reaches the caller through `outcome` alone.
    outcome.then(settled, settled);
    return outcome as Promise<Result<Method>>;
  }

  async #send(method: OrchestrationMethod, payload: unknown): Promise<unknown> {
    try {
      // Awaited inside the `try`, so a failed start is converted like a failed request.
      await this.#transport.ready;
      // Without `await`, a rejection of the transport would leave the method past the `catch`,
      // unconverted.
      return await this.#transport.request(method, payload);
    } catch (error) {
      throw orchestrationRuntimeFailure(error);
    }
  }

  /** Lets every request made before it finish, then closes the transport. Each call answers the same promise. */
  close(): Promise<void> {
    if (!this.#closing) {
      // `#close()` runs synchronously up to its first `await`, so no request can slip in between
      // its look at the open requests and the setting of `#closing`.
      this.#closing = this.#close();
      // Whoever doesn't wait for the end must not end the process by its failure.
      this.#closing.catch(() => {});
    }
    return this.#closing;
  }

  async #close(): Promise<void> {
    // `allSettled` ignores failed requests, so they can't keep the transport from being closed. A
    // request that never settles does hold up the closing.
    await Promise.allSettled(this.#inFlight);
    await this.#transport.close();
  }

  /**
   * This method and those below only name a command and shape its payload. Refusals for closing or
   * capacity thus reach their callers as rejected promises, not as exceptions thrown by the call.
   */
  communicate(command: CommunicationRequest) {
    return this.request("communication", command);
  }

  synchronizeChannels(command: ChannelSyncRequest) {
    return this.request("channelSync", command);
  }

  externalConversation(input: ExternalConversationInput) {
    return this.request("externalConversation", input);
  }

  inheritChildCreator(parent: ConversationRef, child: ConversationRef) {
    return this.request("inheritChildCreator", { parent, child });
  }

  claimTitleWrite(operationId: string) {
    return this.request("claimTitleWrite", { operationId });
  }

  finishTitleWrite(toolCallKey: string, result: unknown) {
    return this.request("finishTitleWrite", { toolCallKey, result });
  }

  /**
   * The time comes from the caller, here as in the other methods with `now`; the client reads no
   * clock.
   */
  automation(operation: string, input: unknown, now: number) {
    return this.request("automation", { operation, input, now });
  }

  observe(snapshot: RuntimeSnapshot, now: number) {
    return this.request("observe", { snapshot, now });
  }

  targets(includeTerminal: boolean, now: number) {
    return this.request("targets", { includeTerminal, now });
  }

  work(now: number) {
    return this.request("work", { now });
  }

  pendingAcks() {
    return this.request("pendingAcks", {});
  }

  acknowledge(operationId: string) {
    return this.request("acknowledge", { operationId });
  }

  recordAssistantThreadAllocation(allocation: AssistantThreadAllocation) {
    return this.request("assistantAllocation", allocation);
  }

  assistantAdmissions() {
    return this.request("assistantAdmissions", {});
  }

  admission(threadId: string, inputId: string) {
    return this.request("admission", { threadId, inputId });
  }

  executionAuthority(threadId: string, execution: Execution) {
    return this.request("executionAuthority", { threadId, execution });
  }

  updateExecution(change: ExecutionStateChange) {
    return this.request("updateExecution", change);
  }

  personalAssistantAssignments(after: string) {
    return this.request("personalAssistantAssignments", { after });
  }
}
