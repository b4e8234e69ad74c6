import { sha256Hex } from "@quillmoor/encoding/digests";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { CollaborationError, text } from "../../ledger/fields.ts";
import type { SendResult } from "../../ledger/sends.ts";
import type { CollaborationCore } from "./core.ts";

/**
 * Runs a send once per key of its actor. The payload lists everything that matters of the request, in a fixed order
 * and from normalized values: its digest is compared with later repeats for ever. Permissions are checked before, on
 * a repeat too; what a new send costs belongs into `create`, so that a repeat costs nothing.
 */
export function dedupe(
  core: CollaborationCore,
  context: ActorContext,
  key: unknown,
  payload: readonly unknown[],
  create: () => { readonly messageId: string | null; readonly requestId: string | null },
): SendResult {
  const idempotencyKey = text(key, 128);
  const fingerprint = sha256Hex(JSON.stringify(payload));
  return core.database.transaction(() => {
    const sent = sendOf(core, context.actorId, idempotencyKey);
    if (sent && sent.fingerprint !== fingerprint) throw new CollaborationError(409, "idempotency_key_reused");
    if (sent) return { messageId: sent.messageId, requestId: sent.requestId, replayed: true };
    const { messageId, requestId } = create();
    core
      .sql(`
        INSERT INTO actor_send_keys (actor_id, idempotency_key, fingerprint, message_id, request_id)
        VALUES (?, ?, ?, ?, ?)`)
      .run(context.actorId, idempotencyKey, fingerprint, messageId, requestId);
    return { messageId, requestId, replayed: false };
  });
}

interface StoredSend {
  readonly fingerprint: string;
  readonly messageId: string | null;
  readonly requestId: string | null;
}

/** What an actor sent under a key. */
export function sendOf(core: CollaborationCore, actorId: string, key: string): StoredSend | null {
  return (
    core
      .sql<StoredSend>(`
        SELECT fingerprint, message_id AS messageId, request_id AS requestId
        FROM actor_send_keys WHERE actor_id = ? AND idempotency_key = ?`)
      .get(actorId, key) ?? null
  );
}
