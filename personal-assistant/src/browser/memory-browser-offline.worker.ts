/*
 * Worker program that answers the single method `read`; calls wait for each other, since it isn't
 * declared a concurrent read.
 */
import { serveWorkerOwner } from "@quillmoor/worker-owner/server";
import { readOfflineMemory } from "./offline-memory.ts";

export interface OfflineMemoryMethods {
  readonly read: typeof readOfflineMemory;
}

serveWorkerOwner(() => ({ methods: { read: readOfflineMemory } satisfies OfflineMemoryMethods }));
