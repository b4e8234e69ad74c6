import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";

/** Under whose authority an engine thread works, as stored. Whether it still holds is the actor registry's word. */
export interface AuthorityRow {
  readonly id: string;
  readonly thread_id: string;
  readonly turn_id: string | null;
  readonly input_id: string | null;
  readonly actor_id: string;
  readonly generation: number;
  readonly credential_id: string | null;
  readonly expires_at: number;
  readonly created_at: number;
}

export function authority(database: SqlDatabase, id: string): AuthorityRow | null {
  return preparedOnce<AuthorityRow>(database, "SELECT * FROM conversation_authorities WHERE id = ?").get(id) ?? null;
}

/** The authority that was made for the input. */
export function ownAuthorityOfInput(database: SqlDatabase, threadId: string, inputId: string): AuthorityRow | null {
  return (
    preparedOnce<AuthorityRow>(
      database,
      "SELECT * FROM conversation_authorities WHERE thread_id = ? AND input_id = ?",
    ).get(threadId, inputId) ?? null
  );
}

/** The input's own authority, else the one that it continues. */
export function authorityOfInput(database: SqlDatabase, threadId: string, inputId: string): AuthorityRow | null {
  return (
    preparedOnce<AuthorityRow>(
      database,
      // One COALESCE of two point reads: a join with OR would scan the table.
      `SELECT * FROM conversation_authorities WHERE id = coalesce(
         (SELECT id FROM conversation_authorities WHERE thread_id = ?1 AND input_id = ?2),
         (SELECT authority_id FROM quillmoor_input_authorities WHERE thread_id = ?1 AND input_id = ?2))`,
    ).get(threadId, inputId) ?? null
  );
}

/** The authority that the turn is bound to, else the one that started it. */
export function authorityOfTurn(database: SqlDatabase, threadId: string, turnId: string): AuthorityRow | null {
  return (
    preparedOnce<AuthorityRow>(
      database,
      `SELECT * FROM conversation_authorities WHERE id = coalesce(
         (SELECT authority_id FROM conversation_turn_authorities WHERE thread_id = ?1 AND turn_id = ?2),
         (SELECT id FROM conversation_authorities WHERE thread_id = ?1 AND turn_id = ?2))`,
    ).get(threadId, turnId) ?? null
  );
}

/** What an engine names when it asks for something: the input that it works on, the turn, or both. */
export interface Execution {
  readonly inputId?: string | undefined;
  readonly turnId?: string | undefined;
}

/** By its input when it names one, else by its turn. */
export function authorityOfExecution(
  database: SqlDatabase,
  threadId: string,
  execution: Execution,
): AuthorityRow | null {
  if (execution.inputId) return authorityOfInput(database, threadId, execution.inputId);
  if (execution.turnId) return authorityOfTurn(database, threadId, execution.turnId);
  return null;
}

/** Whether the turn is the authority's own or bound to it. An authority that joined a running turn is only bound. */
export function authorityRunsTurn(database: SqlDatabase, row: AuthorityRow, threadId: string, turnId: string): boolean {
  if (row.thread_id === threadId && row.turn_id === turnId) return true;
  const bound = preparedOnce<{ authority_id: string }>(
    database,
    "SELECT authority_id FROM conversation_turn_authorities WHERE thread_id = ? AND turn_id = ?",
  ).get(threadId, turnId);
  return bound?.authority_id === row.id;
}

/** The authority that the thread was most recently given. */
export function authorityOfThread(database: SqlDatabase, threadId: string): AuthorityRow | null {
  return (
    preparedOnce<AuthorityRow>(
      database,
      `SELECT * FROM conversation_authorities
       WHERE id = (SELECT authority_id FROM quillmoor_thread_authorities WHERE thread_id = ?)`,
    ).get(threadId) ?? null
  );
}

/** The authority from which this one was derived; null for one that stands alone. Roots are stored flattened. */
export function parentAuthorityId(database: SqlDatabase, authorityId: string): string | null {
  const row = preparedOnce<{ root: string }>(
    database,
    "SELECT root_authority_id AS root FROM quillmoor_delegation_roots WHERE authority_id = ?",
  ).get(authorityId);
  return row?.root ?? null;
}

export function delegationRoot(database: SqlDatabase, authorityId: string): string {
  return parentAuthorityId(database, authorityId) ?? authorityId;
}

export function authorityContext(row: AuthorityRow): ActorContext {
  return Object.freeze({
    actorId: row.actor_id,
    generation: row.generation,
    credentialId: row.credential_id,
    expiresAt: row.expires_at,
  });
}
