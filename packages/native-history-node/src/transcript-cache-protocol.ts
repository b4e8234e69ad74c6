/*
 * Defines the messages between the daemon and the cache's worker, and runs one request against the
 * storage. A request names a method and its arguments; the reply carries the same id with either a
 * result or an error, so a failing operation doesn't end the worker.
 */
import { isRecord } from "@quillmoor/encoding/value-rules";
import type { ManagedDatabaseOutcome } from "@quillmoor/sqlite-node/open";
import type { TranscriptCacheStorage } from "./transcript-cache-storage.ts";

export interface TranscriptCacheRequest {
  /** Comes back with the reply. */
  readonly id: unknown;
  readonly method: string;
  readonly args: readonly unknown[];
}

export type TranscriptCacheReply =
  | { readonly id: unknown; readonly result?: unknown; readonly outcome: ManagedDatabaseOutcome | null }
  | { readonly id: unknown; readonly error: { readonly message: string; readonly code?: unknown } };

/**
 * Only these names can be called: `constructor` is a property of the storage too, yet is refused.
 * `satisfies` makes the compiler reject a name that the storage lacks.
 */
const OPERATIONS: ReadonlySet<unknown> = new Set([
  "drop",
  "meta",
  "turn",
  "maximum",
  "exists",
  "batch",
  "hydrate",
  "append",
  "finish",
  "snapshot",
  "readPage",
  "close",
] satisfies (keyof TranscriptCacheStorage)[]);

/** Whatever is wrong with a request or its operation becomes the reply. */
export function answerRequest(storage: TranscriptCacheStorage, request: unknown): TranscriptCacheReply {
  // Something that isn't a record has no method, so it is answered with an error and an undefined
  // id.
  const { id, method, args } = isRecord(request) ? request : {};
  try {
    if (!OPERATIONS.has(method) || !Array.isArray(args)) throw new Error("Unsupported transcript storage operation");
    const operation = storage[method as "readPage"] as (...args: unknown[]) => unknown;
    const result = operation.apply(storage, args);
    // The outcome is read after the operation, which may be the one that opens the index.
    return { id, result, outcome: storage.outcome };
  } catch (error) {
    const { message, code } = error as Error & { readonly code?: unknown };
    return { id, error: { message, ...(code !== undefined && { code }) } };
  }
}
