import { randomUUID } from "@quillmoor/encoding/digests";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";

// Each runs in the transaction of its caller.

interface NewAuthority {
  readonly threadId: string;
  readonly inputId: string;
  readonly context: Omit<ActorContext, "expiresAt">;
  readonly expiresAt: number;
  readonly createdAt: number;
}

/** Records under whose authority an input will work, and returns the authority's id. An input has only one. */
export function insertAuthority(database: SqlDatabase, authority: NewAuthority): string {
  const id = randomUUID();
  const { actorId, generation, credentialId } = authority.context;
  preparedOnce(
    database,
    `INSERT INTO conversation_authorities
       (id, thread_id, input_id, actor_id, generation, credential_id, expires_at, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  ).run(
    id,
    authority.threadId,
    authority.inputId,
    actorId,
    generation,
    credentialId,
    authority.expiresAt,
    authority.createdAt,
  );
  return id;
}

/** Lets an input work under an authority that exists already, unless it has one. */
export function linkInput(database: SqlDatabase, threadId: string, inputId: string, authorityId: string): void {
  preparedOnce(
    database,
    `INSERT INTO quillmoor_input_authorities (thread_id, input_id, authority_id) VALUES (?, ?, ?)
     ON CONFLICT DO NOTHING`,
  ).run(threadId, inputId, authorityId);
}

/** Lets a turn run under an authority, unless it has one. */
export function bindTurn(database: SqlDatabase, threadId: string, turnId: string, authorityId: string): void {
  preparedOnce(
    database,
    `INSERT INTO conversation_turn_authorities (thread_id, turn_id, authority_id) VALUES (?, ?, ?)
     ON CONFLICT DO NOTHING`,
  ).run(threadId, turnId, authorityId);
}

/** Lets a turn run under another authority from now on. */
export function rebindTurn(database: SqlDatabase, threadId: string, turnId: string, authorityId: string): void {
  preparedOnce(
    database,
    `INSERT INTO conversation_turn_authorities (thread_id, turn_id, authority_id) VALUES (?, ?, ?)
     ON CONFLICT (thread_id, turn_id) DO UPDATE SET authority_id = excluded.authority_id`,
  ).run(threadId, turnId, authorityId);
}

/** The thread's later turns run under this authority when they come without one. */
export function setThreadAuthority(database: SqlDatabase, threadId: string, authorityId: string): void {
  preparedOnce(
    database,
    `INSERT INTO quillmoor_thread_authorities (thread_id, authority_id) VALUES (?, ?)
     ON CONFLICT (thread_id) DO UPDATE SET authority_id = excluded.authority_id`,
  ).run(threadId, authorityId);
}
