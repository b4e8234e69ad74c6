/*
 * Serves a connection store from a worker and keeps a known-hosts file for each record: the start
 * writes one for every stored server, and a save writes its own before it returns.
 */
import { serveWorkerOwner } from "@quillmoor/worker-owner/server";
import { SshConnectionStore } from "./ssh-connection-store.ts";

export type SshConnectionMethods = ReturnType<typeof methodsOf>;

serveWorkerOwner(async ({ directory }: { directory: string }) => {
  const store = await SshConnectionStore.open(directory);
  try {
    const records = store.list();
    for (const { serverId } of records) store.writeKnownHosts(serverId);
    return { ready: { outcome: store.outcome, records }, methods: methodsOf(store), close: () => store.close() };
  } catch (error) {
    // A start that fails hands out no `close`, so the store is closed here.
    store.close();
    throw error;
  }
});

function methodsOf(store: SshConnectionStore) {
  return {
    save(...change: Parameters<SshConnectionStore["save"]>) {
      const record = store.save(...change);
      store.writeKnownHosts(record.serverId);
      return record;
    },
    remove: store.remove.bind(store),
    password: store.password.bind(store),
  };
}
