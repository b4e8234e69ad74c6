import { type ResourceLimits, Worker } from "node:worker_threads";
import {
  CLOSE_METHOD,
  type ErrorClass,
  rebuildError,
  type WorkerOwnerReady,
  type WorkerOwnerReply,
  type WorkerOwnerRequest,
} from "./protocol.ts";

export interface WorkerOwnerOptions {
  /** Begins the message of every `WorkerOwnerUnavailable`. */
  readonly name: string;
  readonly workerData?: unknown;
  readonly resourceLimits?: ResourceLimits;
  readonly maxPending?: number;
  /** Classes of which an error of the same name is made again on this side. */
  readonly errors?: readonly ErrorClass[];
  /** Called once, when the owner has become unusable. */
  readonly onFailure?: (error: WorkerOwnerUnavailable) => void;
}

const MAX_PENDING = 4096;

export class WorkerOwnerUnavailable extends Error {
  override readonly name: string = "WorkerOwnerUnavailable";
}

/** The worker's methods as its starter calls them: each result comes later. */
export type OwnerCalls<Methods> = {
  readonly [Name in keyof Methods]: Methods[Name] extends (...args: infer Args) => infer Result
    ? (...args: Args) => Promise<Awaited<Result>>
    : never;
};

// biome-ignore lint/suspicious/noExplicitAny: an owner whose methods aren't declared answers anything to any call
export type AnyMethods = Record<string, (...args: any[]) => any>;

interface PendingCall {
  resolve(value: unknown): void;
  reject(error: Error): void;
}

/** A worker thread that alone owns one resource, seen from the thread that started it. */
export class WorkerOwner<Methods = AnyMethods> {
  /** Sends a request for whatever method is named; a function taken from here may be kept. */
  readonly call: OwnerCalls<Methods>;
  readonly #options: WorkerOwnerOptions;
  readonly #worker: Worker;
  readonly #opening = Promise.withResolvers<unknown>();
  readonly #pending = new Map<number, PendingCall>();
  #lastId = 0;
  #unavailable: WorkerOwnerUnavailable | undefined;
  #closed = false;
  #closing: Promise<void> | undefined;

  /** Starts the worker program and waits until it has opened its resource; raises the worker's own failure to open. */
  static async open<Methods = AnyMethods, Ready = unknown>(
    entry: URL,
    options: WorkerOwnerOptions,
  ): Promise<{ owner: WorkerOwner<Methods>; ready: Ready }> {
    const owner = new WorkerOwner<Methods>(entry, options);
    try {
      const ready = (await owner.#opening.promise) as Ready;
      return { owner, ready };
    } catch (error) {
      await owner.#worker.terminate();
      throw error;
    }
  }

  private constructor(entry: URL, options: WorkerOwnerOptions) {
    this.#options = options;
    this.call = methodCalls((method, args) => this.#request(method, args)) as OwnerCalls<Methods>;
    const { workerData, resourceLimits } = options;
    this.#worker = new Worker(entry, { workerData, resourceLimits });
    this.#worker.on("message", (message: WorkerOwnerReady | WorkerOwnerReply) => this.#receive(message));
    this.#worker.on("error", (error) => this.#fence("failed", error));
    this.#worker.on("messageerror", (error) => this.#fence("failed", error));
    this.#worker.on("exit", () => {
      if (!this.#closed || this.#pending.size > 0) this.#fence("stopped");
    });
  }

  /** Why the owner can't be used any more; a normal close doesn't set it. */
  get unavailable(): WorkerOwnerUnavailable | undefined {
    return this.#unavailable;
  }

  /** Lets every call made before it finish, closes the resource and stops the worker. */
  close(): Promise<void> {
    this.#closing ??= this.#close();
    return this.#closing;
  }

  async #close(): Promise<void> {
    try {
      if (this.#unavailable === undefined) await this.#requestClose();
    } finally {
      await this.#worker.terminate();
    }
  }

  #requestClose(): Promise<unknown> {
    const reply = this.#request(CLOSE_METHOD, []);
    this.#closed = true;
    return reply;
  }

