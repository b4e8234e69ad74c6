/*
 * Serves the host that runs assistants: it pages through those that should run, issues their
 * credentials and records their model. An assignment carries a short-lived context of the owner,
 * and `provision`, `modelAuthority` and `setModel` take such a context and look the assistant up
 * through `ownedAndClaimed`. The epoch handed out with an assignment comes back in `setModel`,
 * where it shows whether the assistant's life has changed meanwhile.
 */
import type { ActorContext } from "@quillmoor/identity-core/types";
import { parameters } from "../ledger/fields.ts";
import { type AssistantCore, ownedAndClaimed, SELECT_ASSISTANT, view } from "./assistant-core.ts";
import { expectRevision, fail, modelSelection } from "./assistant-input.ts";
import type {
  AssistantAssignmentPage,
  AssistantModelAuthority,
  AssistantRow,
  PersonalAssistantView,
  ProvisionedAssistant,
} from "./assistant-records.ts";

// What the host that runs the assistants asks, in the name of their owners

const CREDENTIAL_MS = 86_400_000;
/**
 * The host's context for an owner ends a minute after the page was read, so it has to ask again to
 * go on acting.
 */
const OWNER_CONTEXT_MS = 60_000;
const PAGE_SIZE = 100;

/** Page by page, the assistants that should run. */
export function assignments(core: AssistantCore, after: string): AssistantAssignmentPage {
  const { service } = core;
  // The owner's generation is compared in the query itself, so stale claims take up no room in a
  // page. `bot_id` is both the order and the cursor.
  const rows = core
    .sql<AssistantRow>(`
      ${SELECT_ASSISTANT}
      WHERE state = 'claimed' AND paused = 0 AND bot_id > ? AND EXISTS (
        SELECT 1 FROM actors WHERE id = owner_human_id AND enabled = 1 AND generation = owner_generation)
      ORDER BY bot_id LIMIT ${PAGE_SIZE}`)
    .all(after);
  const expiresAt = service.now() + OWNER_CONTEXT_MS;
  // Admission and the actor's state come from the service, not from the query, so a page may
  // shrink after it was read.
  const items = rows
    .filter(({ ownerId, actorId }) => service.admittedActor(ownerId) && service.admittedActor(actorId))
    .filter(({ actorId }) => service.actors.get(actorId)?.enabled)
    .map((row) => ({
      assistant: view(core, row),
      epoch: row.epoch,
      context: { actorId: row.ownerId, generation: row.ownerGeneration, credentialId: null, expiresAt },
    }));
  // Counts the rows before filtering. If 100 were read and 3 dropped, the page has 97 items and
  // still a cursor; counting items would end the listing too early.
  return { items, next: rows.length === PAGE_SIZE ? rows.at(-1)!.botId : null };
}

/** Gives the assistant a new credential, the only one that counts from now on. */
export function provision(core: AssistantCore, context: ActorContext, botId?: unknown): ProvisionedAssistant {
  const row = ownedAndClaimed(core, context, botId);
  // A paused assistant is still claimed, so `ownedAndClaimed` lets it through and it must be
  // refused here.
  if (row.paused) fail();
  const { actors, now } = core.service;
  const credential = actors.issueCredential(row.actorId, now() + CREDENTIAL_MS, context.actorId);
  // Replaces the recorded id, which ends the standing of an earlier credential without changing
  // the epoch.
  core.sql("UPDATE personal_assistants SET credential_id = ? WHERE bot_id = ?").run(credential.credentialId, row.botId);
  core.audit("credential", context.actorId, row);
  return { assistant: view(core, row), credential };
}

export function modelAuthority(core: AssistantCore, context: ActorContext, botId?: unknown): AssistantModelAuthority {
  const row = ownedAndClaimed(core, context, botId);
  return { assistant: view(core, row), epoch: row.epoch };
}

export function setModel(
  core: AssistantCore,
  context: ActorContext,
  params: unknown,
): { assistant: PersonalAssistantView } {
  const { botId, model, expectedRevision, epoch } = parameters(params, ["botId", "model", "expectedRevision", "epoch"]);
  const row = ownedAndClaimed(core, context, botId);
  // A choice made before a pause, update or revocation is refused even if the model revision still
  // matches, since those leave that revision as it was.
  if (epoch !== row.epoch) fail();
  expectRevision(row.modelRevision, expectedRevision, "assistant_model_conflict");
  const changed: AssistantRow = {
    ...row,
    model: JSON.stringify(modelSelection(model)),
    modelRevision: row.modelRevision + 1,
  };
  core
    .sql("UPDATE personal_assistants SET model_selection = ?, model_revision = ? WHERE bot_id = ?")
    .run(changed.model, changed.modelRevision, row.botId);
  core.audit("model", context.actorId, changed);
  return { assistant: view(core, changed) };
}
