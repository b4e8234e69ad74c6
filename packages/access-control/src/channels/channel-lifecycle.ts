/*
 * Changes channels and their membership: creates, renames, leaves, dissolves and hides them, and
 * applies rosters from outside. The functions called for an actor first check that actor's
 * standing or access; the projection has no actor and checks the group and its input instead. An
 * effective change to an existing group's title or members ends in one advance of its revision,
 * which dissolve compares with the number its caller last saw. When someone leaves, is removed by
 * the owner, or the group is dissolved, retireOutbox settles what was still to be sent.
 */
import { randomUUID } from "@quillmoor/encoding/digests";
import { isText, type TextRule } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { changed } from "@quillmoor/sql/contract";
import { codedError, plainError } from "../ledger/fields.ts";
import type { ChannelCore } from "./channel-core.ts";
import type { ChannelRow, ExternalGroupProjection } from "./channel-records.ts";

/** The owner included. */
export const MAX_MEMBERS = 64;
export const MAX_TITLE = 128;
/**
 * Shared by rename and the outside projection, so both keep titles to one line of at most 128.
 */
const TITLE: TextRule = { max: MAX_TITLE, controls: "no control or separator" };

/**
 * Sorts the two ids, so the pair is stored alike whoever comes first: ("b", "a") and ("a", "b")
 * both give owner "a" and peer "b". Returns false when the channel id exists already, and leaves
 * that row untouched.
 */
export function registerDirect(core: ChannelCore, id: string, a: string, b: string): boolean {
  const [lower, higher] = a < b ? [a, b] : [b, a];
  const inserted = core
    .sql("INSERT INTO actor_channels (id, owner_id, peer_id) VALUES (?, ?, ?) ON CONFLICT (id) DO NOTHING")
    .run(id, lower, higher);
  return changed(inserted);
}

export function createGroup(
  core: ChannelCore,
  context: ActorContext,
  title: string,
  members: readonly string[],
  key: string,
): { id: string; created: boolean } {
  core.assertStanding(context, "channel.create");
  // Adds the creator, drops duplicates and sorts, so that the fingerprint depends on who is in the
  // group and not on how the list was written. Creator "a" with ["c", "a"] and with ["c"] both
  // give ["a", "c"].
  const actorIds = [...new Set([context.actorId, ...members])].sort();
  const fingerprint = JSON.stringify([title, actorIds]);
  // The key is looked up per owner, so two people may use the same key without meeting each
  // other's group.
  const earlier = core
    .sql<{ id: string; fingerprint: string | null }>(
      "SELECT id, create_fingerprint AS fingerprint FROM actor_channels WHERE owner_id = ? AND create_key = ?",
    )
    .get(context.actorId, key);
  // The same key with another title or other members is a conflict, not a second group. A true
  // repeat returns before the eligibility check, so it still works after a member was disabled.
  if (earlier) {
    if (earlier.fingerprint !== fingerprint) throw codedError("idempotency_conflict");
    return { id: earlier.id, created: false };
  }
  // All members are checked before the first insert, so one ineligible actor leaves no half-made
  // group.
  for (const actorId of actorIds) core.assertEligible(actorId);

  const id = `group:${randomUUID()}`;
  core
    .sql("INSERT INTO actor_channels (id, owner_id, title, create_key, create_fingerprint) VALUES (?, ?, ?, ?, ?)")
    .run(id, context.actorId, title, key, fingerprint);
  core.sql("INSERT INTO actor_channel_lifecycles (channel_id) VALUES (?)").run(id);
  for (const actorId of actorIds) addMember(core, id, actorId);
  return { id, created: true };
}

/** Every join draws a new epoch, so nothing that an earlier membership authorized or counted comes back to life. */
export function addMember(core: ChannelCore, id: string, actorId: string): boolean {
  const epoch = randomUUID();
  // An existing membership wins over the insert and keeps its epoch.
  const joined = core
    .sql("INSERT INTO actor_channel_members (channel_id, actor_id, epoch) VALUES (?, ?, ?) ON CONFLICT DO NOTHING")
    .run(id, actorId, epoch);
  // Stopping here matters for repeats: going on would set the read position of a current member
  // back to 0.
  if (!changed(joined)) return false;
  // Sequences are global: what the whole database holds now lies before the join.
  core
    .sql(`
      INSERT INTO actor_channel_reads (channel_id, actor_id, epoch, joined_seq, read_seq)
      VALUES (?, ?, ?, coalesce((SELECT max(seq) FROM actor_messages), 0), 0)
      ON CONFLICT (channel_id, actor_id)
      DO UPDATE SET epoch = excluded.epoch, joined_seq = excluded.joined_seq, read_seq = 0`)
    .run(id, actorId, epoch);
  return true;
}

