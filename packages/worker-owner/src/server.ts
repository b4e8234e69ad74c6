import { type MessagePort, parentPort, workerData } from "node:worker_threads";
import {
  CLOSE_METHOD,
  serializeError,
  WorkerOwnerFatal,
  type WorkerOwnerReady,
  type WorkerOwnerReply,
  type WorkerOwnerRequest,
} from "./protocol.ts";

export interface WorkerOwnerDefinition {
  /** Handed to the starter with the news that the owner is open. */
  readonly ready?: unknown;
  readonly methods: Readonly<Record<string, (...args: never[]) => unknown>>;
  /** Methods that run on arrival, beside the queue; each must answer at once. */
  readonly concurrentReads?: readonly string[];
  readonly close?: () => unknown;
}

/** Serves one resource to the thread that started this worker. A worker program calls it once, at its top level. */
export function serveWorkerOwner<StartData>(
  open: (startData: StartData) => WorkerOwnerDefinition | PromiseLike<WorkerOwnerDefinition>,
): void {
  if (parentPort === null) throw new Error("serveWorkerOwner must run inside a Worker");
  const server = new OwnerServer(parentPort);
  parentPort.on("message", (request: WorkerOwnerRequest) => server.receive(request));
  void server.start(() => open(workerData));
}

class OwnerServer {
  readonly #port: MessagePort;
  /** Null until the owner is open, and for good when opening failed. */
  #definition: WorkerOwnerDefinition | null = null;
  /** Calls that wait for their turn, or for the start. */
  readonly #queue: WorkerOwnerRequest[] = [];
  #queueRuns = false;
  #closeRequested = false;

  constructor(port: MessagePort) {
    this.#port = port;
  }

  async start(open: () => WorkerOwnerDefinition | PromiseLike<WorkerOwnerDefinition>): Promise<void> {
    try {
      const definition = await open();
      this.#port.postMessage({ ready: true, value: definition.ready } satisfies WorkerOwnerReady);
      this.#definition = definition;
    } catch (error) {
      this.#port.postMessage({ ready: false, error: serializeError(error) } satisfies WorkerOwnerReady);
      this.#port.close();
      return;
    }
    await this.#runQueue(this.#definition);
  }

  receive(request: WorkerOwnerRequest): void {
    if (this.#closeRequested) {
      this.#postFailure(request.id, new Error("Worker owner is closed"), false);
      return;
    }
    if (request.method === CLOSE_METHOD) this.#closeRequested = true;
    const definition = this.#definition;
    if (definition?.concurrentReads?.includes(request.method)) {
      this.#readConcurrently(definition, request);
      return;
    }
    this.#queue.push(request);
    if (definition !== null && !this.#queueRuns) void this.#runQueue(definition);
  }

  async #runQueue(definition: WorkerOwnerDefinition): Promise<void> {
    this.#queueRuns = true;
    for (let request = this.#queue.shift(); request !== undefined; request = this.#queue.shift()) {
      if (request.method === CLOSE_METHOD) await this.#close(definition, request.id);
      else await this.#call(definition, request);
    }
    this.#queueRuns = false;
  }

  async #call(definition: WorkerOwnerDefinition, { id, method, args }: WorkerOwnerRequest): Promise<void> {
    try {
      this.#postResult(id, await runMethod(definition, method, args));
    } catch (error) {
      this.#postFailure(id, error, error instanceof WorkerOwnerFatal);
    }
  }

  #readConcurrently(definition: WorkerOwnerDefinition, { id, method, args }: WorkerOwnerRequest): void {
    try {
      const result = runMethod(definition, method, args);
      if (isDeferred(result)) {
        // Nobody waits for it: without a handler its failure would end the worker.
        result.then(undefined, () => {});
        throw new WorkerOwnerFatal("Concurrent owner reads must be synchronous");
      }
      this.#postResult(id, result);
    } catch (error) {
      this.#postFailure(id, error, error instanceof WorkerOwnerFatal);
    }
  }

  async #close(definition: WorkerOwnerDefinition, id: number): Promise<void> {
    try {
      await definition.close?.();
      this.#postResult(id, undefined);
    } catch (error) {
      this.#postFailure(id, error, true);
    }
    this.#port.close();
  }

  #postResult(id: number, value: unknown): void {
    this.#port.postMessage({ id, value } satisfies WorkerOwnerReply);
  }

  #postFailure(id: number, error: unknown, fatal: boolean): void {
    this.#port.postMessage({ id, error: serializeError(error), fatal } satisfies WorkerOwnerReply);
  }
}

function runMethod({ methods }: WorkerOwnerDefinition, name: string, args: readonly unknown[]): unknown {
  // Own entries only: every record also has "constructor" and its like.
  if (!Object.hasOwn(methods, name)) throw new Error(`Unknown owner method ${name}`);
  return (methods as Record<string, (...args: readonly unknown[]) => unknown>)[name]!(...args);
}

function isDeferred(value: unknown): value is PromiseLike<unknown> {
  return typeof (value as PromiseLike<unknown> | null | undefined)?.then === "function";
}
