/*
 * Lets people list, create, reconfigure and pause assistants of their own. Each exported function
 * first checks that the caller is a current human and then looks rows up by that human's id. A
 * creation ends in an existing row or in `insertAssistant`, while updates and effective pauses
 * meet in `reconfigure`. That step raises the config revision, starts a new epoch and revokes the
 * actor's credentials, so an assistant that is to go on working has to be provisioned again. The
 * writes take several statements and no transaction is opened here, so whoever calls decides
 * whether they stand or fall together.
 */
import { sha256Hex } from "@quillmoor/encoding/digests";
import type { ActorContext, ActorRecord } from "@quillmoor/identity-core/types";
import { invalidInput, parameters } from "../ledger/fields.ts";
import { insertAssistant, notifyPair, PRESET, resumeSingleton, status } from "./assistant-claims.ts";
import {
  type AssistantCore,
  changeLife,
  type LifeChange,
  owned,
  requireHuman,
  SELECT_ASSISTANT,
} from "./assistant-core.ts";
import { botDuties, botName, bounded, environment, expectRevision, fail } from "./assistant-input.ts";
import type { AssistantRow, PersonalAssistantStatus, RetiringStatus } from "./assistant-records.ts";

// How people keep several assistants of their own

const MAX_ASSISTANTS = 32;

export function list(core: AssistantCore, context: ActorContext, params: unknown): { bots: PersonalAssistantStatus[] } {
  requireHuman(core, context);
  parameters(params, []);
  // The default assistant leads, the others follow by age, and `bot_id` settles ties so that the
  // order stays stable. Revoked and paused rows are listed too.
  const rows = core
    .sql<AssistantRow>(`${SELECT_ASSISTANT} WHERE owner_human_id = ? ORDER BY is_default DESC, created_at, bot_id`)
    .all(context.actorId);
  return { bots: rows.map((row) => status(core, row)) };
}

export function create(
  core: AssistantCore,
  context: ActorContext,
  params: unknown,
  created: ActorRecord[],
): PersonalAssistantStatus {
  requireHuman(core, context);
  const request = creationRequest(params);
  // A person has one default assistant, so a preset request that finds it resumes it. The name,
  // duties and key of that request are then checked but not applied.
  const existing = request.assistant.isDefault ? owned(core, context) : undefined;
  if (existing) return resumeSingleton(core, context, existing);

  const earlier = core
    .sql<AssistantRow>(`${SELECT_ASSISTANT} WHERE owner_human_id = ? AND create_key = ?`)
    .get(context.actorId, request.key);
  if (earlier) {
    // A key answers a repeat only if the content is the same and the owner's generation hasn't
    // moved since. The answer is the status as it is now, not as it was after the creation.
    const isRepeat =
      earlier.createFingerprint === request.fingerprint && earlier.ownerGeneration === context.generation;
    return isRepeat ? status(core, earlier) : fail("idempotency_key_reused", 409);
  }

  // Revoked and paused assistants count as well, as does the default one. With 31 rows another
  // fits; with 32 it is refused.
  const { count } = core
    .sql<{ count: number }>("SELECT count(*) AS count FROM personal_assistants WHERE owner_human_id = ?")
    .get(context.actorId)!;
  if (count >= MAX_ASSISTANTS) fail("assistant_limit", 409);
  return insertAssistant(core, context, { ...request.assistant, request }, created);
}

function creationRequest(params: unknown) {
  const input = parameters(params, ["presetId", "name", "duties", "environment", "clientRequestId"]);
  const { presetId = null } = input;
  // The default value replaces `undefined` but not `null`, so a request without a preset must
  // leave `presetId` out: an explicit `null` is refused here.
  if (input.presetId !== undefined && presetId !== "personal-assistant") invalidInput();
  const preset: Partial<typeof PRESET> = presetId === null ? {} : PRESET;
  // Only an omitted field falls back to the preset. Without a preset the fallback is `undefined`,
  // which the checks then judge like any other input.
  const assistant = {
    name: botName(input.name === undefined ? preset.name : input.name),
    duties: botDuties(input.duties === undefined ? preset.duties : input.duties),
    environment: environment(input.environment === undefined ? preset.environment : input.environment),
    isDefault: presetId === null ? 0 : 1,
  } as const;
  // The order of this array is part of the fingerprint. It takes the checked values, so " Bo " and
  // "Bo" count as the same request because `botName` trims both.
  const described = [presetId, assistant.name, assistant.duties, assistant.environment];
  return {
    assistant,
    key: bounded(input.clientRequestId),
    // Stored, and compared with that of every later request under the key.
    fingerprint: sha256Hex(JSON.stringify(described)),
  };
}

