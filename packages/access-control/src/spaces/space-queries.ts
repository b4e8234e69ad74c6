import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import type { SpaceRole } from "./server-spaces-contract.ts";

/** Null for somebody who isn't in the space. */
export function spaceRole(database: SqlDatabase, spaceId: string, actorId: string): SpaceRole | null {
  const row = preparedOnce<{ role: SpaceRole }>(
    database,
    "SELECT role FROM collaboration_space_members WHERE space_id = ? AND actor_id = ?",
  ).get(spaceId, actorId);
  return row?.role ?? null;
}

export function spaceOfThread(database: SqlDatabase, engineServerId: string, threadId: string): string | null {
  const row = preparedOnce<{ spaceId: string }>(
    database,
    "SELECT space_id AS spaceId FROM collaboration_space_threads WHERE engine_server_id = ? AND thread_id = ?",
  ).get(engineServerId, threadId);
  return row?.spaceId ?? null;
}

/** The one space that a bot can be in. Null also for a human, who may be in many. */
export function spaceOfBot(database: SqlDatabase, actorId: string): string | null {
  // Memberships have no index by actor. Asking each space for its own is much less than reading all of them.
  const row = preparedOnce<{ spaceId: string }>(
    database,
    `SELECT member.space_id AS spaceId
     FROM actors AS bot
     CROSS JOIN collaboration_spaces AS space
     CROSS JOIN collaboration_space_members AS member ON member.space_id = space.id AND member.actor_id = bot.id
     WHERE bot.id = ? AND bot.kind = 'session'
     LIMIT 1`,
  ).get(actorId);
  return row?.spaceId ?? null;
}
