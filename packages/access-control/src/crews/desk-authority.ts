/*
 * Answers what a bot runs on, for a caller who shares its space. The bot's space is found first
 * and the caller's membership checked against it, before the assistant's row is read; the answer
 * then joins that row with the phonebook and the space's members.
 */
import type { ActorContext } from "@quillmoor/identity-core/types";
import { SELECT_ASSISTANT } from "../assistants/assistant-core.ts";
import type { AssistantRow } from "../assistants/assistant-records.ts";
import { codedError, identifier } from "../ledger/fields.ts";
import { type CrewCore, denied } from "./crew-core.ts";
import type { CrewDeskAuthority, CrewPerson } from "./crew-records.ts";
import { spaceOwner } from "./work-chain.ts";

/** What a member of the space may see of a bot's desk. The bot is named by its actor id. */
export function deskAuthority(core: CrewCore, context: ActorContext, actorId: unknown): CrewDeskAuthority {
  const bot = identifier(actorId, 256);
  const spaceId = core.contact.botSpace(bot);
  // A bot without a space and a caller outside it get the same refusal.
  if (spaceId === null || !core.isMember(spaceId, context.actorId)) throw denied();
  const assistant = core.sql<AssistantRow>(`${SELECT_ASSISTANT} WHERE actor_id = ?`).get(bot);
  // A bot with no assistant row ends here too, since undefined isn't "claimed".
  if (assistant?.state !== "claimed" || assistant.paused) throw codedError("crew_desk_unavailable", 409);
  // The environment and model are stored as JSON text, and a null model stays null.
  return {
    botId: assistant.botId,
    epoch: assistant.epoch,
    environment: JSON.parse(assistant.environment),
    model: assistant.model === null ? null : JSON.parse(assistant.model),
    contacts: core.contact.phonebook(context, bot).length,
    members: everyMember(core, spaceId),
    audit: [assistant.ownerId, spaceOwner(core, spaceId)].includes(context.actorId),
  };
}

/** Those who were disabled too: the bot may have worked for them. */
function everyMember(core: CrewCore, spaceId: string): CrewPerson[] {
  // The id settles the order of equal names.
  return core
    .sql<CrewPerson>(`
      SELECT actor.id AS actorId, actor.display_name AS displayName, actor.kind
      FROM collaboration_space_members AS member JOIN actors AS actor ON actor.id = member.actor_id
      WHERE member.space_id = ?
      ORDER BY displayName, actorId`)
    .all(spaceId);
}
