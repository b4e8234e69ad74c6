import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import type { ServerDatabaseHandle } from "@quillmoor/storage-node/types";
import { attachCrewRules } from "../crews/crew-rules.ts";
import type { ActorStore } from "../identity/actors/actor-store.ts";
import { ThreadAccessStore, type ThreadSpaceAccess } from "../identity/permissions/thread-access.ts";
import { Collaboration } from "./collaboration.ts";
import { storageOnlyPort } from "./storage-only-port.ts";

interface StorageCollaborationOptions {
  readonly actors: ActorStore;
  readonly now?: () => number;
  /** The server on whose conversations the service may decide. Without one it refuses every conversation. */
  readonly scope?: { readonly serverId: string; readonly hostId: string } | undefined;
  /** Narrows the conversations to the spaces that they lie in. */
  readonly spaces?: ThreadSpaceAccess;
}

/**
 * Builds a collaboration service inside the storage, where no engine can be called. What it opens is closed with
 * `resources`, also when the building fails half-way; the actor store is the caller's.
 */
export function storageCollaboration(
  source: ServerDatabaseHandle,
  resources: AsyncDisposableStack,
  { actors, now = Date.now, scope, spaces }: StorageCollaborationOptions,
): Collaboration {
  const access = scope && new ThreadAccessStore(source, actors, { projection: false, spaces });
  if (access) resources.defer(() => access.close());
  const { database, outcome } = source;
  const service = new Collaboration(
    // Without the file's location: what knows it may open a second writer on the same file.
    { database, outcome },
    actors,
    scope && storageOnlyPort(scope.serverId, scope.hostId),
    now,
    (actorId) => isAdmitted(database, actorId),
    undefined,
    access && ((context, { serverId, threadId }) => access.allows(serverId, threadId, context)),
  );
  resources.defer(() => service.close());
  attachCrewRules(service, database, actors, now);
  return service;
}

/** The server admits everyone whom it hasn't disabled as a member. */
function isAdmitted(database: SqlDatabase, actorId: string): boolean {
  const member = preparedOnce<{ enabled: number }>(
    database,
    "SELECT enabled FROM actor_members WHERE actor_id = ?",
  ).get(actorId);
  return member?.enabled !== 0;
}
