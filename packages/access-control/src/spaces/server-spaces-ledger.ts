import type { ActorContext } from "@quillmoor/identity-core/types";
import { changed, type SqlDatabase } from "@quillmoor/sql/contract";
import type { ActorRow } from "../identity/actors/actor-core.ts";
import {
  type LegacyThread,
  ServerSpaceError,
  type ServerSpacesProjection,
  type SpaceCommandResult,
  type SpaceDirectory,
  type SpaceMemberView,
  type SpaceRole,
} from "./server-spaces-contract.ts";
import { runSpaceCommand } from "./space-commands.ts";
import { isIdentifier, ROOT_SPACE, SpaceCore } from "./space-core.ts";
import { spaceOfThread } from "./space-queries.ts";

const MAX_LEGACY_THREADS = 1000;
/** A time below this counts seconds: as milliseconds it would lie before the autumn of 2001. */
const FIRST_MILLISECONDS = 1e12;

/**
 * The collaboration spaces of one server: groups of humans and bots, with the conversations that belong to them.
 * There is one root space, and a human may open more. It checks every caller against the actor registry, except in
 * `bootstrap` and `inherit`, which are for the system itself.
 */
export class ServerSpacesLedger {
  readonly #core: SpaceCore;

  constructor(database: SqlDatabase, now: () => number = Date.now) {
    this.#core = new SpaceCore(database, now);
  }

  // Callers and their roles

  /** The human behind a context that is still current. */
  actor(context: ActorContext): ActorRow {
    const actor = this.#core.actor(context.actorId);
    const isCurrent =
      actor?.kind === "human" &&
      actor.enabled === 1 &&
      actor.generation === context.generation &&
      context.expiresAt > this.#core.now();
    if (!isCurrent) throw new ServerSpaceError("authentication");
    return actor;
  }

  role(spaceId: string, actorId: string): SpaceRole | null {
    return this.#core.role(spaceId, actorId);
  }

  /** Raises unless the caller is in the space, or owns it where `owner` says so. */
  member(spaceId: string, context: ActorContext, owner = false): void {
    this.#core.requireRole(spaceId, this.actor(context).id, owner);
  }

  // The root space

  /** Creates the root space with all conversations that there are. Once it exists nothing changes any more. */
  bootstrap(ownerActorId: string, members: readonly string[] = []): void {
    if (this.#core.rootCreatedAt() !== null) return;
    this.#core.database.transaction(() => {
      // Another connection may have been faster.
      if (this.#core.rootCreatedAt() !== null) return;
      if (!this.#isEnabledHuman(ownerActorId)) throw new ServerSpaceError("unavailable");
      this.#core.addSpace(ROOT_SPACE, ROOT_SPACE, ownerActorId, false);
      this.#core
        .sql(`
          INSERT INTO collaboration_space_threads (engine_server_id, thread_id, space_id)
          SELECT server_id, thread_id, ? FROM thread_access WHERE true
          ON CONFLICT (engine_server_id, thread_id) DO NOTHING`)
        .run(ROOT_SPACE);
      for (const id of members) {
        if (this.#isEnabledHuman(id)) this.#core.addMember(ROOT_SPACE, id, "member");
      }
    });
  }

  /** Takes conversations from before there were spaces into the root space. Says whether there were any. */
  adoptLegacy(context: ActorContext, engineServerId: string, threads: readonly LegacyThread[]): boolean {
    const caller = this.actor(context);
    const rootCreatedAt = this.#core.rootCreatedAt();
    if (rootCreatedAt === null || this.role(ROOT_SPACE, caller.id) === null) return false;
    if (!Array.isArray(threads)) throw new TypeError("Legacy threads must be a list");
    if (!isIdentifier(engineServerId) || threads.length > MAX_LEGACY_THREADS) throw new ServerSpaceError("invalid");
    // Engine servers may count in whole seconds: in the second of the root's creation nobody knows which came first.
    const cutoff = Math.floor(rootCreatedAt / 1000) * 1000;
    return this.#core.database.transaction(() => {
      let adopted = false;
      for (const thread of threads) {
        if (isCreatedBefore(thread, cutoff) && this.#assign(engineServerId, thread.id, ROOT_SPACE)) adopted = true;
      }
      return adopted;
    });
  }

  // Conversations

  /** Puts a conversation that was created from another into the other's space. */
  inherit(parentServer: string, parentThread: string, childServer: string, childThread: string): void {
    const isItself = parentServer === childServer && parentThread === childThread;
    if (isItself || ![parentServer, parentThread, childServer, childThread].every(isIdentifier)) {
      throw new ServerSpaceError("invalid");
    }
    const spaceId = spaceOfThread(this.#core.database, parentServer, parentThread);
    if (spaceId === null) throw new ServerSpaceError("unavailable");
    this.#assignOnce(childServer, childThread, spaceId);
  }

  assign(context: ActorContext, engineServerId: string, threadId: string, spaceId: string): void {
    this.member(spaceId, context);
    if (!isIdentifier(engineServerId) || !isIdentifier(threadId)) throw new ServerSpaceError("invalid");
    this.#assignOnce(engineServerId, threadId, spaceId);
  }

  // What callers see and ask for

  projection(): ServerSpacesProjection {
    return this.#core.projection();
  }

  directory(context: ActorContext): SpaceDirectory {
    return this.#core.directory(this.actor(context).id);
  }

  members(context: ActorContext, spaceId: string): SpaceMemberView[] {
    this.member(spaceId, context);
    return this.#core.members(spaceId);
  }

  /** `input` is a `SpaceCommand`, as far as the client keeps to it. */
  command(context: ActorContext, input: unknown): SpaceCommandResult {
    return runSpaceCommand(this.#core, this.actor(context).id, input);
  }

  #isEnabledHuman(actorId: string): boolean {
    const actor = this.#core.actor(actorId);
    return actor?.kind === "human" && actor.enabled === 1;
  }

  /** A conversation never leaves its space. */
  #assignOnce(engineServerId: string, threadId: string, spaceId: string): void {
    const current = spaceOfThread(this.#core.database, engineServerId, threadId);
    if (current !== null && current !== spaceId) throw new ServerSpaceError("unavailable");
    this.#assign(engineServerId, threadId, spaceId);
  }

  /** False for a conversation that has a space. */
  #assign(engineServerId: string, threadId: string, spaceId: string): boolean {
    const insert = this.#core.sql(`
      INSERT INTO collaboration_space_threads (engine_server_id, thread_id, space_id) VALUES (?, ?, ?)
      ON CONFLICT (engine_server_id, thread_id) DO NOTHING`);
    return changed(insert.run(engineServerId, threadId, spaceId));
  }
}

function isCreatedBefore(thread: LegacyThread | null, cutoff: number): boolean {
  const { id, createdAt } = Object(thread) as Partial<LegacyThread>;
  if (!isIdentifier(id) || !Number.isFinite(createdAt) || createdAt! <= 0) return false;
  return (createdAt! < FIRST_MILLISECONDS ? createdAt! * 1000 : createdAt!) < cutoff;
}
