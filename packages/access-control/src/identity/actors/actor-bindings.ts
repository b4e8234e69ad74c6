/*
 * Maps login identities to actors and back, reading through the permission cache of `ActorCore`,
 * while the insert goes straight to the table. The key names and row shapes here must match those
 * that the core's bulk load yields, or projected reads would miss.
 */
import { parsePrincipalKey, principalKey } from "@quillmoor/identity-core/principal";
import type { ActorRecord, LoginIdentity } from "@quillmoor/identity-core/types";
import { permissionKey } from "../permissions/permission-read-cache.ts";
import type { ActorCore, BindingRow } from "./actor-core.ts";

/** The actor that a login identity belongs to. Looks only: it never registers anyone. */
export function findHuman(core: ActorCore, identity: LoginIdentity): ActorRecord | null {
  const bindingKey = principalKey(identity);
  const row = core.permissions.get(permissionKey("binding", bindingKey), () =>
    core.sql<BindingRow>("SELECT binding, actor_id FROM actor_bindings WHERE binding = ?").get(bindingKey),
  );
  // A disabled actor comes back too: `enabled` is not looked at here.
  return row ? core.get(row.actor_id) : null;
}

export function bindings(core: ActorCore, actorId: string): LoginIdentity[] {
  const rows = core.permissions.get(permissionKey("bindings", actorId), () =>
    core
      .sql<BindingRow>("SELECT binding, actor_id FROM actor_bindings WHERE actor_id = ? ORDER BY binding")
      .all(actorId),
  );
  // The bulk load makes no entry for an actor without bindings, so a missing list counts as empty.
  return (rows ?? []).map((row) => parsePrincipalKey(row.binding));
}

/** Ties a login identity to an actor, inside a write. */
export function insertBinding(core: ActorCore, bindingKey: string, actorId: string): void {
  core.sql("INSERT INTO actor_bindings (binding, actor_id) VALUES (?, ?)").run(bindingKey, actorId);
}
