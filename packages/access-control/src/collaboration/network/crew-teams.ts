/*
 * Turns a caller's team command into commands of the attached spaces. Creating and joining go
 * straight there, since the caller has no role in the team yet; the other actions first read the
 * caller's teams and need the owner role in the one named. A handler either answers something of
 * its own or changes the team and answers nothing, in which case the teams are read afresh.
 */
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CrewTeam } from "../../crews/crew-records.ts";
import { CollaborationError, fields, invalidInput, text } from "../../ledger/fields.ts";
import type { CollaborationSpaces } from "../core/attached-parts.ts";
import type { CollaborationCore } from "../core/core.ts";
import { assertCaller, communicate } from "./storage-bridge.ts";

type TeamParams = Readonly<Record<string, unknown>>;

interface OwnedTeam {
  readonly spaces: CollaborationSpaces;
  readonly context: ActorContext;
  readonly team: CrewTeam;
  readonly params: TeamParams;
}

/** Lets people found and join teams, and owners look after theirs. What changes teams answers all of the caller's. */
export async function crewTeam(core: CollaborationCore, context: ActorContext, input: unknown): Promise<unknown> {
  const params = fields(input, ["action", "spaceId", "actorId", "open", "name", "code"]);
  const { spaces } = core.attached;
  if (!spaces) throw new CollaborationError(503, "crew_teams_unavailable");
  // The spaces know who is who, but not whom this server admits.
  assertCaller(core, context);
  if (params.action === "create") {
    await spaces.command(context, { action: "create", name: text(params.name, 80) });
    return readTeams(core, context);
  }
  if (params.action === "join") {
    await spaces.command(context, { action: "join", code: text(params.code, 128) });
    return readTeams(core, context);
  }

  const spaceId = text(params.spaceId);
  const { teams } = await readTeams(core, context);
  const team = teams.find(({ id }) => id === spaceId);
  // A team that isn't among the caller's leaves `team` undefined, so an unknown id and a mere
  // member both end in the same 403.
  if (team?.role !== "owner") throw new CollaborationError(403, "crew_work_denied");
  // The role is checked before the action, so only an owner learns that an action doesn't exist. A
  // Map also has no inherited keys, as an object would for a name like `toString`.
  const run = ownerActions.get(params.action);
  if (!run) invalidInput();
  // The handler must be awaited inside the parentheses: a promise is never nullish, so `??` would
  // otherwise never reach the fresh read.
  return (await run({ spaces, context, team, params })) ?? readTeams(core, context);
}

function readTeams(core: CollaborationCore, context: ActorContext): Promise<{ teams: readonly CrewTeam[] }> {
  return communicate(core, context, "quillmoor/crew/teams", {}) as Promise<{ teams: readonly CrewTeam[] }>;
}

/** Those that answer nothing have changed the team. */
const ownerActions = new Map<unknown, (request: OwnedTeam) => Promise<unknown>>(
  Object.entries({
    candidates: async ({ spaces, context, team }) => {
      const { bots } = (await spaces.command(context, { action: "bots", spaceId: team.id })) as { bots: unknown };
      return { bots };
    },

    invite: async ({ spaces, context, team }) => {
      const invitation = await spaces.command(context, { action: "invite", spaceId: team.id });
      const { code, expiresAt } = invitation as { code: string; expiresAt: number };
      return { code, expiresAt };
    },

    addAgent: async ({ spaces, context, team, params }) => {
      await spaces.command(context, { action: "addBot", spaceId: team.id, actorId: text(params.actorId) });
    },

    /** People are never removed here. */
    removeAgent: async ({ spaces, context, team, params }) => {
      const actorId = text(params.actorId);
      // An id that is in no member of the team gives undefined here and is refused just like a
      // person's.
      if (team.members.find((member) => member.actorId === actorId)?.kind !== "session") invalidInput();
      await spaces.command(context, { action: "remove", spaceId: team.id, actorId });
    },

    contact: async ({ spaces, context, team, params }) => {
      // Texts such as "no" are truthy, so nothing but a real boolean may pass.
      if (typeof params.open !== "boolean") invalidInput();
      await spaces.command(context, { action: "contact", spaceId: team.id, open: params.open });
    },
  } satisfies Record<string, (request: OwnedTeam) => Promise<unknown>>),
);
