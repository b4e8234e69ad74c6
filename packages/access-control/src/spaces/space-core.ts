/*
 * Reads and writes spaces, their members and the threads assigned to them as rows of the server
 * database. The class adds a clock to plain SQL access; its methods look up roles, insert rows and
 * build two views, the projection of all spaces and the directory of one actor's. Each insertion
 * is a statement of its own and none opens a transaction, so callers who need several to stand
 * together must wrap them. Rows with a numeric flag are converted to booleans before they leave.
 */
import { isText } from "@quillmoor/encoding/value-rules";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { SqlAccess } from "@quillmoor/sql/statements";
import type { ActorRow } from "../identity/actors/actor-core.ts";
import {
  ServerSpaceError,
  type ServerSpacesProjection,
  type SpaceDirectory,
  type SpaceDirectoryEntry,
  type SpaceMembership,
  type SpaceMemberView,
  type SpaceRecord,
  type SpaceRole,
  type ThreadAssignment,
} from "./server-spaces-contract.ts";
import { spaceRole } from "./space-queries.ts";

/**
 * A fixed id, so whether this row exists tells if the spaces have been set up.
 */
export const ROOT_SPACE = "myself";

/** What the spaces ledger and its commands share. It remembers nothing: others write to the same database. */
export class SpaceCore extends SqlAccess {
  /**
   * Stamps new spaces and members, and decides when invitations expire.
   */
  readonly now: () => number;

  constructor(database: SqlDatabase, now: () => number) {
    super(database);
    this.now = now;
  }

  /**
   * Returns disabled actors too; whoever calls it has to look at `enabled`.
   */
  actor(id: string): ActorRow | undefined {
    return this.sql<ActorRow>("SELECT * FROM actors WHERE id = ?").get(id);
  }

  /**
   * Takes the space id raw and throws "invalid" if it is malformed. Null covers both a space that
   * doesn't exist and one the actor isn't in.
   */
  role(spaceId: unknown, actorId: string): SpaceRole | null {
    return spaceRole(this.database, identifier(spaceId), actorId);
  }

  requireRole(spaceId: unknown, actorId: string, owner: boolean): void {
    const role = this.role(spaceId, actorId);
    // A missing space, a stranger and a plain member where an owner is needed get the same error,
    // so the answer doesn't reveal which spaces exist.
    if (role === null || (owner && role !== "owner")) throw new ServerSpaceError("unavailable");
  }

  rootCreatedAt(): number | null {
    const root = this.sql<{ createdAt: number }>(
      "SELECT created_at AS createdAt FROM collaboration_spaces WHERE id = ?",
    ).get(ROOT_SPACE);
    return root?.createdAt ?? null;
  }

  /** Adds a space with its owner as the first member. */
  addSpace(id: string, name: string, ownerActorId: string, openContact: boolean): void {
    // The owner is recorded twice: here, where owned spaces are counted, and as a member with the
    // role "owner", which the role checks read. The two have to agree.
    this.sql(`
      INSERT INTO collaboration_spaces (id, name, owner_actor_id, created_at, open_contact)
      VALUES (?, ?, ?, ?, ?)`).run(id, name, ownerActorId, this.now(), Number(openContact));
    this.addMember(id, ownerActorId, "owner");
  }

  /** A member keeps the role that they have. */
  addMember(spaceId: string, actorId: string, role: SpaceRole): void {
    // On a conflict the first `joined_at` stays as well, so adding an owner again as "member"
    // neither demotes nor reorders them.
    this.sql(`
      INSERT INTO collaboration_space_members (space_id, actor_id, role, joined_at) VALUES (?, ?, ?, ?)
      ON CONFLICT (space_id, actor_id) DO NOTHING`).run(spaceId, actorId, role, this.now());
  }

  projection(): ServerSpacesProjection {
    return {
      // The spaces last: another connection may add some meanwhile, and each row here names a space that is there.
      assignments: this.sql<ThreadAssignment>(SELECT_ASSIGNMENTS).all(),
      members: this.sql<SpaceMembership>(
        "SELECT space_id AS spaceId, actor_id AS actorId, role FROM collaboration_space_members",
      ).all(),
      spaces: this.sql<StoredSpace<SpaceRecord>>(`
        SELECT id, name, owner_actor_id AS ownerActorId, created_at AS createdAt, open_contact AS openContact
        FROM collaboration_spaces ORDER BY created_at, id`)
        .all()
        .map(withOpenContact),
    };
  }

  directory(actorId: string): SpaceDirectory {
    // The join on `own` limits the result to the actor's spaces and supplies their role, while the
    // subquery counts all members. An actor in no space gets an empty list.
    const spaces = this.sql<StoredSpace<SpaceDirectoryEntry>>(`
      SELECT space.id, space.name, own.role, space.open_contact AS openContact,
        (SELECT count(*) FROM collaboration_space_members WHERE space_id = space.id) AS memberCount
      FROM collaboration_spaces AS space
      JOIN collaboration_space_members AS own ON own.space_id = space.id AND own.actor_id = ?
      ORDER BY space.created_at, space.id`).all(actorId);
    const assignments = this.sql<ThreadAssignment>(`
      ${SELECT_ASSIGNMENTS}
      WHERE space_id IN (SELECT space_id FROM collaboration_space_members WHERE actor_id = ?)`).all(actorId);
    return { actorId, spaces: spaces.map(withOpenContact), assignments };
  }

  members(spaceId: string): SpaceMemberView[] {
    // A membership without a row in `actors` drops out of this join, though `memberCount` would
    // still count it. Equal join times are ordered by id, which keeps the list stable.
    return this.sql<SpaceMemberView>(`
      SELECT member.actor_id AS actorId, actor.display_name AS displayName, member.role, actor.kind
      FROM collaboration_space_members AS member JOIN actors AS actor ON actor.id = member.actor_id
      WHERE member.space_id = ?
      ORDER BY member.joined_at, member.actor_id`).all(spaceId);
  }
}

/**
 * Has no WHERE, so that `directory` can append its own. It may stand below the class because it is
 * read only when a method runs.
 */
const SELECT_ASSIGNMENTS = `
  SELECT engine_server_id AS engineServerId, thread_id AS threadId, space_id AS spaceId
  FROM collaboration_space_threads`;

/** SQLite has no booleans. */
type StoredSpace<Space> = Omit<Space, "openContact"> & { readonly openContact: number };

function withOpenContact<Row extends { readonly openContact: number }>(row: Row) {
  return { ...row, openContact: row.openContact === 1 };
}

/** The form of every id that the ledger takes. */
export function isIdentifier(value: unknown): value is string {
  return isText(value, { max: 4096 });
}

/**
 * Turns a malformed id into the error that clients are answered with, before it gets into a query.
 */
function identifier(value: unknown): string {
  if (!isIdentifier(value)) throw new ServerSpaceError("invalid");
  return value;
}
