import { workerData } from "node:worker_threads";
import { loadCommunicationExtension } from "@quillmoor/access-control/channels/communication-extension";
import {
  type CommitFenceBuffer,
  sharedMemoryCommitFence,
} from "@quillmoor/access-control/identity/fenced-writes/commit-fence";
import {
  type AccessAuditEntry,
  type ActorMemberRow,
  type MemberRow,
  MembershipStore,
} from "@quillmoor/access-control/identity/permissions/membership-store";
import { projectModelCatalog } from "@quillmoor/model-usage-policy/project-models";
import { type ServerOwnerWorkerData, serveServerCoreOwner } from "@quillmoor/storage-node/owner-entry";
import type { ServerCoreStorageMethods } from "@quillmoor/storage-node/storage-methods/server-core-storage-methods";
import type { ServerDatabaseOwner } from "@quillmoor/storage-node/types";
import { closeAll } from "@quillmoor/worker-owner/close-all";
import { filterGatewayModelCatalog } from "./gateway-model-catalog.ts";
import { serverCoreDomains } from "./server-core-domains.ts";

/** The `data` that this program is started with. */
export interface ServerCoreData {
  /** The network thread serves the other side, and approves there each write that administers actors. */
  readonly identityFence?: CommitFenceBuffer | undefined;
  /** A module that exports a `communicationExtension`. */
  readonly communicationExtensionModule?: string | undefined;
}

/** What the network thread can call. */
export type ServerCoreMethods = ReturnType<typeof serverCore>["methods"] & ServerCoreStorageMethods;

// Before the database is opened: without its extension this program must not serve at all.
const { communicationExtensionModule }: ServerCoreData = (workerData as ServerOwnerWorkerData | null)?.data ?? {};
if (typeof communicationExtensionModule === "string") await loadCommunicationExtension(communicationExtensionModule);

serveServerCoreOwner(serverCore);

function serverCore(owner: ServerDatabaseOwner, { identityFence }: ServerCoreData) {
  const domains = serverCoreDomains(owner, {
    identityFence: identityFence && sharedMemoryCommitFence(identityFence),
  });
  const memberships = new MembershipStore(owner, { permissionProjection: false });
  return {
    methods: {
      ...domains.methods,
      listInstanceMemberships: (): { members: MemberRow[]; actors: ActorMemberRow[] } => ({
        members: memberships.list(),
        actors: memberships.listActors(),
      }),
      readInstanceAccessAudit: (): { events: AccessAuditEntry[] } => ({ events: memberships.audit() }),
      projectModelCatalog,
      filterGatewayModelCatalog,
    },
    close: () => closeAll([() => memberships.close(), () => domains.close()]),
  };
}
