import { hexToBytes, randomToken, randomUUID, sha256Hex, timingSafeEqualBytes } from "@quillmoor/encoding/digests";
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import { actorName, isCredentialId } from "@quillmoor/identity-core/patterns";
import type { ActorContext, ActorRecord, CredentialRow, IssuedCredential } from "@quillmoor/identity-core/types";
import { permissionKey } from "../permissions/permission-read-cache.ts";
import type { ActorCore } from "./actor-core.ts";

/** A token is this prefix, the authority, the credential's id and the secret, with dots between them. */
export const TOKEN_PREFIX = "qm_actor_v1.";

const MAX_LIFETIME_MS = 30 * 24 * 60 * 60 * 1000;
const UUID_LENGTH = 36;

type StoredCredential = Omit<CredentialRow, "id" | "enabled"> & { readonly digest: string };

export function createSession(core: ActorCore, displayName: string, operator: string | null): ActorRecord {
  return core.write(() => core.create("session", displayName, operator));
}

export function renameSession(core: ActorCore, id: string, displayName: string, operator: string): void {
  if (core.get(id)?.kind !== "session") throw new Error("Invalid session");
  core.write(() => {
    core.sql("UPDATE actors SET display_name = ? WHERE id = ?").run(actorName(displayName), id);
    core.audit(operator, id, "rename");
  });
}

export function issueCredential(core: ActorCore, id: string, expiresAt: number, operator: string): IssuedCredential {
  const actor = core.get(id);
  const now = core.now();
  if (
    actor?.kind !== "session" ||
    !actor.enabled ||
    !Number.isSafeInteger(expiresAt) ||
    expiresAt <= now ||
    expiresAt > now + MAX_LIFETIME_MS
  ) {
    throw new Error("Invalid session credential");
  }
  return core.write(() => {
    const credentialId = randomUUID();
    const token = `${TOKEN_PREFIX}${core.authority}.${credentialId}.${randomToken()}`;
    core
      .sql(`
        INSERT INTO actor_credentials (id, actor_id, digest, generation, expires_at, enabled)
        VALUES (?, ?, ?, ?, ?, 1)`)
      .run(credentialId, id, sha256Hex(token), actor.generation, expiresAt);
    core.audit(operator, id, "issue-credential", credentialId);
    return { credentialId, token, expiresAt };
  });
}

export function revokeCredential(core: ActorCore, credentialId: string, operator: string): void {
  core.write(() => {
    const credential = core
      .sql<{ actor_id: string }>("UPDATE actor_credentials SET enabled = 0 WHERE id = ? RETURNING actor_id")
      .get(credentialId);
    if (!credential) throw new Error("Unknown credential");
    core.audit(operator, credential.actor_id, "revoke-credential", credentialId);
  });
}

/** The context of a bearer token, or null for whatever is wrong with it. */
export function authenticateSession(core: ActorCore, token: unknown): ActorContext | null {
  const start = `${TOKEN_PREFIX}${core.authority}.`;
  if (typeof token !== "string" || token.length > 256 || !token.startsWith(start)) return null;
  // The digest covers the whole token, so nothing more of its form needs a check. It is kept in the database alone.
  const credentialId = token.slice(start.length, start.length + UUID_LENGTH);
  // A revocation counts here at once, even before another thread has announced it.
  const row = core
    .sql<StoredCredential>(
      "SELECT actor_id, digest, generation, expires_at FROM actor_credentials WHERE id = ? AND enabled = 1",
    )
    .get(credentialId);
  if (!row || !timingSafeEqualBytes(hexToBytes(row.digest), hexToBytes(sha256Hex(token)))) return null;
  const context: ActorContext = Object.freeze({
    actorId: row.actor_id,
    generation: row.generation,
    credentialId,
    expiresAt: row.expires_at,
  });
  return core.isCurrent(context) ? context : null;
}

/** Lets a projected registry see a session actor that a storage owner has just committed. */
export function acceptCreatedSession(core: ActorCore, record: ActorRecord): void {
  const { id, kind, enabled, generation } = record;
  if (kind !== "session" || generation !== 1 || enabled !== true || !id.startsWith(core.idPrefix("session"))) {
    throw new Error("Invalid created session publication");
  }
  core.publish(record);
}

export function acceptCreatedCredential(core: ActorCore, row: CredentialRow): void {
  const actor = core.get(row.actor_id);
  if (actor?.kind !== "session" || actor.generation !== row.generation) {
    throw new Error("Invalid credential publication");
  }
  core.permissions.seedMissing(permissionKey("credential", row.id), row);
}

export function acceptRetiredCredential(core: ActorCore, credentialId: string): void {
  if (!isCredentialId(credentialId)) throw new Error("Invalid credential retirement");
  core.permissions.retireCredential(credentialId);
}

/** Shows a session actor under the name of a committed configuration, unless a newer one was published. */
export function acceptSessionPresentation(core: ActorCore, id: string, displayName: string, revision: number): void {
  if (!id.startsWith(core.idPrefix("session")) || !isWholeNumber(revision)) {
    throw new Error("Invalid session presentation");
  }
  core.permissions.updateActorName(id, actorName(displayName), revision);
}