  #request(method: string, args: readonly unknown[]): Promise<unknown> {
    if (this.#unavailable !== undefined) return Promise.reject(this.#unavailable);
    if (this.#closed) return Promise.reject(this.#error("is closed"));
    if (this.#pending.size >= (this.#options.maxPending ?? MAX_PENDING)) return Promise.reject(this.#error("is busy"));
    this.#lastId += 1;
    const id = this.#lastId;
    return new Promise((resolve, reject) => {
      this.#remember(id, { resolve, reject });
      try {
        this.#worker.postMessage({ id, method, args } satisfies WorkerOwnerRequest);
      } catch (error) {
        this.#forget(id);
        reject(this.#error("could not receive the call", error));
      }
    });
  }

  #receive(message: WorkerOwnerReady | WorkerOwnerReply): void {
    if ("ready" in message) this.#receiveReady(message);
    else this.#receiveReply(message);
  }

  #receiveReady(message: WorkerOwnerReady): void {
    if (message.ready) {
      // From now on only pending calls keep the process from ending.
      this.#worker.unref();
      this.#opening.resolve(message.value);
      return;
    }
    // Set in this turn, because the worker's exit may come before anyone who awaits the opening runs on.
    this.#closed = true;
    this.#opening.reject(rebuildError(message.error, this.#options.errors ?? []));
  }

  #receiveReply(reply: WorkerOwnerReply): void {
    const call = this.#forget(reply.id);
    if (call === undefined) return;
    if (!("error" in reply)) {
      call.resolve(reply.value);
      return;
    }
    const error = rebuildError(reply.error, this.#options.errors ?? []);
    call.reject(error);
    if (reply.fatal) this.#fence("failed", error);
  }

  #remember(id: number, call: PendingCall): void {
    if (this.#pending.size === 0) this.#worker.ref();
    this.#pending.set(id, call);
  }

  #forget(id: number): PendingCall | undefined {
    const call = this.#pending.get(id);
    if (this.#pending.delete(id) && this.#pending.size === 0) this.#worker.unref();
    return call;
  }

  /** Gives the owner up for good. Its worker is stopped too, since nobody can reach what it holds any more. */
  #fence(what: string, cause?: unknown): void {
    if (this.#unavailable !== undefined) return;
    const error = this.#error(what, cause);
    this.#unavailable = error;
    this.#opening.reject(error);
    for (const call of this.#pending.values()) call.reject(error);
    this.#pending.clear();
    void this.#worker.terminate();
    this.#options.onFailure?.(error);
  }

  #error(what: string, cause?: unknown): WorkerOwnerUnavailable {
    return new WorkerOwnerUnavailable(`${this.#options.name} ${what}`, cause === undefined ? undefined : { cause });
  }
}

type MethodCall = (...args: unknown[]) => Promise<unknown>;

/** Has a function for every method name, made at its first use. */
function methodCalls(request: (method: string, args: unknown[]) => Promise<unknown>): object {
  const calls: Record<string, MethodCall> = Object.create(null);
  return new Proxy(calls, {
    get(_target, method) {
      // Whoever awaits the call surface asks for "then"; that is no call to the worker.
      if (typeof method === "symbol" || method === "then") return undefined;
      calls[method] ??= (...args) => request(method, args);
      return calls[method];
    },
  });
}

/**
 * The worker program `name` beside its caller: "<name>-worker" in a built tree, "<name>.worker.ts" among the sources.
 * The caller says where it stands by its `import.meta.url`.
 */
export function ownerEntry(caller: string | URL, name: string): URL {
  const runsFromSource = new URL(caller).pathname.endsWith(".ts");
  return new URL(runsFromSource ? `./${name}.worker.ts` : `./${name}-worker.mjs`, caller);
}
