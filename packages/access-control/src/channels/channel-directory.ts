/*
 * Builds what one viewer sees of channels and people: channel summaries, member rosters, a paged
 * directory and invitation candidates. The entry points first let the core check the viewer's
 * rights, then read rows and turn actor records into presentations through participant, person and
 * avatar. Whether a row is direct or a group follows from peer, on which canSend and summary both
 * rest; these three check no read access, so their callers do it first. A scope map is made per
 * call and handed down to the avatar lookup. Nothing here writes to the database.
 */
import { isText } from "@quillmoor/encoding/value-rules";
import type { ActorContext, ActorRecord } from "@quillmoor/identity-core/types";
import { plainError } from "../ledger/fields.ts";
import { type ChannelCore, SELECT_CHANNEL } from "./channel-core.ts";
import type {
  ChannelAvatar,
  ChannelMember,
  ChannelParticipant,
  ChannelPerson,
  ChannelRow,
  ChannelSummary,
  PeoplePage,
  PresentationScope,
  SenderSubject,
} from "./channel-records.ts";

const CHANNEL_AVATAR_PARTICIPANT_LIMIT = 4;
const PEOPLE_PAGE = 100;
const MAX_CANDIDATES = 30;

/**
 * Null marks a group. In a direct channel ownerId is just one of the pair and grants nothing: with
 * owner "a" and peer "b", viewer "a" gets "b" and viewer "b" gets "a". A viewer who is neither
 * would get the owner, so access has to be settled before.
 */
export function peer(context: ActorContext, row: ChannelRow): string | null {
  if (row.peerId === null) return null;
  return row.ownerId === context.actorId ? row.peerId : row.ownerId;
}

/**
 * Returns null for a readable group. The non-null assertion on the row relies on assertReadable
 * having run first.
 */
export function directPeer(core: ChannelCore, context: ActorContext, id: string): string | null {
  core.assertReadable(context, id);
  return peer(context, core.channel(id)!);
}

/** Whether the viewer may write into a channel that it can read. */
export function canSend(core: ChannelCore, context: ActorContext, row: ChannelRow): boolean {
  // A group depends only on not being dissolved, while a direct channel depends on the other
  // person: they must be available and the viewer must be allowed to message them.
  const peerId = peer(context, row);
  if (peerId === null) return core.isActive(row.id);
  return core.isAvailable(peerId) && core.canMessage(context, peerId);
}

export function summary(
  core: ChannelCore,
  context: ActorContext,
  row: ChannelRow,
  scope: PresentationScope = new Map(),
  identities: Map<string, ChannelParticipant> = new Map(),
): ChannelSummary {
  // Presents each actor once per identities map. When list passes one map for all rows, a person
  // who shares ten channels with the viewer costs one avatar lookup instead of ten.
  const identity = (actor: ActorRecord) => {
    const known = identities.get(actor.id) ?? participant(core, actor, scope, true);
    identities.set(actor.id, known);
    return known;
  };
  const peerId = peer(context, row);
  if (peerId !== null) {
    // The peer's record may be gone. The channel then still gets a title, the bare id, but no
    // participants.
    const actor = core.actors.get(peerId);
    return {
      id: row.id,
      title: actor?.displayName ?? peerId,
      kind: "direct",
      participants: actor ? [identity(actor)] : [],
      canSend: canSend(core, context, row),
    };
  }

  const { revision, dissolvedAt } = core.lifecycle(row.id);
  const active = dissolvedAt === null;
  const owner = row.ownerId === context.actorId;
  // The core's optional title hook wins over the stored title. Since ?? is used, an empty string
  // from the hook is kept, and only null or undefined falls through to the row and then to "".
  return {
    id: row.id,
    title: core.groupDisplayTitle?.(row.id) ?? row.title ?? "",
    canSend: active,
    kind: "group",
    canManageMembers: active && owner,
    canRename: active && owner,
    lifecycle: {
      state: active ? "active" : "dissolved",
      revision,
      dissolvedAt,
      canLeave: active && !owner,
      canDissolve: active && owner,
    },
    listState: { hidden: isHidden(core, context, row.id) },
    participants: memberActors(core, row.id, CHANNEL_AVATAR_PARTICIPANT_LIMIT).map(identity),
  };
}

export function get(core: ChannelCore, context: ActorContext, id: string): ChannelSummary {
  core.assertReadable(context, id);
  return summary(core, context, core.channel(id)!);
}

/**
 * The row from groupRow is dropped; the call is there to refuse direct channels before a summary
 * is built.
 */
export function getGroup(core: ChannelCore, context: ActorContext, id: string): ChannelSummary {
  core.groupRow(id);
  return get(core, context, id);
}

