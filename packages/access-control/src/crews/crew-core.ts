/*
 * Gives the crew functions their common ground: one object with the database, the actor store, the
 * contact rules and a clock, and lookups of people, membership and work rows built on it. An id
 * from a client becomes a row in namedWork, and heldWork goes on to demand that the caller holds
 * that work. Refusals are thrown as coded errors.
 */
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { SqlAccess } from "@quillmoor/sql/statements";
import type { ActorStore } from "../identity/actors/actor-store.ts";
import { codedError, identifier } from "../ledger/fields.ts";
import { spaceRole } from "../spaces/space-queries.ts";
import type { CrewContact } from "./crew-contact.ts";
import type { CrewPerson, WorkRow } from "./crew-records.ts";

/** What the rooms of crew work share: all else is in the database. */
export class CrewCore extends SqlAccess {
  readonly actors: ActorStore;
  readonly contact: CrewContact;
  readonly now: () => number;

  constructor(database: SqlDatabase, actors: ActorStore, contact: CrewContact, now: () => number) {
    super(database);
    this.actors = actors;
    this.contact = contact;
    this.now = now;
  }

  person(actorId: string): CrewPerson {
    const actor = this.actors.get(actorId);
    return { actorId, displayName: actor?.displayName ?? "", kind: actor?.kind ?? "session" };
  }

  isHuman({ actorId }: ActorContext): boolean {
    return this.actors.get(actorId)?.kind === "human";
  }

  /** A disabled actor keeps its place in the space, but doesn't count. */
  isMember(spaceId: string, actorId: string): boolean {
    // An actor missing from the store fails the comparison with true, so it is no member either.
    return spaceRole(this.database, spaceId, actorId) !== null && this.actors.get(actorId)?.enabled === true;
  }
}

/**
 * Stops before FROM: a query that adds its own must call the table work, as the columns are
 * qualified with that alias.
 */
export const SELECT_WORK = `
  SELECT work.id, work.space_id AS spaceId, work.assignee_id AS assigneeId, work.requester_id AS requesterId,
    work.parent_id AS parentId, work.root_id AS rootId, work.origin, work.message_id AS messageId, work.state,
    work.dispatches, work.created_at AS createdAt, work.closed_at AS closedAt`;

export function storedWork(core: CrewCore, id: string): WorkRow | undefined {
  return core.sql<WorkRow>(`${SELECT_WORK} FROM crew_work AS work WHERE work.id = ?`).get(id);
}

/** The work that a client names. */
export function namedWork(core: CrewCore, id: unknown): WorkRow {
  const work = storedWork(core, identifier(id, 256));
  if (!work) throw codedError("crew_work_not_found", 404);
  return work;
}

/** Open work binds its assignee for as long as that one is in the space. */
export function holds(core: CrewCore, { actorId }: ActorContext, work: WorkRow): boolean {
  // Membership is read anew on each call, so an assignee who leaves or is disabled loses the work
  // while its row stays open.
  return work.state === "open" && work.assigneeId === actorId && core.isMember(work.spaceId, actorId);
}

export function heldWork(core: CrewCore, context: ActorContext, id: unknown): WorkRow {
  const work = namedWork(core, id);
  // Closed work is refused like another bot's, with 403.
  if (!holds(core, context, work)) throw denied();
  return work;
}

export function denied(): Error {
  return codedError("crew_work_denied", 403);
}
