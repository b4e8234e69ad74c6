/*
 * Serves the admission store from a worker that holds a lock on its directory for as long as it
 * runs. The lock has to come before the store is opened, because opening drops all local
 * reservations and would take them from an owner that is still at work.
 */
import { join } from "node:path";
import { acquireProcessWriter } from "@quillmoor/sqlite-node/writer-lock";
import { closeAllSync } from "@quillmoor/worker-owner/close-all";
import { serveWorkerOwner } from "@quillmoor/worker-owner/server";
import { TerminalAdmissionStore } from "./terminal-admission-store.ts";

export interface TerminalAdmissionStart {
  readonly directory: string;
}

export type TerminalAdmissionMethods = ReturnType<typeof methodsOf>;

serveWorkerOwner(({ directory }: TerminalAdmissionStart) => {
  const unlock = acquireProcessWriter(join(directory, "terminal-admission-writer.lock"));
  try {
    const store = TerminalAdmissionStore.open(directory);
    // The lock goes also when the last write failed: the journal is whole, and the next owner reads what it holds.
    return { methods: methodsOf(store), close: () => closeAllSync([() => store.close(), unlock]) };
  } catch (error) {
    // A failed open hands out no `close`, so the lock is given back here and the directory can be
    // opened again.
    unlock();
    throw error;
  }
});

function methodsOf(store: TerminalAdmissionStore) {
  return {
    probe: store.probe.bind(store),
    reserve: store.reserve.bind(store),
    release: store.release.bind(store),
    destroyRemoteResource: store.destroyRemoteResource.bind(store),
    held: store.held.bind(store),
    launch: store.launch.bind(store),
    abandon: store.abandon.bind(store),
  };
}
