/*
 * Stores which identifier belongs to which conversation, in one table for plain bindings and one
 * for execution bindings. Both are found by id or by conversation, and the database's unique
 * constraints refuse a second binding of the same kind for a conversation. An execution binding
 * must be prepared before it can be filled: its session column is null in between, and filling
 * checks the stored row and updates it in one transaction. Writes can also arrive as tuples, which
 * are passed on to the same methods, and a snapshot returns both tables as tuples.
 */
import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { openServerRepository } from "@quillmoor/storage-node/repository";
import type { ServerDatabaseHandle, ServerRepositoryHandle } from "@quillmoor/storage-node/types";

/** Describes a session to whoever made it. Here only its conversation is read; the rest is kept as it is. */
type CapabilitySession = ConversationRef & Readonly<Record<string, unknown>>;

interface ExecutionCapabilityBinding {
  readonly scope: ConversationRef;
  /** Null until the binding is filled. */
  readonly session: CapabilitySession | null;
}

export interface CapabilityBindingsSnapshot {
  readonly bindings: readonly (readonly [id: string, serverId: string, threadId: string])[];
  readonly executions: readonly (readonly [
    id: string,
    serverId: string,
    threadId: string,
    sessionJson: string | null,
  ])[];
}

/**
 * One write as plain data: the name of a method and then its arguments. A list of them has to be
 * applied in order, since "bindExecution" fails without the "prepareExecution" before it.
 */
export type CapabilityBindingWrite =
  | readonly ["bind" | "prepareExecution" | "bindExecution", id: string, session: CapabilitySession]
  | readonly ["removeExecution", id: string];

type ExecutionRow = ConversationRef & { readonly sessionJson: string | null };

/**
 * Ties identifiers to conversations, each conversation to one of either kind: a plain binding is made once and kept,
 * an execution binding is reserved first and filled with its session later.
 */
export class CapabilityBindings {
  readonly #repository: ServerRepositoryHandle;
  readonly #now: () => number;
  readonly #plain: ReturnType<typeof bindingStatements>;
  readonly #executions: ReturnType<typeof executionStatements>;

  /**
   * The statements are prepared once, against the repository's own database, and reused by every
   * method; preparing compiles anew at each call. `now` supplies the creation time of plain
   * bindings.
   */
  constructor(source: ServerDatabaseHandle | string, now: () => number = Date.now) {
    this.#repository = openServerRepository(source, "session-capabilities");
    this.#now = now;
    this.#plain = bindingStatements(this.#repository.database);
    this.#executions = executionStatements(this.#repository.database);
  }

  get outcome(): ServerRepositoryHandle["outcome"] {
    return this.#repository.outcome;
  }

  /**
   * Inserts and never replaces, so a conversation that already has a plain binding makes it throw.
   * A whole session may be passed, but only its conversation is stored.
   */
  bind(id: string, { serverId, threadId }: ConversationRef): void {
    this.#plain.insert.run(id, serverId, threadId, this.#now());
  }

  get(id: string): ConversationRef | null {
    return this.#plain.find.get(id) ?? null;
  }

  id({ serverId, threadId }: ConversationRef): string | null {
    return this.#plain.findId.get(serverId, threadId)?.id ?? null;
  }

  /**
   * Leaves out the session column, whose null marks the binding as reserved.
   */
  prepareExecution(id: string, { serverId, threadId }: ConversationRef): void {
    this.#executions.insert.run(id, serverId, threadId);
  }

  /**
   * Null means that there is no such binding; a result whose `session` is null means that it is
   * reserved but not filled.
   */
  execution(id: string): ExecutionCapabilityBinding | null {
    const row = this.#executions.find.get(id);
    if (!row) return null;
    const { serverId, threadId, sessionJson } = row;
    return { scope: { serverId, threadId }, session: sessionJson === null ? null : JSON.parse(sessionJson) };
  }

  executionId({ serverId, threadId }: ConversationRef): string | null {
    return this.#executions.findId.get(serverId, threadId)?.id ?? null;
  }

