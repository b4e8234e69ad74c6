/*
 * Hands authority and settings across thread boundaries, with the ledger as the only state. A
 * child's authority is derived from a parent delegation that still holds, and keeps its expiry and
 * root. A notice to a parent is bound to an authority at most once, and that binding is looked up
 * and checked again when the notice is to be delivered. Repeating a write keeps what was stored
 * first, so callers can retry.
 */
import { changed } from "@quillmoor/sql/contract";
import {
  type AuthorityRow,
  authority,
  authorityContext,
  delegationRoot,
  ownAuthorityOfInput,
} from "../../ledger/authority-queries.ts";
import { insertAuthority, setThreadAuthority } from "../../ledger/authority-writes.ts";
import { notificationAuthorityIdSql } from "../../orchestration/threads/parent-notices.ts";
import { conversationDenied } from "../core/access.ts";
import type { CollaborationCore } from "../core/core.ts";
import { type ConversationDelegation, delegationRevoked, validDelegation } from "./delegation-authorities.ts";

// Spawned threads

export function spawnPreparation(core: CollaborationCore, operationId: string): unknown {
  const row = core
    .sql<{ settings: string }>(
      "SELECT settings_json AS settings FROM quillmoor_spawn_preparations WHERE operation_id = ?",
    )
    .get(operationId);
  return row ? JSON.parse(row.settings) : null;
}

export function prepareSpawn(core: CollaborationCore, operationId: string, settings: unknown): unknown {
  core
    .sql("INSERT INTO quillmoor_spawn_preparations (operation_id, settings_json) VALUES (?, ?) ON CONFLICT DO NOTHING")
    .run(operationId, JSON.stringify(settings));
  // Reads back what is stored, not what was passed: after {model: "a"}, a second call with {model:
  // "b"} still returns {model: "a"}.
  return spawnPreparation(core, operationId);
}

/** Lets a child thread work on an input under its parent's authority: as long as that, and within its budget. */
export function authorizeChild(
  core: CollaborationCore,
  delegation: ConversationDelegation,
  childThreadId: string,
  inputId: string,
): void {
  // Only the id is taken to the ledger here; the context and expiry used below come from the
  // delegation as passed.
  const parent = authority(core.database, delegation.id);
  if (!parent || !validDelegation(core, parent)) throw delegationRevoked();
  const { context, expiresAtMs: expiresAt } = delegation;
  // A thread without a relation yields undefined, which matches no actor, so unknown threads are
  // denied too.
  if (core.orchestration.relation(childThreadId)?.ownerActorId !== context.actorId) {
    throw conversationDenied();
  }
  // The authority, its root and the thread's current authority are written together, so that a
  // failure can't leave a child authority without a root.
  core.database.transaction(() => {
    // On a repeat the thread's current authority is left alone as well, so a late retry of an old
    // input doesn't displace a newer one.
    if (ownAuthorityOfInput(core.database, childThreadId, inputId)) return;
    const child = { threadId: childThreadId, inputId, context, expiresAt, createdAt: core.now() };
    const delegationId = insertAuthority(core.database, child);
    // Stores the top of the chain, not the direct parent: if A authorizes B and B authorizes C,
    // the rows are (B, A) and (C, A).
    core
      .sql("INSERT INTO quillmoor_delegation_roots (authority_id, root_authority_id) VALUES (?, ?)")
      .run(delegationId, delegationRoot(core.database, parent.id));
    // Later turns whose input has no authority of its own run under this one.
    setThreadAuthority(core.database, childThreadId, delegationId);
    const detail = { delegationId, parentDelegationId: parent.id, expiresAt };
    core.audit("execution.delegate.child", context.actorId, childThreadId, detail);
  });
}

// Notices to parents

/** Binds the authority under which a notice is delivered, once. A notice that ran out of time gets another chance. */
export function notificationAuthority(core: CollaborationCore, batchId: string, authorityId: string): void {
  core.database.transaction(() => {
    const bound = core
      .sql(
        "INSERT INTO quillmoor_notification_authorities (batch_id, authority_id) VALUES (?, ?) ON CONFLICT DO NOTHING",
      )
      .run(batchId, authorityId);
    // Nothing inserted means that the batch had an authority before, and then an expired batch
    // must not be revived again.
    if (!changed(bound)) return;
    // The binding stays even if the authority has run out, but then the batch stays expired. An
    // authority whose expiry equals the current time counts as run out.
    core
      .sql(`
        UPDATE quillmoor_parent_notification_batches SET state = 'pending'
        WHERE batch_id = ? AND state = 'expired'
          AND EXISTS (SELECT 1 FROM conversation_authorities WHERE id = ? AND expires_at > ?)`)
      .run(batchId, authorityId, core.now());
  });
}

/** Under what a pending notice may be delivered. Whether its actor may still delegate is not asked. */
export function notificationDelegation(core: CollaborationCore, batchId: string): ConversationDelegation | null {
  const row = core
    .sql<AuthorityRow>(`
      SELECT authority.* FROM quillmoor_parent_notification_batches
      JOIN conversation_authorities AS authority ON authority.id = ${notificationAuthorityIdSql}
      WHERE quillmoor_parent_notification_batches.batch_id = ? AND state = 'pending'`)
    .get(batchId);
  // The authority is checked at every call, so a pending batch yields null once its authority has
  // expired or its actor is disabled.
  if (!row || !validDelegation(core, row)) return null;
  return { id: row.id, context: authorityContext(row), sourceThreadId: row.thread_id, expiresAtMs: row.expires_at };
}