export function setMember(
  core: ChannelCore,
  context: ActorContext,
  id: string,
  actorId: string,
  present: boolean,
): boolean {
  core.assertWritable(context, id);
  ownedGroup(core, context, id);
  // The caller is the owner at this point, so this keeps the owner from being removed from their
  // own group.
  if (actorId === context.actorId) throw plainError("channel_denied");
  if (!present) {
    // Removing someone who is no member changes nothing, so the revision stays and the outbox is
    // not touched.
    if (!removeMember(core, id, actorId)) return false;
    advance(core, id);
    retireOutbox(core, id, actorId);
    return true;
  }
  core.assertEligible(actorId);
  assertRoomFor(core, id, actorId);
  // An addition by the owner overrides an earlier voluntary leave. While the departure row stands,
  // projectExternalGroup skips this actor.
  core.sql("DELETE FROM actor_channel_departures WHERE channel_id = ? AND actor_id = ?").run(id, actorId);
  const joined = addMember(core, id, actorId);
  if (joined) advance(core, id);
  return joined;
}

export function leave(core: ChannelCore, context: ActorContext, id: string, at: number): void {
  // The epoch of the membership about to end is taken here, because the departure row needs it and
  // the member row is deleted below.
  const epoch = core.assertWritable(context, id);
  if (core.groupRow(id).ownerId === context.actorId) throw plainError("channel_owner_cannot_leave");
  // A second departure overwrites the first, so there is one row per actor and channel.
  core
    .sql(`
      INSERT INTO actor_channel_departures (channel_id, actor_id, member_epoch, left_at) VALUES (?, ?, ?, ?)
      ON CONFLICT (channel_id, actor_id)
      DO UPDATE SET member_epoch = excluded.member_epoch, left_at = excluded.left_at`)
    .run(id, context.actorId, epoch, at);
  removeMember(core, id, context.actorId);
  advance(core, id);
  retireOutbox(core, id, context.actorId);
}

export function dissolve(
  core: ChannelCore,
  context: ActorContext,
  id: string,
  expectedRevision: number,
  at: number,
): void {
  core.assertWritable(context, id);
  ownedGroup(core, context, id);
  const { revision } = core.lifecycle(id);
  // Guards against deciding on an outdated view: if someone left after the caller saw revision 1,
  // the stored value is 2 and the call fails.
  if (revision !== expectedRevision) throw plainError("channel_revision_conflict");
  // Writes the next revision together with the time, so dissolve needs no separate advance. Member
  // rows are kept, which lets members go on reading.
  core
    .sql(`
      INSERT INTO actor_channel_lifecycles (channel_id, revision, dissolved_at, dissolved_by) VALUES (?, ?, ?, ?)
      ON CONFLICT (channel_id) DO UPDATE SET
        revision = excluded.revision, dissolved_at = excluded.dissolved_at, dissolved_by = excluded.dissolved_by`)
    .run(id, revision + 1, at, context.actorId);
  core.sql("UPDATE actor_channel_sources SET active = 0 WHERE channel_id = ?").run(id);
  // Without an author this covers the entries of everyone in the channel.
  retireOutbox(core, id);
  // Only a pending image has a media id, which stands before the image's bytes in its row: the scan never loads them.
  core
    .sql(`
      UPDATE actor_channel_images SET state = 'unavailable', media_id = NULL
      WHERE media_id IS NOT NULL AND state = 'pending'
        AND EXISTS (SELECT 1 FROM actor_messages AS message
                    WHERE message.id = actor_channel_images.message_id AND message.channel_id = ?)`)
    .run(id);
}

/**
 * What waits is refused, and what is on its way has an unknown fate. Starts from the outbox, which holds few open
 * entries, and never from the channel's messages.
 */
export function retireOutbox(core: ChannelCore, id: string, authorId?: string): void {
  // A queued entry becomes rejected and a sending one unknown; settled states do not match the
  // filter. A null author switches the author test off.
  core
    .sql(`
      UPDATE actor_channel_outbox SET state = CASE state WHEN 'queued' THEN 'rejected' ELSE 'unknown' END
      WHERE state IN ('queued', 'sending') AND EXISTS (
        SELECT 1 FROM actor_messages AS message
        WHERE message.id = actor_channel_outbox.message_id AND message.channel_id = ?1
          AND (?2 IS NULL OR message.author_id = ?2))`)
    .run(id, authorId ?? null);
}

export function rename(core: ChannelCore, context: ActorContext, id: string, title: string): boolean {
  core.assertWritable(context, id);
  const row = ownedGroup(core, context, id);
  if (!isText(title, TITLE)) throw plainError("invalid_input");
  // The same title counts as success without a change: no write and no new revision.
  if (title === row.title) return false;
  setTitle(core, id, title);
  advance(core, id);
  return true;
}

/**
 * Asks for read access only, so a dissolved group can be hidden too. The choice belongs to one
 * viewer and does not advance the revision.
 */