/** An update is decided by the owner as they are now; a pause also takes back what an earlier self had claimed. */
export function update(core: AssistantCore, context: ActorContext, params: unknown): RetiringStatus {
  requireHuman(core, context);
  const input = parameters(params, ["botId", "name", "duties", "environment", "expectedRevision"]);
  const row = owned(core, context, bounded(input.botId));
  // A missing row gives `undefined` here, so an unknown id and an assistant of an earlier
  // generation get the same refusal.
  if (row?.ownerGeneration !== context.generation) fail();
  expectRevision(row.configRevision, input.expectedRevision, "assistant_config_conflict");
  const name = botName(input.name);
  const change = { duties: botDuties(input.duties), environment: JSON.stringify(environment(input.environment)) };
  // The name is kept with the actor, not in the assistant's row. It must change first because
  // `reconfigure` returns a status whose view reads it from there.
  core.service.actors.renameSession(row.actorId, name, context.actorId);
  return reconfigure(core, context, row, change, "bots/update");
}

/** Ending a pause takes any assistant back into service, a revoked one too. */
export function pause(core: AssistantCore, context: ActorContext, params: unknown): RetiringStatus {
  requireHuman(core, context);
  const { botId, paused, expectedRevision } = parameters(params, ["botId", "paused", "expectedRevision"]);
  const row = owned(core, context, bounded(botId)) ?? fail();
  // This comes before the check for a pause that changes nothing. A pause sent with revision 4
  // stores 5; repeated with 4 it conflicts, repeated with 5 it returns the status untouched.
  expectRevision(row.configRevision, expectedRevision, "assistant_config_conflict");
  if (typeof paused !== "boolean") invalidInput();
  const isClaimed = row.state === "claimed" && row.ownerGeneration === context.generation;
  if (isClaimed && paused === (row.paused === 1)) return status(core, row);
  // Pausing leaves the state and generation alone, so a revoked assistant stays revoked. Unpausing
  // binds the assistant to the caller's present generation.
  const change = paused
    ? ({ paused: 1 } as const)
    : ({ paused: 0, state: "claimed", ownerGeneration: context.generation } as const);
  return reconfigure(core, context, row, change, "bots/pause");
}

function reconfigure(
  core: AssistantCore,
  context: ActorContext,
  row: AssistantRow,
  change: LifeChange,
  word: string,
): RetiringStatus {
  // From here on use `changed`: `row` still has the old epoch and revision, and the audit entry
  // should carry the new epoch.
  const changed = changeLife(core, row, { ...change, configRevision: row.configRevision + 1 });
  const retiredCredentials = retireCredentials(core, context, row.actorId);
  core.audit(word, context.actorId, changed);
  notifyPair(core, changed);
  const memberships = core
    .sql<{ channelId: string }>("SELECT channel_id AS channelId FROM actor_channel_members WHERE actor_id = ?")
    .all(row.actorId);
  // Channel lists show who can take part, so the channels in which the actor is a member are
  // announced besides the pair's own line.
  for (const { channelId } of memberships) core.service.channels.changed({ channelId, directory: true });
  return { ...status(core, changed), retiredCredentials };
}

function retireCredentials(core: AssistantCore, context: ActorContext, actorId: string): string[] {
  // Reads every credential there is: no index leads to those of one actor, and people rarely change their assistants.
  const credentials = core
    .sql<{ id: string }>("SELECT id FROM actor_credentials WHERE actor_id = ? AND enabled = 1")
    .all(actorId)
    .map(({ id }) => id);
  for (const id of credentials) core.service.actors.revokeCredential(id, context.actorId);
  return credentials;
}
