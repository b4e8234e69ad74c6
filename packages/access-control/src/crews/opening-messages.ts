import type { ActorContext } from "@quillmoor/identity-core/types";
import { type FilePiece, filePiece } from "../channels/channel-files.ts";
import { type CrewCore, heldWork, namedWork } from "./crew-core.ts";

// The messages with which work was handed over

/** The work that a message opened for one bot. */
function workFor(core: CrewCore, assigneeId: string, messageId: string): string | null {
  // No index leads from a message to its work, but one leads to the bot's. Most are asked for while they are open.
  const work = core
    .sql<{ id: string }>(
      "SELECT id FROM crew_work WHERE assignee_id = ? AND message_id = ? ORDER BY state DESC LIMIT 1",
    )
    .get(assigneeId, messageId);
  return work?.id ?? null;
}

/** The first work that a message opened for anybody. */
export function forMessage(core: CrewCore, messageId: string): string | null {
  const message = core
    .sql<{ targetId: string; targetKind: string }>(
      "SELECT target_id AS targetId, target_kind AS targetKind FROM actor_messages WHERE id = ?",
    )
    .get(messageId);
  // A direct message sets only its receiver to work. For a group's message all work is searched: hardly anybody asks.
  if (message?.targetKind === "actor") return workFor(core, message.targetId, messageId);
  const work = core
    .sql<{ id: string }>("SELECT id FROM crew_work WHERE message_id = ? ORDER BY rowid LIMIT 1")
    .get(messageId);
  return work?.id ?? null;
}

/** Whether crew work took the message over: as new work, or as the answer to a question. */
export function ownsMessage(core: CrewCore, messageId: string): boolean {
  const answer = core.sql("SELECT 1 FROM crew_messages WHERE message_id = ? AND answers IS NOT NULL").get(messageId);
  return answer !== undefined || forMessage(core, messageId) !== null;
}

/** Those of a bot's direct messages of which that is true, found in one look. */
export function ownedMessages(core: CrewCore, botId: string, messageIds: readonly string[]): Set<string> {
  const owned = core
    .sql<{ id: string }>(`
      SELECT message_id AS id FROM crew_work
      WHERE assignee_id = ?1 AND message_id IN (SELECT value FROM json_each(?2))
      UNION ALL
      SELECT message_id FROM crew_messages
      WHERE message_id IN (SELECT value FROM json_each(?2)) AND answers IS NOT NULL`)
    .all(botId, JSON.stringify(messageIds));
  return new Set(owned.map(({ id }) => id));
}

/** Where the group learns how the work goes that one of its messages opened. */
export function originChannelMessage(
  core: CrewCore,
  workId: unknown,
): { readonly channelId: string; readonly messageId: string } | null {
  const { messageId } = namedWork(core, workId);
  const origin = core
    .sql<{ channelId: string; messageId: string }>(
      "SELECT channel_id AS channelId, id AS messageId FROM actor_messages WHERE id = ? AND target_kind = 'channel'",
    )
    .get(messageId);
  return origin ?? null;
}

/** The file that came with the work, piece by piece. */
export function attachmentChunk(
  core: CrewCore,
  context: ActorContext,
  workId: unknown,
  offset?: unknown,
): FilePiece | null {
  return filePiece(core.database, heldWork(core, context, workId).messageId, offset);
}