export function setListHidden(core: ChannelCore, context: ActorContext, id: string, hidden: boolean): void {
  core.groupRow(id);
  core.assertReadable(context, id);
  core
    .sql(`
      INSERT INTO actor_channel_list_states (channel_id, actor_id, hidden) VALUES (?, ?, ?)
      ON CONFLICT (channel_id, actor_id) DO UPDATE SET hidden = excluded.hidden`)
    .run(id, context.actorId, hidden ? 1 : 0);
}

export function projectExternalGroup(core: ChannelCore, id: string, projection: ExternalGroupProjection): void {
  const { name, add = [], remove = [] } = projection;
  const row = core.groupRow(id);
  if (!core.isActive(id)) throw plainError("channel_dissolved");
  if (name !== undefined && !isProjectedName(name)) throw plainError("invalid_input");
  // Reserved humans may be placed in a group before they can pass the eligibility check; everyone
  // else has to pass it. This runs ahead of the removals, so an ineligible id stops the call
  // before anything is written.
  for (const actorId of add) {
    if (!core.actors.isReservedHuman(actorId)) core.assertEligible(actorId);
  }

  let changes = 0;
  // Removals come first to free seats: in a group of 64, one removal and one addition go through
  // 63 and back to 64. An outside roster cannot remove the owner.
  for (const actorId of remove) {
    if (actorId !== row.ownerId && removeMember(core, id, actorId)) changes += 1;
  }
  for (const actorId of add) {
    // Who left by themselves come back only when the owner adds them.
    if (hasDeparted(core, id, actorId)) continue;
    assertRoomFor(core, id, actorId);
    if (addMember(core, id, actorId)) changes += 1;
  }
  if (name !== undefined && name !== row.title) {
    setTitle(core, id, name);
    changes += 1;
  }
  // However many members and names changed, the revision moves by one, and a projection that
  // changes nothing leaves it alone.
  if (changes > 0) advance(core, id);
}

/**
 * A channel without a lifecycle row counts as standing at 1, so its first change stores 2.
 */
export function advance(core: ChannelCore, id: string): void {
  core
    .sql(`
      INSERT INTO actor_channel_lifecycles (channel_id, revision) VALUES (?, 2)
      ON CONFLICT (channel_id) DO UPDATE SET revision = revision + 1`)
    .run(id);
}

/**
 * UNION drops duplicates, which is needed because a group's owner is also among its members and
 * would otherwise have the group announced twice.
 */
export function identityChanged(core: ChannelCore, actorId: string): void {
  const channels = core
    .sql<{ channelId: string }>(`
      SELECT id AS channelId FROM actor_channels WHERE owner_id = ?1
      UNION SELECT id FROM actor_channels WHERE peer_id = ?1
      UNION SELECT channel_id FROM actor_channel_members WHERE actor_id = ?1`)
    .all(actorId);
  for (const { channelId } of channels) core.changed({ channelId });
}

function ownedGroup(core: ChannelCore, context: ActorContext, id: string): ChannelRow {
  const row = core.groupRow(id);
  if (row.ownerId !== context.actorId) throw plainError("channel_denied");
  return row;
}

/**
 * Deletes the membership only. The row with the read position stays, and addMember resets it on
 * the next join.
 */
function removeMember(core: ChannelCore, id: string, actorId: string): boolean {
  return changed(core.sql("DELETE FROM actor_channel_members WHERE channel_id = ? AND actor_id = ?").run(id, actorId));
}

/** A full group refuses newcomers only: adding a member again stays harmless. */
function assertRoomFor(core: ChannelCore, id: string, actorId: string): void {
  // One scan yields both answers: the comparison is 1 for the actor's own row and 0 for others, so
  // its maximum tells whether the actor is present. The actor id is bound first because its
  // placeholder stands first.
  const { members, present } = core
    .sql<{ members: number; present: number | null }>(
      "SELECT count(*) AS members, max(actor_id = ?) AS present FROM actor_channel_members WHERE channel_id = ?",
    )
    .get(actorId, id)!;
  if (members >= MAX_MEMBERS && present !== 1) throw plainError("invalid_input");
}

function hasDeparted(core: ChannelCore, id: string, actorId: string): boolean {
  const departure = core
    .sql("SELECT 1 FROM actor_channel_departures WHERE channel_id = ? AND actor_id = ?")
    .get(id, actorId);
  return departure !== undefined;
}

/**
 * Does not touch the revision; both callers advance it themselves.
 */
function setTitle(core: ChannelCore, id: string, title: string): void {
  core.sql("UPDATE actor_channels SET title = ? WHERE id = ?").run(title, id);
}

/**
 * Adds two demands to the title rule: no blank name, and no lone half of a surrogate pair.
 */
function isProjectedName(name: string): boolean {
  return isText(name, { ...TITLE, blank: false }) && name.isWellFormed();
}