export function list(core: ChannelCore, context: ActorContext): ChannelSummary[] {
  core.assertAdmitted(context);
  // Owned groups are left out of the first branch by the peer_id test and come in through
  // membership instead. Without that test, a group that its owner has hidden would still be
  // listed. Hiding does not affect direct channels.
  const rows = core
    .sql<ChannelRow>(`
      ${SELECT_CHANNEL}
      WHERE id IN (
        SELECT id FROM actor_channels WHERE owner_id = ?1 AND peer_id IS NOT NULL
        UNION ALL SELECT id FROM actor_channels WHERE peer_id = ?1
        UNION ALL SELECT channel_id FROM actor_channel_members AS member WHERE actor_id = ?1 AND NOT EXISTS (
          SELECT 1 FROM actor_channel_list_states AS state
          WHERE state.channel_id = member.channel_id AND state.actor_id = ?1 AND state.hidden = 1))
      ORDER BY id`)
    .all(context.actorId);
  // Both maps span all rows, so repeated participants are presented once for the whole list.
  const scope: PresentationScope = new Map();
  const identities = new Map<string, ChannelParticipant>();
  return rows.map((row) => summary(core, context, row, scope, identities));
}

export function members(core: ChannelCore, context: ActorContext, id: string): ChannelMember[] {
  core.assertReadable(context, id);
  const { ownerId } = core.groupRow(id);
  const scope: PresentationScope = new Map();
  return memberActors(core, id).map((actor) => ({
    ...participant(core, actor, scope, true),
    role: actor.id === ownerId ? "owner" : "member",
  }));
}

/** The members who are shown, in the order of their ids: reserved humans belong to them before their first login. */
export function memberActors(core: ChannelCore, id: string, limit = Number.POSITIVE_INFINITY): ActorRecord[] {
  // The limit is not put into the SQL because unshown actors are dropped afterwards. With a limit
  // of 4 and the first two members disabled, the loop goes on to the sixth row instead of
  // returning two actors.
  const rows = core
    .sql<{ actorId: string }>(
      "SELECT actor_id AS actorId FROM actor_channel_members WHERE channel_id = ? ORDER BY actor_id",
    )
    .all(id);
  const actors: ActorRecord[] = [];
  for (const { actorId } of rows) {
    if (actors.length >= limit) break;
    const actor = core.actors.get(actorId);
    if (actor && isShown(core, actor, true)) actors.push(actor);
  }
  return actors;
}

/**
 * Pages run by actor id: the caller passes the previous page's next as after, and null means the
 * end. Both values arrive unchecked, hence the text test before they reach the query.
 */
export function people(core: ChannelCore, context: ActorContext, query: unknown = "", after: unknown = ""): PeoplePage {
  core.assertStanding(context, "people.directory");
  if (!isSearchText(query) || !isSearchText(after)) throw plainError("invalid_input");

  // Humans and bots that are no personal assistant match freely. An assistant matches for its own
  // owner if it is claimed and the owner is enabled with the same generation, or, when the core
  // shares spaces, for those who are in a space with it.
  const rows = core
    .sql<{ id: string; ownerId: string | null }>(`
      SELECT actor.id, assistant.owner_human_id AS ownerId
      FROM actors AS actor
      LEFT JOIN personal_assistants AS assistant ON assistant.actor_id = actor.id
      WHERE actor.enabled = 1 AND actor.id > ?1 AND instr(lower(actor.display_name), lower(?2)) > 0
        AND (actor.kind = 'human' OR assistant.actor_id IS NULL
          OR (assistant.owner_human_id = ?3 AND assistant.state = 'claimed' AND EXISTS (
            SELECT 1 FROM actors AS owner
            WHERE owner.id = ?3 AND owner.enabled = 1 AND owner.generation = assistant.owner_generation))
          OR (?4 AND actor.id IN (
            SELECT theirs.actor_id FROM collaboration_space_members AS mine
            JOIN collaboration_space_members AS theirs ON theirs.space_id = mine.space_id
            WHERE mine.actor_id = ?3)))
      ORDER BY actor.id LIMIT ${PEOPLE_PAGE}`)
    .all(after, query, context.actorId, core.sharesSpaces() ? 1 : 0);

  const scope: PresentationScope = new Map();
  // Admission is decided in code, after the query, and an assistant also needs an admitted owner.
  // If 7 of 100 rows fail here, the page has 93 people and next is still the id of row 100.
  const shown = rows.filter((row) => core.admitted(row.id) && (row.ownerId === null || core.admitted(row.ownerId)));
  return {
    people: shown.map((row) => person(core, context, core.actors.get(row.id)!, scope)),
    // The rows that admission hides still count, or the pages after them would be lost.
    next: rows.length === PEOPLE_PAGE ? rows.at(-1)!.id : null,
  };
}

