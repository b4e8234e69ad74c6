/*
 * Ties a natively made thread to the start operation that asked for it. The stored operation and
 * assistant are compared with what the allocation claims; then the thread gets a private policy,
 * is registered under the owner, and its reference is written to the operation. All comparisons
 * with the operation come before the first write, and any mismatch throws.
 */
import { parseConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import { recordPolicy } from "../identity/permissions/thread-access.ts";
import type { ThreadRelation } from "../orchestration/threads/thread-relations.ts";
import { type AssistantThreadCore, fail, type ThreadOperationRow, threadText } from "./thread-core.ts";

/** The native thread that the host made for a start. */
export interface AssistantThreadAllocation {
  /** The operation. */
  readonly id: string;
  /**
   * The conversation's text; parsed, it must name the same thread and server as `relation`.
   */
  readonly reference: string;
  readonly actor: { readonly actorId: string };
  readonly owner: { readonly actorId: string };
  /**
   * The omitted fields are not the host's to choose: `register` sets them itself.
   */
  readonly relation: Omit<ThreadRelation, "ownerActorId" | "parentThreadId" | "lifecycleOwnerThreadId" | "visibility">;
}

/**
 * Makes the thread its owner's, for them alone. That outlasts the grant: what the assistant loses with its profile is to
 * work there. Whoever caches who may read conversations has to hear of the new one from the caller.
 */
export function recordAllocation(core: AssistantThreadCore, allocation: AssistantThreadAllocation): ThreadOperationRow {
  const { reference, relation, actor, owner } = allocation;
  // The join brings in the assistant's stored actor and owner. An unknown id, or that of a "tell",
  // finds no row.
  const operation = core
    .sql<{ id: string; reference: string | null; actorId: string; ownerId: string }>(`
      SELECT operation.id, reference, actor_id AS actorId, owner_human_id AS ownerId
      FROM assistant_thread_operations AS operation JOIN personal_assistants USING (bot_id)
      WHERE operation.id = ? AND command = 'start'`)
    .get(threadText(allocation.id));
  const thread = parseConversationRef(reference);
  // A missing row or an unparsable reference also ends up false here, through the optional
  // chaining.
  const isOfStart =
    operation?.actorId === actor.actorId &&
    operation.ownerId === owner.actorId &&
    thread?.threadId === relation.threadId &&
    thread.serverId === relation.serverId;
  if (!isOfStart) fail();
  // Repeating the same reference passes, so an allocation can be recorded again; a different one
  // is a conflict.
  if (operation.reference !== null && operation.reference !== reference) fail("assistant_thread_identity_changed", 409);

  keepPrivate(core, thread.serverId, thread.threadId, owner.actorId);
  register(core, relation, owner.actorId);
  core.sql("UPDATE assistant_thread_operations SET reference = ? WHERE id = ?").run(reference, operation.id);
  return core.sql<ThreadOperationRow>("SELECT * FROM assistant_thread_operations WHERE id = ?").get(operation.id)!;
}

function keepPrivate(core: AssistantThreadCore, serverId: string, threadId: string, ownerId: string): void {
  const policy = recordPolicy(core.database, serverId, threadId, ownerId, "private", core.service.now());
  // The policy that comes back is compared with what was asked for, and one with another creator
  // or access mode stops the allocation.
  if (policy.creatorActorId !== ownerId || policy.accessMode !== "private") conflict();
}

function register(core: AssistantThreadCore, relation: AssistantThreadAllocation["relation"], ownerId: string): void {
  const { orchestration } = core.service;
  const registered = orchestration.relation(relation.threadId);
  if (!registered) {
    // An unregistered thread is entered as a top-level one of the owner. One already registered is
    // left as it is, provided it has that owner and no parent.
    orchestration.createThread({
      ...relation,
      ownerActorId: ownerId,
      parentThreadId: null,
      lifecycleOwnerThreadId: null,
      visibility: "visible",
    });
  } else if (registered.ownerActorId !== ownerId || registered.parentThreadId !== null) {
    conflict();
  }
}

function conflict(): never {
  fail("assistant_thread_identity_conflict", 409);
}
