import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { SqlAccess } from "@quillmoor/sql/statements";
import type { ActorStore } from "../identity/actors/actor-store.ts";
import { codedError, identifier, invalidInput } from "../ledger/fields.ts";
import { ROOT_SPACE } from "../spaces/space-core.ts";
import { spaceOfBot, spaceRole } from "../spaces/space-queries.ts";
import type { CrewPerson, CrewRole, CrewTeam, PhonebookView } from "./crew-records.ts";

/** What crew rules decide, and what an entry in a bot's phonebook grants. */
export const PHONEBOOK_ACTIONS = ["message.send", "execution.queue"];

/**
 * Who may reach whom inside a space. Its people reach everyone in it while it is open; a bot reaches the members in its
 * phonebook and nobody outside. A bot is always named by its actor id here.
 */
export class CrewContact extends SqlAccess {
  readonly hasSpaces: boolean;
  readonly #actors: ActorStore;

  constructor(database: SqlDatabase, actors: ActorStore) {
    super(database);
    this.#actors = actors;
    this.hasSpaces = this.sql(SELECT_SPACES_EXIST).get() !== undefined;
  }

  /** Null for a human, and for a bot outside every space. */
  botSpace(actorId: string): string | null {
    return this.hasSpaces ? spaceOfBot(this.database, actorId) : null;
  }

  /** Null when the rules have no say. A human is never refused by them. */
  decide(context: ActorContext, targetActorId: string, action: string): boolean | null {
    if (!this.hasSpaces || !PHONEBOOK_ACTIONS.includes(action) || targetActorId === context.actorId) return null;
    const caller = this.#actors.get(context.actorId);
    if (!caller) return null;
    if (caller.kind === "human") {
      // A person who was granted it needs no space for it, and that is told much sooner.
      const isGranted = this.#actors.can(context, targetActorId, action);
      return isGranted || this.#shareOpenSpace(caller.id, targetActorId) || null;
    }
    const spaceId = this.botSpace(caller.id);
    if (spaceId === null) return null;
    return this.#role(spaceId, targetActorId) !== null && this.#actors.can(context, targetActorId, action);
  }

  phonebook(context: ActorContext, botId: unknown): CrewPerson[] {
    const { bot, spaceId } = this.#spaceBot(botId);
    if (this.#role(spaceId, context.actorId) === null) throw denied();
    return this.sql<CrewPerson>(`
      SELECT ${PERSON} ${FROM_MEMBERS} AND EXISTS (
        SELECT 1 FROM actor_grants
        WHERE actor_id = ? AND resource = actor.id AND action = 'message.send' AND enabled = 1)
      ORDER BY displayName, actorId`).all(spaceId, bot);
  }

  view(context: ActorContext, botId: unknown): PhonebookView {
    const entries = this.phonebook(context, botId);
    const { bot, spaceId } = this.#spaceBot(botId);
    const members = this.sql<CrewPerson>(`
      SELECT ${PERSON} ${FROM_MEMBERS} AND actor.id <> ? ORDER BY displayName, actorId`).all(spaceId, bot);
    return { entries, members, editable: this.#isHumanOwner(spaceId, context) };
  }

  /** The spaces of the caller, without the one that everybody has. */
  teams(context: ActorContext): CrewTeam[] {
    if (!this.hasSpaces) return [];
    const teams = this.sql<{ id: string; name: string; role: CrewRole; openContact: number }>(`
      SELECT space.id, space.name, own.role, space.open_contact AS openContact
      FROM collaboration_spaces AS space
      JOIN collaboration_space_members AS own ON own.space_id = space.id AND own.actor_id = ?
      WHERE space.id <> ?
      ORDER BY space.created_at, space.id`).all(context.actorId, ROOT_SPACE);
    const members = this.sql<CrewTeam["members"][number]>(`
      SELECT ${PERSON}, member.role ${FROM_MEMBERS}
      ORDER BY member.role = 'owner' DESC, actor.kind = 'human' DESC, displayName, actorId`);
    return teams.map((team) => ({ ...team, openContact: team.openContact === 1, members: members.all(team.id) }));
  }

  /** Lets a bot reach a member, or no longer. Who has left the space can still be taken out. */
  setPhonebook(context: ActorContext, botId: unknown, actorId: unknown, present: unknown): CrewPerson[] {
    const { bot, spaceId } = this.#spaceBot(botId);
    if (!this.#isHumanOwner(spaceId, context)) throw denied();
    if (typeof actorId !== "string" || typeof present !== "boolean" || actorId === bot) invalidInput();
    if (present && this.#role(spaceId, actorId) === null) invalidInput();
    for (const action of PHONEBOOK_ACTIONS) this.#actors.setGrant(bot, actorId, action, present, context.actorId);
    return this.phonebook(context, bot);
  }

  #spaceBot(botId: unknown): { readonly bot: string; readonly spaceId: string } {
    const bot = identifier(botId, 256);
    const spaceId = this.botSpace(bot);
    if (spaceId === null) throw denied();
    return { bot, spaceId };
  }

  #role(spaceId: string, actorId: string): CrewRole | null {
    return spaceRole(this.database, spaceId, actorId);
  }

  #isHumanOwner(spaceId: string, { actorId }: ActorContext): boolean {
    return this.#role(spaceId, actorId) === "owner" && this.#actors.get(actorId)?.kind === "human";
  }

  #shareOpenSpace(a: string, b: string): boolean {
    // Memberships have no index by actor, so each open space is asked for the two.
    const shared = this.sql(`
      SELECT 1 FROM collaboration_spaces AS space
      CROSS JOIN collaboration_space_members AS one ON one.space_id = space.id AND one.actor_id = ?
      CROSS JOIN collaboration_space_members AS other ON other.space_id = space.id AND other.actor_id = ?
      WHERE space.open_contact = 1
      LIMIT 1`).get(a, b);
    return shared !== undefined;
  }
}

const SELECT_SPACES_EXIST = `
  SELECT 1 FROM pragma_table_info('collaboration_spaces') AS field
  WHERE field.name = 'open_contact' AND EXISTS (
    SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'collaboration_space_members')`;

const PERSON = "actor.id AS actorId, actor.display_name AS displayName, actor.kind";

/** The enabled members of a space. */
const FROM_MEMBERS = `
  FROM collaboration_space_members AS member JOIN actors AS actor ON actor.id = member.actor_id
  WHERE member.space_id = ? AND actor.enabled = 1`;

function denied(): Error {
  return codedError("channel_denied", 403);
}
