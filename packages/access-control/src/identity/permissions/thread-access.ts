import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { changed, type SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import { closeAllSync } from "@quillmoor/worker-owner/close-all";
import type { ActorStore } from "../actors/actor-store.ts";
import { notify, subscribe } from "./listeners.ts";
import {
  PermissionReadCache,
  type PermissionRows,
  permissionKey,
  withPermissionWrite,
} from "./permission-read-cache.ts";
import { StoreScope, type StoreSource } from "./store-scope.ts";

export type ThreadAccessMode = "shared" | "private";

/** Who may read one conversation. */
export interface ThreadAccessPolicy {
  readonly serverId: string;
  readonly threadId: string;
  /** The human who created the conversation, where one is known. */
  readonly creatorActorId: string | null;
  readonly accessMode: ThreadAccessMode;
  /** Rises by one with every change; 0 while nothing is recorded about the conversation. */
  readonly revision: number;
}

/** A policy as one caller sees it. */
interface ThreadAccessProjection extends ThreadAccessPolicy {
  readonly canChangeAccess: boolean;
}

/** Narrows conversations to the spaces that they are assigned to. */
export interface ThreadSpaceAccess {
  allows(actorId: string | undefined, serverId: string, threadId: string): boolean;
  subscribe?(listener: () => void): () => void;
}

export interface ThreadAccessOptions {
  readonly spaces?: ThreadSpaceAccess | undefined;
  /** Off: every read goes to the database. */
  readonly projection?: boolean;
  /**
   * The database of an owner's handle, to reload this store's projection together with those of its other stores.
   * Every write to any of them then reads all conversations again; on its own, this store does so only in `set`.
   */
  readonly permissionOwner?: SqlDatabase;
}

/** Hears the new policy, or null when any conversation may have become readable or unreadable. */
type ThreadAccessListener = (policy: ThreadAccessPolicy | null) => void;

const INVALID = -32602;
const UNAVAILABLE = -32004;
const CONFLICT = -32009;

export class ThreadAccessError extends Error {
  override readonly name = "ThreadAccessError";
  /** As clients receive it. */
  readonly code: number;

  constructor(code: number, message: string) {
    super(message);
    this.code = code;
  }
}

/**
 * Says who may read a conversation: everyone whom the system's other checks let through, or only the human who
 * created it. That human alone may change it.
 */
export class ThreadAccessStore {
  readonly #actors: Pick<ActorStore, "get" | "isCurrent">;
  readonly #spaces: ThreadSpaceAccess | undefined;
  readonly #scope: StoreScope;
  readonly #permissions: PermissionReadCache;
  readonly #listeners = new Set<ThreadAccessListener>();
  readonly #leaveSpaces: (() => void) | undefined;

  constructor(source: StoreSource, actors: Pick<ActorStore, "get" | "isCurrent">, options: ThreadAccessOptions = {}) {
    this.#actors = actors;
    this.#spaces = options.spaces;
    this.#scope = new StoreScope(source, "thread-access");
    try {
      this.#permissions = new PermissionReadCache(() => this.#permissionRows(), {
        enabled: options.projection !== false,
        owner: options.permissionOwner,
        // Conversations are never deleted; a server has to start with any number of them.
        dispensable: true,
      });
    } catch (error) {
      this.#scope.close();
      throw error;
    }
    this.#leaveSpaces = options.spaces?.subscribe?.(() => notify(this.#listeners, [null]));
  }

  get outcome(): StoreScope["outcome"] {
    return this.#scope.outcome;
  }

  /** The stored policy, whoever asks. A conversation without one is shared. */
  read(serverId: string, threadId: string): ThreadAccessPolicy {
    if (!isText(serverId, { max: 4096 }) || !isText(threadId, { max: 4096 })) {
      throw new ThreadAccessError(INVALID, "Invalid conversation");
    }
    const stored = () => storedPolicy(this.#scope.database, serverId, threadId);
    // What the projection doesn't know may be a private conversation that another thread has just recorded.
    const row = this.#permissions.get(permissionKey(serverId, threadId), stored) ?? stored();
    return row ? { ...row } : { serverId, threadId, creatorActorId: null, accessMode: "shared", revision: 0 };
  }

  // What a caller may see and do

  /** The policy, if the caller may read the conversation. */
  readablePolicy(serverId: string, threadId: string, context?: ActorContext | null): ThreadAccessPolicy | null {
    const policy = this.read(serverId, threadId);
    if (this.#spaces && !this.#spaces.allows(context?.actorId, serverId, threadId)) return null;
    return policy.accessMode === "shared" || this.#isCreator(policy, context) ? policy : null;
  }

  allows(serverId: string, threadId: string, context?: ActorContext | null): boolean {
    return this.readablePolicy(serverId, threadId, context) !== null;
  }

  /** For an actor that isn't present with a context, such as the recipient of a notice. */
  allowsActor(serverId: string, threadId: string, actorId: string): boolean {
    if (this.#spaces && !this.#spaces.allows(actorId, serverId, threadId)) return false;
    const policy = this.read(serverId, threadId);
    if (policy.accessMode === "shared") return true;
    return policy.creatorActorId === actorId && this.#actors.get(actorId)?.enabled === true;
  }

  projection(serverId: string, threadId: string, context?: ActorContext | null): ThreadAccessProjection {
    const policy = this.readablePolicy(serverId, threadId, context);
    if (!policy) throw unavailable();
    return { ...policy, canChangeAccess: this.#isCreator(policy, context) };
  }

  // Changes

  /** Records a new conversation. The first record wins: a later one changes neither mode nor creator. */
  created(serverId: string, threadId: string, context?: ActorContext | null, mode: ThreadAccessMode = "shared"): void {
    if (this.read(serverId, threadId).revision > 0) return;
    const creator = this.#currentHuman(context);
    // Without a row it would read as shared, against its creator's wish.
    if (!isAccessMode(mode) || (mode === "private" && creator === null)) throw invalidPolicy();
    recordPolicy(this.#scope.database, serverId, threadId, creator, mode, Date.now());
  }

  /** Takes a new policy that another thread has committed into memory, so that reads needn't look it up. */
  acceptCreated({ serverId, threadId, creatorActorId, accessMode, revision }: ThreadAccessPolicy): void {
    const row: ThreadAccessPolicy = { serverId, threadId, creatorActorId, accessMode, revision };
    this.#permissions.seedMissing(permissionKey(serverId, threadId), row);
  }

  /** `expected` is the revision on which the creator decided. */
  set(
    serverId: string,
    threadId: string,
    mode: ThreadAccessMode,
    expected: number,
    context?: ActorContext | null,
  ): ThreadAccessProjection {
    if (!isAccessMode(mode) || !isWholeNumber(expected, 1)) throw invalidPolicy();
    const { canChangeAccess } = this.projection(serverId, threadId, context);
    if (!context || !canChangeAccess) throw unavailable();
    const change = () => this.#change(serverId, threadId, mode, expected, context.actorId);
    const policy = withPermissionWrite(() => this.#scope.database.transaction(change), this.#permissions);
    notify(this.#listeners, [policy]);
    return this.projection(serverId, threadId, context);
  }

  subscribe(listener: ThreadAccessListener): () => void {
    return subscribe(this.#listeners, listener);
  }

  close(): void {
    closeAllSync([
      () => this.#leaveSpaces?.(),
      () => this.#permissions.close(),
      () => this.#listeners.clear(),
      () => this.#scope.close(),
    ]);
  }

  #change(
    serverId: string,
    threadId: string,
    mode: ThreadAccessMode,
    expected: number,
    creator: string,
  ): ThreadAccessPolicy {
    const now = Date.now();
    const update = this.#scope.sql(`
      UPDATE thread_access SET access_mode = ?, revision = revision + 1, updated_at = ?
      WHERE server_id = ? AND thread_id = ? AND creator_actor_id = ? AND revision = ?`);
    if (!changed(update.run(mode, now, serverId, threadId, creator, expected))) {
      throw new ThreadAccessError(CONFLICT, "Access policy changed; refresh and retry");
    }
    const policy = this.read(serverId, threadId);
    this.#scope
      .sql(`
        INSERT INTO thread_access_audit (server_id, thread_id, actor_id, access_mode, revision, at)
        VALUES (?, ?, ?, ?, ?, ?)`)
      .run(serverId, threadId, creator, policy.accessMode, policy.revision, now);
    return policy;
  }

  #isCreator(policy: ThreadAccessPolicy, context: ActorContext | null | undefined): boolean {
    return !!context && context.actorId === policy.creatorActorId && this.#actors.isCurrent(context);
  }

  #currentHuman(context: ActorContext | null | undefined): string | null {
    if (!context || !this.#actors.isCurrent(context)) return null;
    return this.#actors.get(context.actorId)?.kind === "human" ? context.actorId : null;
  }

  *#permissionRows(): PermissionRows {
    for (const row of this.#scope.sql<ThreadAccessPolicy>(SELECT_POLICIES).iterate()) {
      yield [permissionKey(row.serverId, row.threadId), row];
    }
  }
}

const SELECT_POLICIES = `
  SELECT server_id AS serverId, thread_id AS threadId, creator_actor_id AS creatorActorId, access_mode AS accessMode,
    revision
  FROM thread_access`;

function storedPolicy(database: SqlDatabase, serverId: string, threadId: string): ThreadAccessPolicy | undefined {
  const select = `${SELECT_POLICIES} WHERE server_id = ? AND thread_id = ?`;
  return preparedOnce<ThreadAccessPolicy>(database, select).get(serverId, threadId);
}

/** Records who may read a new conversation, unless that is recorded already. Answers what counts. */
export function recordPolicy(
  database: SqlDatabase,
  serverId: string,
  threadId: string,
  creatorActorId: string | null,
  accessMode: ThreadAccessMode,
  now: number,
): ThreadAccessPolicy {
  preparedOnce(
    database,
    `INSERT INTO thread_access (server_id, thread_id, creator_actor_id, access_mode, revision, updated_at)
     VALUES (?, ?, ?, ?, 1, ?)
     ON CONFLICT (server_id, thread_id) DO NOTHING`,
  ).run(serverId, threadId, creatorActorId, accessMode, now);
  return storedPolicy(database, serverId, threadId)!;
}

/** Records a conversation that came out of another one: it takes its creator, and never its access mode. */
export function recordChildPolicy(
  database: SqlDatabase,
  parent: ConversationRef,
  child: ConversationRef,
  now: number,
): ThreadAccessPolicy {
  const creator = storedPolicy(database, parent.serverId, parent.threadId)?.creatorActorId ?? null;
  return recordPolicy(database, child.serverId, child.threadId, creator, "shared", now);
}

function isAccessMode(mode: unknown): mode is ThreadAccessMode {
  return mode === "shared" || mode === "private";
}

function invalidPolicy(): ThreadAccessError {
  return new ThreadAccessError(INVALID, "Invalid access policy");
}

/** One answer for what the caller may not read and what the caller may not change. */
function unavailable(): ThreadAccessError {
  return new ThreadAccessError(UNAVAILABLE, "Conversation not found or unavailable");
}
