import type { ActorContext } from "@quillmoor/identity-core/types";
import { type AssistantCore, binding, byActor, ownerStands, SELECT_ASSISTANT } from "./assistant-core.ts";
import { fail } from "./assistant-input.ts";
import type {
  AssistantAccess,
  AssistantReadAuthority,
  AssistantRow,
  GroupWakeInspection,
} from "./assistant-records.ts";

// What an assistant may do, for its owner and with them

/** An authority that is handed out counts no longer than this, so that a lost one soon ends. */
const AUTHORITY_MS = 15_000;

/** The calling assistant, if it presents the credential that its host got last. */
export function callingBot(core: AssistantCore, context: ActorContext): AssistantRow {
  const { actors } = core.service;
  const isSession =
    actors.isCurrent(context) &&
    core.service.admittedActor(context.actorId) &&
    actors.get(context.actorId)?.kind === "session";
  const row = isSession ? byActor(core, context.actorId) : undefined;
  const isInService =
    row?.state === "claimed" && row.paused === 0 && row.credentialId === context.credentialId && ownerStands(core, row);
  return isInService ? row : fail();
}

export function access(core: AssistantCore, context: ActorContext, row: AssistantRow): AssistantAccess {
  return {
    binding: binding(core.service, row),
    epoch: row.epoch,
    expiresAt: Math.min(context.expiresAt, core.service.now() + AUTHORITY_MS),
  };
}

export function readAuthority(core: AssistantCore, context: ActorContext): AssistantReadAuthority {
  return ownerAuthority(core, context, callingBot(core, context));
}

/** The authority of an assistant that has been checked in the same transaction. */
export function ownerAuthority(core: AssistantCore, context: ActorContext, row: AssistantRow): AssistantReadAuthority {
  const allowed = access(core, context, row);
  const { ownerId: actorId, ownerGeneration: generation } = row;
  return { ...allowed, context: { actorId, generation, credentialId: null, expiresAt: allowed.expiresAt } };
}

/**
 * Whether the two are an owner and their assistant, whichever of them asks. The owner may write to a paused assistant
 * too; that one has no credential that counts, and stays silent.
 */
export function canMessage(core: AssistantCore, context: ActorContext, targetActorId: string): boolean {
  const { actors } = core.service;
  if (!actors.isCurrent(context)) return false;
  const row = core
    .sql<AssistantRow>(`
      ${SELECT_ASSISTANT} WHERE actor_id IN (?1, ?2) AND owner_human_id IN (?1, ?2) AND state = 'claimed'`)
    .get(context.actorId, targetActorId);
  return (
    row !== undefined &&
    core.service.admittedActor(row.actorId) &&
    actors.get(row.actorId)?.enabled === true &&
    ownerStands(core, row) &&
    (row.ownerId === context.actorId || row.credentialId === context.credentialId)
  );
}

export function inspectGroupWake(core: AssistantCore, actorId: string): GroupWakeInspection {
  const row = byActor(core, actorId);
  if (!row) return { managed: false };
  const paused = row.paused === 1 || row.state !== "claimed" || !ownerStands(core, row);
  const hasModel = row.model !== null;
  return {
    managed: true,
    ownerHumanId: row.ownerId,
    isDefault: row.isDefault === 1,
    paused,
    hasModel,
    provisioned: !paused && hasModel && Boolean(row.credentialId),
  };
}
