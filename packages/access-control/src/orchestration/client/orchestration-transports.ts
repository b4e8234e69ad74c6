import { Worker } from "node:worker_threads";
import { ownerEntry } from "@quillmoor/worker-owner/client";
import { communicationExtensionModule } from "../../channels/communication-extension.ts";
import { OrchestrationRuntimeClient } from "./orchestration-runtime-client.ts";
import {
  type OrchestrationStorageReply,
  type OrchestrationStorageRequest,
  type OrchestrationTransport,
  type OrchestrationWorkerData,
  orchestrationRuntimeFailure,
} from "./orchestration-runtime-contract.ts";

/** The server-core worker, as its owner handle reaches the storage inside it. */
export interface ServerCoreOwner {
  readonly call: { orchestrationRuntime(method: string, payload: unknown): Promise<unknown> };
}

/** Opens the storage of a server database: by the path of its file, or through the server-core worker that owns it. */
export class OrchestrationRuntimeWorker extends OrchestrationRuntimeClient {
  constructor(source: string | ServerCoreOwner) {
    super(typeof source === "string" ? nodeOrchestrationTransport(source) : coreOrchestrationTransport(source));
  }
}

/** Closing this transport leaves the owner open for whoever opened it. */
export function coreOrchestrationTransport(owner: ServerCoreOwner): OrchestrationTransport {
  return {
    capacity: 256,
    ready: Promise.resolve(),
    request: (method, payload) => owner.call.orchestrationRuntime(method, payload),
    close: async () => {},
  };
}

/** Starts a worker thread of its own on the database file. */
export function nodeOrchestrationTransport(path: string): OrchestrationTransport {
  return new WorkerTransport(path);
}

class WorkerTransport implements OrchestrationTransport {
  readonly capacity = 128;
  readonly ready: Promise<void>;
  readonly #starting = Promise.withResolvers<void>();
  readonly #worker: Worker;
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown>>();
  #lastId = 0;
  /** Why the worker can't be reached any more. No other one is ever started in its place. */
  #failure: Error | undefined;
  #closed = false;

  constructor(path: string) {
    this.ready = this.#starting.promise;
    // Nobody need wait for the start; its failure reaches every request.
    this.ready.catch(() => {});
    const workerData: OrchestrationWorkerData = { path, extensionModule: communicationExtensionModule() };
    this.#worker = new Worker(ownerEntry(import.meta.url, "orchestration-runtime"), { workerData, execArgv: [] });
    this.#worker.on("message", (reply: OrchestrationStorageReply) => this.#receive(reply));
    this.#worker.on("error", (error: Error) => this.#fail(error));
    this.#worker.on("messageerror", (error) => this.#fail(error));
    this.#worker.on("exit", () => this.#fail(new Error("Orchestration storage worker exited")));
  }

  request(method: OrchestrationStorageRequest["method"], payload: unknown): Promise<unknown> {
    if (this.#failure) return Promise.reject(this.#failure);
    this.#lastId += 1;
    const id = this.#lastId;
    const reply = Promise.withResolvers<unknown>();
    this.#waiting.set(id, reply);
    try {
      this.#worker.postMessage({ id, method, payload } satisfies OrchestrationStorageRequest);
    } catch (error) {
      this.#waiting.delete(id);
      reply.reject(error);
    }
    return reply.promise;
  }

  async close(): Promise<void> {
    try {
      await this.ready;
      await this.request("close", {});
    } finally {
      this.#closed = true;
      await this.#worker.terminate();
    }
  }

  #receive(reply: OrchestrationStorageReply): void {
    if ("type" in reply) {
      this.#starting.resolve();
      return;
    }
    const waiter = this.#waiting.get(reply.id);
    this.#waiting.delete(reply.id);
    if ("error" in reply) waiter?.reject(orchestrationRuntimeFailure(reply.error));
    else waiter?.resolve(reply.result);
  }

  #fail(reason: Error): void {
    if (this.#failure) return;
    this.#failure = reason;
    queueMicrotask(() => {
      // By now `close` has seen the worker's last reply, which may arrive together with the exit.
      if (!this.#closed) console.error("The orchestration storage is lost until its service is built anew:", reason);
    });
    this.#starting.reject(reason);
    for (const waiter of this.#waiting.values()) waiter.reject(reason);
    this.#waiting.clear();
  }
}
