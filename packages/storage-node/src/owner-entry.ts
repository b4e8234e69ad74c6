import { closeAll } from "@quillmoor/worker-owner/close-all";
import { serveWorkerOwner, type WorkerOwnerDefinition } from "@quillmoor/worker-owner/server";
import { installServerMigrationComposition } from "./composition-registry.ts";
import { openServerDatabase } from "./server-database.ts";
import { conversationResourceLegacyJournal } from "./storage-methods/conversation-resources.ts";
import { serverCoreStorageMethods } from "./storage-methods/server-core-storage-methods.ts";
import type {
  ServerDatabaseHandle,
  ServerDatabaseOwner,
  ServerDataContract,
  ServerMigrationComposition,
} from "./types.ts";

/** What each program that owns a server directory is started with. */
export interface ServerOwnerWorkerData {
  readonly directory: string;
  /** Installed before the database is opened. */
  readonly composition?: ServerMigrationComposition | undefined;
  /** For the program's own domains. */
  readonly data?: Readonly<Record<string, unknown>> | undefined;
}

export interface ServerOwnerReady {
  readonly outcome: ServerDatabaseHandle["outcome"];
  readonly contract: ServerDataContract;
}

/** What a program serves beside the storage methods. Its stores borrow the owner's connection. */
interface ServerOwnerDomains {
  readonly methods: WorkerOwnerDefinition["methods"];
  readonly close?: () => unknown;
}

/** The whole body of a worker program that owns a server directory. */
export function serveServerCoreOwner(
  domains?: (
    owner: ServerDatabaseOwner,
    data: NonNullable<ServerOwnerWorkerData["data"]>,
  ) => ServerOwnerDomains | undefined,
): void {
  serveWorkerOwner<ServerOwnerWorkerData>(async ({ directory, composition, data = {} }) => {
    if (composition) installServerMigrationComposition(composition);
    const owner = await openServerDatabase(directory);
    try {
      const storageMethods = serverCoreStorageMethods(owner.database, conversationResourceLegacyJournal(directory));
      const served = domains?.(owner, data);
      return {
        ready: { outcome: owner.outcome, contract: owner.contract } satisfies ServerOwnerReady,
        methods: { ...served?.methods, ...storageMethods },
        close: () => closeAll([() => served?.close?.(), () => owner.close()]),
      };
    } catch (error) {
      // A failure to close would hide what came first.
      await owner.close().catch(() => {});
      throw error;
    }
  });
}
