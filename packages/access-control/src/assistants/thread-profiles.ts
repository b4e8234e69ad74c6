/*
 * Grants, revokes, lists and checks the profiles of an assistant, rows of one table keyed by bot
 * and id. An owner's change goes through profileToChange, which compares the expected revision and
 * the epoch before save or revoke writes the next revision. The assistant's own use goes through
 * guard, which reads the row anew, so a revocation or a new epoch counts from the next call. Rows
 * are kept when revoked, so that a profile's revision goes on rising when it is granted again.
 */
import { parseConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import {
  type AssistantThreadCore,
  fail,
  jsonText,
  type Params,
  type ProfileGuard,
  sourceOwner,
  type ThreadProfileRow,
  threadText,
} from "./thread-core.ts";

/** The profile's authority, as long as it is the one that was granted and the assistant serves. */
export function guard(
  core: AssistantThreadCore,
  context: ActorContext,
  id: unknown,
  revision?: unknown,
  epoch?: unknown,
): ProfileGuard {
  // The bot comes from the context's own binding, not from a parameter, so the id of another bot's
  // profile is simply not found.
  const authority = core.assistants.readAuthority(context);
  const granted = profile(core, authority.binding.botId, id) ?? fail("assistant_thread_profile_required", 409);
  // Revision and epoch are compared only if the caller names them. One that names revision 3 is
  // refused once a save has made it 4; one that names none takes the row as it stands.
  const stands =
    granted.enabled === 1 &&
    granted.epoch === authority.epoch &&
    (epoch === undefined || epoch === authority.epoch) &&
    (revision === undefined || revision === granted.revision);
  if (!stands) fail("assistant_thread_grant_revoked");
  return { ...authority, profile: granted, sourceOwner: sourceOwner(core, granted.source) };
}

/** Grants the profile, also one that was revoked or that an earlier epoch left behind. */
export function save(core: AssistantThreadCore, context: ActorContext, params: Params) {
  const { botId, epoch, id, stored } = profileToChange(core, context, params);
  const { reference, settings } = params;
  // This also narrows the reference to a string for the insert below.
  assertSource(core, context, reference);
  // A missing row counts as revision 0, so a first save writes 1, and a save over a profile
  // revoked at 4 writes 5.
  const revision = (stored?.revision ?? 0) + 1;
  core
    .sql(`
      INSERT INTO assistant_thread_profiles (bot_id, id, epoch, revision, source, settings, enabled)
      VALUES (?, ?, ?, ?, ?, ?, 1)
      ON CONFLICT (bot_id, id) DO UPDATE
      SET epoch = excluded.epoch, revision = excluded.revision, source = excluded.source, settings = excluded.settings,
        enabled = 1`)
    .run(botId, id, epoch, revision, reference, jsonText(settings));
  core.audit("profile-save", context.actorId, id);
  return { id, revision, enabled: true };
}

/**
 * Raising the revision matters beyond the switch: granted at 1, revoked at 2 and granted again at
 * 3, a profile still fails a guard that names revision 1.
 */
export function revoke(core: AssistantThreadCore, context: ActorContext, params: Params) {
  const { botId, id, stored } = profileToChange(core, context, params);
  // A missing profile passes the conflict check when 0 is expected, so it has to be caught here.
  if (!stored) fail();
  const revision = stored.revision + 1;
  core
    .sql("UPDATE assistant_thread_profiles SET enabled = 0, revision = ? WHERE bot_id = ? AND id = ?")
    .run(revision, botId, id);
  core.audit("profile-revoke", context.actorId, id);
  return { id, revision, enabled: false };
}

/** The profile that the owner decided on, unless it or the assistant has changed since. */
function profileToChange(core: AssistantThreadCore, context: ActorContext, params: Params) {
  const { assistant, epoch } = core.assistants.modelAuthority(context, params.botId);
  const { botId } = assistant.binding;
  const id = threadText(params.id, 80);
  const stored = profile(core, botId, id);
  // The comparison is strict: a new profile needs an explicit 0, and leaving the field out is a
  // conflict.
  if (params.expectedRevision !== (stored?.revision ?? 0)) fail("assistant_thread_profile_conflict", 409);
  if (params.epoch !== epoch) fail();
  return { botId, epoch, id, stored };
}

/**
 * An id that isn't a string reads as not found, which lets guard hand over its unchecked value.
 */
function profile(core: AssistantThreadCore, botId: string, id: unknown): ThreadProfileRow | undefined {
  if (typeof id !== "string") return undefined;
  return core
    .sql<ThreadProfileRow>("SELECT * FROM assistant_thread_profiles WHERE bot_id = ? AND id = ?")
    .get(botId, id);
}

/** The shape of a guard, for a source that no profile holds yet. */
export function sourceAuthority(core: AssistantThreadCore, context: ActorContext, params: Params) {
  const source = threadText(params.reference, 2048);
  assertSource(core, context, source);
  return { context, profile: { source }, sourceOwner: sourceOwner(core, source) };
}

/**
 * A reference that can't be parsed and one the actor may not delegate from give the same error.
 */
function assertSource(core: AssistantThreadCore, context: ActorContext, source: unknown): asserts source is string {
  const reference = parseConversationRef(source);
  if (!reference || !core.service.conversationAllowed(context, reference, "execution.delegate")) {
    fail("assistant_thread_source_unavailable");
  }
}

/** For the owner: every profile, those that count no more as disabled. */
export function humanProfiles(core: AssistantThreadCore, context: ActorContext, params: Params) {
  const { assistant, epoch } = core.assistants.modelAuthority(context, params.botId);
  // At most 100 rows are read, the first by id.
  const rows = core
    .sql<ThreadProfileRow>("SELECT * FROM assistant_thread_profiles WHERE bot_id = ? ORDER BY id LIMIT 100")
    .all(assistant.binding.botId);
  // A row enabled under epoch 2 shows as disabled once the assistant is at 3. Its revision is
  // still given, since save expects it back.
  return {
    profiles: rows.map(({ id, revision, source, ...row }) => ({
      id,
      revision,
      source,
      enabled: row.enabled === 1 && row.epoch === epoch,
    })),
  };
}

/** For the assistant: what it may use now. */
export function botProfiles(core: AssistantThreadCore, context: ActorContext) {
  // The query sets the conditions that guard checks, with the same epoch from readAuthority.
  const { binding, epoch } = core.assistants.readAuthority(context);
  const profiles = core
    .sql<Pick<ThreadProfileRow, "id" | "revision" | "source">>(`
      SELECT id, revision, source FROM assistant_thread_profiles
      WHERE bot_id = ? AND epoch = ? AND enabled = 1 ORDER BY id LIMIT 100`)
    .all(binding.botId, epoch);
  return { profiles };
}
