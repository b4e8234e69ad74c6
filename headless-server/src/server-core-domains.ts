import type { ConversationOwner } from "@quillmoor/access-control/collaboration/core/attached-parts";
import type { CommitFence } from "@quillmoor/access-control/identity/fenced-writes/commit-fence";
import {
  IdentityWriteOwner,
  identityWriteMethods,
} from "@quillmoor/access-control/identity/fenced-writes/identity-write-owner";
import { localAccountPasswordUpgrade } from "@quillmoor/access-control/identity/logins/local-account-password-upgrade";
import {
  type AccessAuditEntry,
  type ActorMemberRow,
  type MemberRow,
  MembershipStore,
} from "@quillmoor/access-control/identity/permissions/membership-store";
import { orchestrationRuntimeOwnerMethods } from "@quillmoor/access-control/orchestration/writer/orchestration-runtime-owner-methods";
import { serverSpacesOwnerMethods } from "@quillmoor/access-control/spaces/server-spaces-owner-methods";
import { projectModelCatalog } from "@quillmoor/model-usage-policy/project-models";
import {
  CapabilityBindings,
  type CapabilityBindingsSnapshot,
  type CapabilityBindingWrite,
} from "@quillmoor/session-capabilities/capability-bindings";
import type { ServerDatabaseOwner } from "@quillmoor/storage-node/types";
import { ThreadNoteStore, type ThreadNoteUpdate } from "@quillmoor/thread-summary/thread-note-store";
import { closeAll } from "@quillmoor/worker-owner/close-all";
import { filterGatewayModelCatalog } from "./gateway-model-catalog.ts";

interface ServerCoreDomainOptions {
  /** Without it nobody can administer actors; all else works. */
  readonly identityFence?: Pick<CommitFence, "pass"> | undefined;
}

/** All that the server-core worker serves beside the storage methods. */
export function serverCoreDomains(owner: ServerDatabaseOwner, { identityFence }: ServerCoreDomainOptions) {
  const { database } = owner;
  const notes = new ThreadNoteStore(owner);
  const bindings = new CapabilityBindings(owner);
  const identities = new IdentityWriteOwner(owner, identityFence, {
    upgradeLocalPassword: localAccountPasswordUpgrade(database),
  });
  const orchestration = orchestrationRuntimeOwnerMethods(owner);
  const spaces = serverSpacesOwnerMethods(owner);
  const memberships = new MembershipStore(owner, { permissionProjection: false });
  const findConversationOwner = database.prepare<ConversationOwner>(`
    SELECT server_id AS serverId, owner_actor_id AS ownerActorId
    FROM quillmoor_thread_relations WHERE thread_id = ?`);
  return {
    methods: {
      ...identityWriteMethods(identities),
      ...orchestration.methods,
      ...spaces.methods,
      exchangeThreadNote: (serverId: string, threadId: string, update: string, vector: string): ThreadNoteUpdate =>
        notes.exchange(serverId, threadId, update, vector),
      capabilityBindings: (): CapabilityBindingsSnapshot => bindings.snapshot(),
      applyCapabilityBinding: (write: CapabilityBindingWrite): void => bindings.apply(write),
      readConversationOwner: (threadId: string): ConversationOwner | null =>
        findConversationOwner.get(threadId) ?? null,
      listInstanceMemberships: (): { members: MemberRow[]; actors: ActorMemberRow[] } => ({
        members: memberships.list(),
        actors: memberships.listActors(),
      }),
      readInstanceAccessAudit: (): { events: AccessAuditEntry[] } => ({ events: memberships.audit() }),
      projectModelCatalog,
      filterGatewayModelCatalog,
    },
    close: () =>
      closeAll([
        () => memberships.close(),
        () => orchestration.close(),
        () => identities.close(),
        () => bindings.close(),
        () => notes.close(),
      ]),
  };
}
