import { workerData } from "node:worker_threads";
import { loadCommunicationExtension } from "@quillmoor/access-control/channels/communication-extension";
import {
  type CommitFenceBuffer,
  sharedMemoryCommitFence,
} from "@quillmoor/access-control/identity/fenced-writes/commit-fence";
import { type ServerOwnerWorkerData, serveServerCoreOwner } from "@quillmoor/storage-node/owner-entry";
import type { ServerCoreStorageMethods } from "@quillmoor/storage-node/storage-methods/server-core-storage-methods";
import { serverCoreDomains } from "./server-core-domains.ts";

/** The `data` that this program is started with. */
export interface ServerCoreData {
  /** The network thread serves the other side, and approves there each write that administers actors. */
  readonly identityFence?: CommitFenceBuffer | undefined;
  /** A module that exports a `communicationExtension`. */
  readonly communicationExtensionModule?: string | undefined;
}

/** What the network thread can call. */
export type ServerCoreMethods = ReturnType<typeof serverCoreDomains>["methods"] & ServerCoreStorageMethods;

// Before the database is opened: without its extension this program must not serve at all.
const { communicationExtensionModule }: ServerCoreData = (workerData as ServerOwnerWorkerData | null)?.data ?? {};
if (typeof communicationExtensionModule === "string") await loadCommunicationExtension(communicationExtensionModule);

serveServerCoreOwner((owner, { identityFence }: ServerCoreData) =>
  serverCoreDomains(owner, { identityFence: identityFence && sharedMemoryCommitFence(identityFence) }),
);
