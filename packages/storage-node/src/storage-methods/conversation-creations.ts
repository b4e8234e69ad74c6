/*
 * Keeps one row for each creation request and moves it through a small set of states. A claim
 * inserts the row, or reports what an earlier claim with the same key left there. From "claimed"
 * the receipt goes to "created" or "rejected", and from "created" to "submitted" or
 * "first_rejected"; these last two and "rejected" are final. Each update names its starting state,
 * so a step that is repeated or out of order matches no row and throws.
 */
import { changed, type SqlChange, type SqlDatabase, type SqlValue } from "@quillmoor/sql/contract";

/** Names one creation: the caller repeats the operation key when it repeats the request. */
export interface ConversationCreationKey {
  readonly actorId: string;
  readonly operationKey: string;
}

interface ConversationCreationClaim extends ConversationCreationKey {
  /**
   * Not part of the key: the same key with another server is a conflict, not a second receipt.
   */
  readonly serverId: string;
  /** The caller's digest of the request. */
  readonly fingerprint: string;
}

/** How far a creation has come. */
export type ConversationCreationReceipt =
  | { readonly state: "claimed" }
  | { readonly state: "created" | "submitted" | "first_rejected"; readonly threadId: string }
  | { readonly state: "rejected"; readonly status: number; readonly code: string };

/**
 * Fresh tells the caller that this claim made the receipt, existing how far the earlier one came,
 * and conflict that the key belongs to a different request.
 */
type ConversationCreationClaimResult =
  | { readonly kind: "fresh" }
  | { readonly kind: "existing"; readonly receipt: ConversationCreationReceipt }
  | { readonly kind: "conflict" };

/**
 * The table's view of a receipt, where the fields of all states stand side by side; receiptOf
 * narrows it to the fields of one state.
 */
interface ReceiptRow {
  readonly serverId: string;
  readonly fingerprint: string;
  readonly state: string;
  readonly threadId: string | null;
  readonly status: number | null;
  readonly code: string | null;
}

/**
 * Receipts of conversation creations, so that a repeated request makes no second conversation. Each step is one
 * statement that names the state it starts from, and a receipt is kept for good.
 */
export function conversationCreationMethods(database: SqlDatabase) {
  // Only a repeated key is passed over in silence. Other constraints, such as a missing value,
  // still throw.
  const insert = database.prepare(`
    INSERT INTO conversation_creation_receipts (actor_id, operation_key, server_id, fingerprint, state)
    VALUES (?, ?, ?, ?, 'claimed')
    ON CONFLICT (actor_id, operation_key) DO NOTHING`);
  const find = database.prepare<ReceiptRow>(`
    SELECT server_id AS serverId, fingerprint, state, thread_id AS threadId,
      rejection_status AS status, rejection_code AS code
    FROM conversation_creation_receipts WHERE actor_id = ? AND operation_key = ?`);
  // Allocation and rejection both start from "claimed", so whichever comes first shuts out the
  // other.
  const allocate = database.prepare(`
    UPDATE conversation_creation_receipts SET state = 'created', thread_id = ?
    WHERE actor_id = ? AND operation_key = ? AND state = 'claimed'`);
  const recordFirstInput = database.prepare(`
    UPDATE conversation_creation_receipts SET state = ?
    WHERE actor_id = ? AND operation_key = ? AND state = 'created'`);
  const reject = database.prepare(`
    UPDATE conversation_creation_receipts SET state = 'rejected', rejection_status = ?, rejection_code = ?
    WHERE actor_id = ? AND operation_key = ? AND state = 'claimed'`);

  return {
    claimConversationCreation(claim: ConversationCreationClaim): ConversationCreationClaimResult {
      const { actorId, operationKey, serverId, fingerprint } = claim;
      // The insertion itself decides who is first. Reading before inserting would let two claims
      // both find nothing and both count as fresh.
      if (changed(insert.run(...columns(actorId, operationKey, serverId, fingerprint)))) return { kind: "fresh" };
      const row = find.get(actorId, operationKey);
      if (!row) throw new Error("Claimed conversation creation receipt is missing");
      // With a stored digest "digest", a claim with "another" under the same key ends here, and
      // the stored receipt stays as it is.
      if (row.serverId !== serverId || row.fingerprint !== fingerprint) return { kind: "conflict" };
      return { kind: "existing", receipt: receiptOf(row) };
    },

    readConversationCreation({
      actorId,
      operationKey,
      serverId,
    }: ConversationCreationKey & { readonly serverId: string }): ConversationCreationReceipt | null {
      const row = find.get(...columns(actorId, operationKey));
      // An absent row and one of another server give the same null, so the caller doesn't learn
      // that the key is in use elsewhere.
      return row?.serverId === serverId ? receiptOf(row) : null;
    },

    recordConversationAllocation({ actorId, operationKey }: ConversationCreationKey, threadId: string): void {
      requireStep(allocate.run(...columns(threadId, actorId, operationKey)));
    },

    recordConversationFirstInput(
      { actorId, operationKey }: ConversationCreationKey,
      state: "submitted" | "first_rejected",
    ): void {
      // The state is written as given; a value outside the type is left to the table's CHECK
      // constraint.
      requireStep(recordFirstInput.run(...columns(state, actorId, operationKey)));
    },

    rejectConversationAllocation(
      { actorId, operationKey }: ConversationCreationKey,
      status: number,
      code: string,
    ): void {
      requireStep(reject.run(...columns(status, code, actorId, operationKey)));
    },
  };
}

/** What a caller left out is null to the table, whose own constraints then refuse it. */
function columns(...values: (SqlValue | undefined)[]): SqlValue[] {
  // Only undefined and null become null; an empty text or a 0 is kept.
  return values.map((value) => value ?? null);
}

function requireStep(result: SqlChange): void {
  // No changed row means that the receipt is missing or has already left the state the step starts
  // from.
  if (!changed(result)) throw new Error("Conversation creation receipt did not advance");
}

/**
 * Each state needs its own fields: a thread for "created", "submitted" and "first_rejected", a
 * status and a code for "rejected". A row that lacks them throws instead of giving a receipt with
 * holes.
 */
function receiptOf({ state, threadId, status, code }: ReceiptRow): ConversationCreationReceipt {
  if (state === "claimed") return { state };
  if (state === "rejected" && status !== null && code !== null) return { state, status, code };
  if ((state === "created" || state === "submitted" || state === "first_rejected") && threadId !== null) {
    return { state, threadId };
  }
  throw new Error("Invalid conversation creation receipt");
}
