import { once } from "node:events";
import { Worker } from "node:worker_threads";
import type { TranscriptCacheReply } from "../transcript-cache-protocol.ts";
import type { TranscriptCacheStorage } from "../transcript-cache-storage.ts";

/**
 * The cache's worker as the daemon drives it: one request after the other. Between them it doesn't keep the process, or a
 * failed test would never end.
 */
export class TranscriptWorker {
  readonly #worker: Worker;
  #lastId = 0;

  constructor(directory: string) {
    this.#worker = new Worker(new URL("../transcript-cache-storage.worker.ts", import.meta.url), {
      workerData: { directory, schema: 3 },
    });
    this.#worker.unref();
  }

  async ask(method: string, args: unknown): Promise<TranscriptCacheReply> {
    this.#lastId += 1;
    this.#worker.ref();
    this.#worker.postMessage({ id: this.#lastId, method, args });
    const [reply] = await once(this.#worker, "message");
    this.#worker.unref();
    if (reply.id !== this.#lastId) throw new Error(`Reply ${reply.id} to request ${this.#lastId}`);
    return reply;
  }

  async call<Method extends "meta" | "snapshot" | "readPage">(
    method: Method,
    ...args: Parameters<TranscriptCacheStorage[Method]>
  ): Promise<ReturnType<TranscriptCacheStorage[Method]>> {
    const reply = await this.ask(method, args);
    if ("error" in reply) throw Object.assign(new Error(reply.error.message), reply.error);
    return reply.result as ReturnType<TranscriptCacheStorage[Method]>;
  }

  /** Ends by itself once it has closed its port. */
  async close(): Promise<void> {
    const exit = once(this.#worker, "exit");
    await this.ask("close", []);
    this.#worker.ref();
    await exit;
  }
}