  /** Fills a reserved binding. It keeps its first session: only an equal one may be given again. */
  bindExecution(id: string, session: CapabilitySession): void {
    // The check and the update share one immediate transaction, so no other connection can fill or
    // remove the binding between them.
    this.#repository.database.transaction(() => {
      const binding = this.execution(id);
      // Sessions are compared as JSON text, so the order of members counts: `{ serverId, threadId,
      // model }` and `{ model, serverId, threadId }` are different sessions here. Callers that
      // repeat the call must build the session the same way.
      const sessionJson = JSON.stringify(session);
      const fits =
        binding !== null &&
        binding.scope.serverId === session.serverId &&
        binding.scope.threadId === session.threadId &&
        (binding.session === null || JSON.stringify(binding.session) === sessionJson);
      // One error covers an unknown id, another conversation and a different session. It is thrown
      // before the update, so the stored row stays as it was.
      if (!fits) throw new Error("Execution capability binding changed");
      this.#executions.fill.run(sessionJson, id);
    });
  }

  /**
   * Deletes the binding whether filled or only reserved, and does nothing for an unknown id. Its
   * conversation can then be prepared again under another id.
   */
  removeExecution(id: string): void {
    this.#executions.remove.run(id);
  }

  /**
   * Sessions stay the stored JSON text here, unlike in `execution`, which parses them. The queries
   * set no order, so callers can't rely on one.
   */
  snapshot(): CapabilityBindingsSnapshot {
    return {
      bindings: this.#plain.list.all().map(({ id, serverId, threadId }) => [id, serverId, threadId]),
      executions: this.#executions.list
        .all()
        .map(({ id, serverId, threadId, sessionJson }) => [id, serverId, threadId, sessionJson]),
    };
  }

  /**
   * The types rule out the last branch, but a write that comes from parsed data may still carry
   * another name.
   */
  apply(write: CapabilityBindingWrite): void {
    if (write[0] === "bind") this.bind(write[1], write[2]);
    else if (write[0] === "prepareExecution") this.prepareExecution(write[1], write[2]);
    else if (write[0] === "bindExecution") this.bindExecution(write[1], write[2]);
    else if (write[0] === "removeExecution") this.removeExecution(write[1]);
    else throw new Error("Unknown capability binding write");
  }

  close(): void {
    this.#repository.close();
  }
}

/**
 * The aliases turn column names into the member names of `ConversationRef`, so rows can be
 * returned without mapping. The creation time is written but not read back here.
 */
function bindingStatements(database: SqlDatabase) {
  return {
    insert: database.prepare(
      "INSERT INTO capability_bindings (id, server_id, thread_id, created_at) VALUES (?, ?, ?, ?)",
    ),
    find: database.prepare<ConversationRef>(
      "SELECT server_id AS serverId, thread_id AS threadId FROM capability_bindings WHERE id = ?",
    ),
    findId: database.prepare<{ id: string }>(
      "SELECT id FROM capability_bindings WHERE server_id = ? AND thread_id = ?",
    ),
    list: database.prepare<ConversationRef & { id: string }>(
      "SELECT id, server_id AS serverId, thread_id AS threadId FROM capability_bindings",
    ),
  };
}

/**
 * `columns` is shared by the lookup and the list, which keeps both in step with `ExecutionRow`.
 */
function executionStatements(database: SqlDatabase) {
  const columns = "server_id AS serverId, thread_id AS threadId, session_json AS sessionJson";
  return {
    insert: database.prepare("INSERT INTO execution_capability_bindings (id, server_id, thread_id) VALUES (?, ?, ?)"),
    find: database.prepare<ExecutionRow>(`SELECT ${columns} FROM execution_capability_bindings WHERE id = ?`),
    findId: database.prepare<{ id: string }>(
      "SELECT id FROM execution_capability_bindings WHERE server_id = ? AND thread_id = ?",
    ),
    list: database.prepare<ExecutionRow & { id: string }>(`SELECT id, ${columns} FROM execution_capability_bindings`),
    fill: database.prepare("UPDATE execution_capability_bindings SET session_json = ? WHERE id = ?"),
    remove: database.prepare("DELETE FROM execution_capability_bindings WHERE id = ?"),
  };
}