export function inviteCandidates(
  core: ChannelCore,
  context: ActorContext,
  query: string,
  channelId?: string,
): ChannelParticipant[] {
  // Without a channel id the candidates are for a group yet to be created, so there is no
  // ownership to check and no membership to exclude.
  core.assertStanding(context, "channel.invite", channelId);
  if (channelId !== undefined) assertManages(core, context, channelId);

  const term = query.trim().toLowerCase();
  const assistantOwner = core.sql<{ ownerId: string }>(
    "SELECT owner_human_id AS ownerId FROM personal_assistants WHERE actor_id = ?",
  );
  // The checks on the record come before those that query the database for every actor. A personal
  // assistant is offered to its owner only.
  const isCandidate = (actor: ActorRecord) => {
    if (actor.id === context.actorId || !actor.enabled) return false;
    if (!actor.displayName.toLowerCase().includes(term) || !core.admitted(actor.id)) return false;
    const owner = assistantOwner.get(actor.id);
    if (owner && owner.ownerId !== context.actorId) return false;
    return channelId === undefined || !core.isMember(channelId, actor.id);
  };
  const scope: PresentationScope = new Map();
  const candidates: ChannelParticipant[] = [];
  // Takes matches in the order of the actor list and stops at 30, with no sign to the caller that
  // more exist.
  for (const actor of core.actors.list()) {
    if (candidates.length === MAX_CANDIDATES) break;
    if (isCandidate(actor)) candidates.push(participant(core, actor, scope));
  }
  return candidates;
}

export function participant(
  core: ChannelCore,
  actor: ActorRecord,
  scope: PresentationScope,
  roster = false,
): ChannelParticipant {
  const picture = avatar(core, { actorId: actor.id }, scope, roster);
  // Spreading null adds nothing, so the avatar key is absent rather than null when there is no
  // picture.
  return {
    actorId: actor.id,
    displayName: actor.displayName,
    actorKind: actor.kind,
    ...(picture && { avatar: picture }),
  };
}

/** A roster shows reserved humans too, who have not signed in yet. */
export function avatar(
  core: ChannelCore,
  subject: SenderSubject,
  scope: PresentationScope,
  roster = false,
): ChannelAvatar | null {
  if (!core.avatarForSender) return null;
  // A subject given by actor id gets a picture only if it is a human who may be shown. Any other
  // subject goes to the lookup as it is.
  if ("actorId" in subject) {
    const actor = core.actors.get(subject.actorId);
    if (actor?.kind !== "human" || !isShown(core, actor, roster)) return null;
  }
  try {
    return validAvatar(core.avatarForSender(subject, scope));
  } catch {
    // An avatar is decoration: no view fails over it.
    return null;
  }
}

function validAvatar(answer: ChannelAvatar | null): ChannelAvatar | null {
  // Copies just the two checked fields, so nothing else in the answer gets through. A null answer
  // becomes an empty object, fails the text test and yields null again.
  const { kind, name } = answer ?? {};
  return isAvatarText(kind, 64) && isAvatarText(name, 256) ? { kind, name } : null;
}

function isAvatarText(value: unknown, max: number): value is string {
  return isText(value, { max, controls: "no control or separator" });
}

/**
 * The roster flag opens a second way in that skips both the enabled and the admission test, for
 * reserved humans alone.
 */
function isShown(core: ChannelCore, actor: ActorRecord, roster: boolean): boolean {
  return (actor.enabled && core.admitted(actor.id)) || (roster && core.actors.isReservedHuman(actor.id));
}

/**
 * Hiding is kept per viewer, and a missing row means visible.
 */
function isHidden(core: ChannelCore, context: ActorContext, id: string): boolean {
  const state = core
    .sql<{ hidden: number }>("SELECT hidden FROM actor_channel_list_states WHERE channel_id = ? AND actor_id = ?")
    .get(id, context.actorId);
  return state?.hidden === 1;
}

function isSearchText(value: unknown): value is string {
  return isText(value, { max: 128, empty: true });
}

/**
 * Dissolving ends management too: the owner of a dissolved group is refused like anyone else.
 */
function assertManages(core: ChannelCore, context: ActorContext, id: string): void {
  core.assertReadable(context, id);
  const row = core.groupRow(id);
  if (row.ownerId !== context.actorId || !core.isActive(id)) throw plainError("channel_denied");
}

function person(core: ChannelCore, context: ActorContext, actor: ActorRecord, scope: PresentationScope): ChannelPerson {
  const picture = avatar(core, { actorId: actor.id }, scope);
  // Any kind other than human is reported as bot. Viewers can find themselves in the directory,
  // but never as someone to message.
  return {
    actorId: actor.id,
    displayName: actor.displayName,
    kind: actor.kind === "human" ? "human" : "bot",
    ...(picture && { avatar: picture }),
    canMessage: actor.id !== context.actorId && core.canMessage(context, actor.id),
  };
}
