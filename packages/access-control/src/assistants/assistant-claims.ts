import { randomUUID } from "@quillmoor/encoding/digests";
import type { ActorContext, ActorRecord } from "@quillmoor/identity-core/types";
import type { ChannelSummary } from "../channels/channel-records.ts";
import { parameters } from "../ledger/fields.ts";
import { type AssistantCore, byActor, changeLife, owned, ownedAndClaimed, view } from "./assistant-core.ts";
import { fail } from "./assistant-input.ts";
import type { AssistantEnvironment, AssistantRow, PersonalAssistantStatus } from "./assistant-records.ts";

// How people take assistants into service and give them up

/** What the default assistant is when its owner says nothing about it. */
export const PRESET = { name: "Personal assistant", duties: "", environment: { kind: "local" } } as const;

export function status(core: AssistantCore, row: AssistantRow | undefined): PersonalAssistantStatus {
  if (!row) return { assistant: null, channelId: null };
  // The ids of humans sort before those of session actors, and a direct channel holds its pair in order.
  const channel = core
    .sql<{ id: string }>("SELECT id FROM actor_channels WHERE owner_id = ? AND peer_id = ?")
    .get(row.ownerId, row.actorId);
  return { assistant: view(core, row), channelId: channel?.id ?? null };
}

export function get(core: AssistantCore, context: ActorContext, params: unknown): PersonalAssistantStatus {
  return status(core, named(core, context, params));
}

export function open(core: AssistantCore, context: ActorContext, params: unknown): { channel: ChannelSummary } {
  const { botId } = parameters(params, ["botId"]);
  const { actorId } = ownedAndClaimed(core, context, botId);
  return { channel: core.service.openChannelDirect(context, actorId) };
}

export function claim(
  core: AssistantCore,
  context: ActorContext,
  params: unknown,
  created: ActorRecord[],
): PersonalAssistantStatus {
  parameters(params, []);
  const row = owned(core, context);
  return row
    ? resumeSingleton(core, context, row)
    : insertAssistant(core, context, { ...PRESET, isDefault: 1 }, created);
}

/** The credentials live on, but the assistant loses its authority: it honours only the one that it records. */
export function revoke(core: AssistantCore, context: ActorContext, params: unknown): PersonalAssistantStatus {
  const row = named(core, context, params);
  if (!row || row.state === "revoked") return status(core, row);
  const revoked = changeLife(core, row, { state: "revoked" });
  core.audit("revoke", context.actorId, revoked);
  notifyPair(core, revoked);
  return status(core, revoked);
}

/** The assistant that the parameters name, or the default one, which there need not be. */
function named(core: AssistantCore, context: ActorContext, params: unknown): AssistantRow | undefined {
  const { botId } = parameters(params, ["botId"]);
  const row = owned(core, context, botId);
  return row || botId === undefined ? row : fail();
}

interface NewAssistant {
  readonly name: string;
  readonly duties: string;
  readonly environment: AssistantEnvironment;
  readonly isDefault: 0 | 1;
  /** For a creation that its client may repeat. */
  readonly request?: { readonly key: string; readonly fingerprint: string };
}

export function insertAssistant(
  core: AssistantCore,
  context: ActorContext,
  assistant: NewAssistant,
  created: ActorRecord[],
): PersonalAssistantStatus {
  const actor = core.service.actors.createSession(assistant.name, context.actorId);
  created.push(actor);
  core
    .sql(`
      INSERT INTO personal_assistants (bot_id, actor_id, owner_human_id, owner_generation, assignment_id, epoch, state,
        created_at, is_default, duties, environment_json, create_key, create_fingerprint)
      VALUES (?, ?, ?, ?, ?, ?, 'claimed', ?, ?, ?, ?, ?, ?)`)
    .run(
      randomUUID(),
      actor.id,
      context.actorId,
      context.generation,
      randomUUID(),
      randomUUID(),
      core.service.now(),
      assistant.isDefault,
      assistant.duties,
      JSON.stringify(assistant.environment),
      assistant.request?.key ?? null,
      assistant.request?.fingerprint ?? null,
    );
  const row = byActor(core, actor.id)!;
  core.audit(assistant.isDefault ? "claim" : "create", context.actorId, row);
  return status(core, row);
}

/** Takes the default assistant back into service, if it isn't. */
export function resumeSingleton(
  core: AssistantCore,
  context: ActorContext,
  row: AssistantRow,
): PersonalAssistantStatus {
  if (!core.service.actors.get(row.actorId)?.enabled) fail();
  const serves = row.state === "claimed" && row.paused === 0 && row.ownerGeneration === context.generation;
  if (serves) return status(core, row);
  const resumed = changeLife(core, row, { state: "claimed", paused: 0, ownerGeneration: context.generation });
  core.audit("claim", context.actorId, resumed);
  notifyPair(core, resumed);
  return status(core, resumed);
}

/** Who may speak on the pair's line is part of what channel lists show. */
export function notifyPair(core: AssistantCore, { ownerId, actorId }: AssistantRow): void {
  const channels = core
    .sql<{ id: string }>(`
      SELECT id FROM actor_channels WHERE (owner_id = ?1 AND peer_id = ?2) OR (owner_id = ?2 AND peer_id = ?1)`)
    .all(ownerId, actorId);
  for (const { id } of channels) core.service.channels.changed({ channelId: id, directory: true });
}
