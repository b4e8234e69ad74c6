/*
 * Carries mentions from a client's submission to what a viewer is shown. Spans are first checked
 * for shape and order alone, then admitted against the current members and the text, and stored
 * with the name and kind found at that moment. Reading joins the stored rows with the viewer's
 * state: a mention waits when it concerns the viewer and has no row in
 * actor_channel_mention_reads. The channel's read mark plays no part in this; only the point at
 * which the current membership began does.
 */
import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { changed, type SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import { plainError } from "../ledger/fields.ts";
import { announceMessage } from "../ledger/ledger-writes.ts";
import type { ChannelCore } from "./channel-core.ts";
import type { AdmittedMention, ChannelMention, ChannelMentionInput, StoredMessage } from "./channel-records.ts";

/**
 * Bounds both a submission and what storedMentions returns for one message.
 */
const MAX_MENTIONS = 32;
const INPUT_KEYS = ["actorId", "start", "end"];

/** The mentions that a client submitted, in the order of their places in the text. */
export function channelMentionInputs(submitted: unknown): ChannelMentionInput[] {
  if (submitted === undefined) return [];
  // The length is tested before the entries, so an overlong list is refused without walking
  // through it.
  if (!Array.isArray(submitted) || submitted.length > MAX_MENTIONS || !submitted.every(isMentionInput)) {
    throw plainError("invalid_channel_mentions");
  }
  // Mapping makes a new array of new objects, so the sort leaves the caller's list in its own
  // order.
  const inputs = submitted
    .map(({ actorId, start, end }) => ({ actorId, start, end }))
    .sort((left, right) => left.start - right.start);
  // Comparing neighbours is enough after sorting: each span ends after it starts, so ends rise
  // along with starts as long as no neighbours overlap. Spans 0–5 and 5–10 pass; 0–5 and 4–10
  // fail, as 4 < 5.
  const overlap = inputs.some((input, index) => index > 0 && input.start < inputs[index - 1]!.end);
  if (overlap) throw plainError("invalid_channel_mentions");
  return inputs;
}

/** Holds each mention against the members and the text: it must read "@" and the member's name as it is now. */
export function admitChannelMentions(
  core: ChannelCore,
  channelId: string,
  text: string,
  inputs: readonly ChannelMentionInput[],
): AdmittedMention[] {
  // One mention that fails throws for the whole list, so no partial result comes back.
  return inputs.map((input) => {
    const actor = core.actors.get(input.actorId);
    // An unknown actor fails the first comparison, which keeps the later ones from touching it.
    // The length check is needed because slice cuts an end that lies too far and could still
    // return the matching name.
    const valid =
      actor?.enabled === true &&
      core.isMember(channelId, actor.id) &&
      input.end <= text.length &&
      text.slice(input.start, input.end) === `@${actor.displayName}`;
    if (!valid) throw plainError("channel_mention_unavailable");
    return { ...input, displayName: actor.displayName, actorKind: actor.kind };
  });
}

export function persistChannelMentions(
  database: SqlDatabase,
  messageId: string,
  mentions: readonly AdmittedMention[],
): void {
  // Opens no transaction: if an insert fails, the rows before it stay unless the caller rolls them
  // back. "end" is quoted because END is an SQL keyword.
  const insert = preparedOnce(
    database,
    `INSERT INTO actor_channel_mentions (message_id, actor_id, start, "end", display_name, actor_kind)
     VALUES (?, ?, ?, ?, ?, ?)`,
  );
  for (const { actorId, start, end, displayName, actorKind } of mentions) {
    insert.run(messageId, actorId, start, end, displayName, actorKind);
  }
}

/** The stored mentions of one message, as nobody in particular reads them. */
export function readChannelMentions(database: SqlDatabase, messageId: string): AdmittedMention[] {
  return storedMentions(database, [messageId]).get(messageId) ?? [];
}

/** The mentions of a page of messages by message id. The viewer learns which are its own and which still wait. */
export function viewerMentions(
  core: ChannelCore,
  rows: readonly StoredMessage[],
  viewerId: string,
): Map<string, ChannelMention[]> {
  const stored = storedMentions(
    core.database,
    rows.map((row) => row.id),
  );
  // Only messages that mention the viewer are looked up further; without any, pendingMentions
  // returns before it queries.
  const mentionsViewer = rows.filter((row) => stored.get(row.id)?.some((mention) => mention.actorId === viewerId));
  const pending = pendingMentions(core, mentionsViewer, viewerId);
  const views = new Map<string, ChannelMention[]>();
  for (const [messageId, mentions] of stored) {
    // The state belongs to message and actor, so a viewer mentioned twice in one message sees both
    // mentions wait or both acknowledged.
    const isUnread = pending.has(messageId);
    const view = (mention: AdmittedMention) =>
      mention.actorId === viewerId ? { ...mention, isSelf: true, isUnread } : { ...mention, isSelf: false };
    views.set(messageId, mentions.map(view));
  }
  return views;
}

export function acknowledgeMention(
  core: ChannelCore,
  context: ActorContext,
  id: string,
  messageId: string,
): { acknowledged: true } {
  core.assertReadable(context, id);
  const { actorId } = context;
  // The channel is part of the condition, so a message id from another channel finds nothing here,
  // even if the actor can read that channel too.
  const message = core
    .sql<Pick<StoredMessage, "seq" | "author_id" | "channel_id">>(`
      SELECT seq, author_id, channel_id FROM actor_messages
      WHERE id = ?1 AND channel_id = ?2
        AND EXISTS (SELECT 1 FROM actor_channel_mentions WHERE message_id = ?1 AND actor_id = ?3)`)
    .get(messageId, id, actorId);
  // A missing message, one that does not mention the actor, its own message and one from before it
  // joined all give the same error.
  if (!message || !alerts(message, actorId, readState(core, id, actorId))) {
    throw plainError("channel_mention_unavailable");
  }
  const first = core
    .sql("INSERT INTO actor_channel_mention_reads (message_id, actor_id) VALUES (?, ?) ON CONFLICT DO NOTHING")
    .run(messageId, actorId);
  // A repeated acknowledgement meets the conflict and changes no row. It still succeeds, but
  // neither announces the message nor notifies anyone again.
  if (changed(first)) {
    announceMessage(core.database, messageId);
    core.changed({ channelId: id, directory: true, memberActorId: actorId });
  }
  return { acknowledged: true };
}

/** How far a member has read since it joined. */
interface ReadState {
  /** Null, like `readSeq`, when the current membership has no read row. */
  readonly joinedSeq: number | null;
  readonly readSeq: number | null;
}

/**
 * The read row of the current membership in a group, dissolved or not: one of an earlier membership counts for
 * nothing. Null for an actor that is no member.
 */
export function readState(core: ChannelCore, channelId: string, actorId: string): ReadState | null {
  // The LEFT JOIN keeps two cases apart: a member without a read row for its current epoch gives a
  // row of nulls, an actor that is no member gives no row. For alerts both mean that nothing
  // concerns the actor.
  const state = core
    .sql<ReadState>(`
      SELECT position.joined_seq AS joinedSeq, position.read_seq AS readSeq
      FROM actor_channel_members AS member
      LEFT JOIN actor_channel_reads AS position
        ON position.channel_id = member.channel_id AND position.actor_id = member.actor_id
        AND position.epoch = member.epoch
      WHERE member.channel_id = ? AND member.actor_id = ?`)
    .get(channelId, actorId);
  return state ?? null;
}

/** Whether a mention concerns its actor: others wrote it, after the actor had joined. */
function alerts(message: Pick<StoredMessage, "seq" | "author_id">, actorId: string, state: ReadState | null): boolean {
  // Zero is a valid joining point, hence the comparison with null. With joinedSeq 10, message 10
  // does not alert and message 11 does.
  const joinedSeq = state?.joinedSeq ?? null;
  return message.author_id !== actorId && joinedSeq !== null && message.seq > joinedSeq;
}

/** Which of the messages that mention the actor still wait for its acknowledgement. */
function pendingMentions(core: ChannelCore, rows: readonly StoredMessage[], actorId: string): Set<string> {
  if (rows.length === 0) return new Set();
  // A page can span several channels, so each state is read once per channel. Null is a valid
  // entry, which is why the loop asks has() instead of testing the value.
  const states = new Map<string, ReadState | null>();
  for (const { channel_id } of rows) {
    if (!states.has(channel_id)) states.set(channel_id, readState(core, channel_id, actorId));
  }
  const concerning = rows.filter((row) => alerts(row, actorId, states.get(row.channel_id)!)).map((row) => row.id);
  // json_each takes the ids as one JSON parameter, so the statement stays the same for a page of
  // any length.
  const acknowledged = core
    .sql<{ messageId: string }>(`
      SELECT message_id AS messageId FROM json_each(?) AS page
      JOIN actor_channel_mention_reads ON message_id = page.value AND actor_id = ?`)
    .all(JSON.stringify(concerning), actorId);
  const pending = new Set(concerning);
  for (const { messageId } of acknowledged) pending.delete(messageId);
  return pending;
}

function isMentionInput(value: unknown): value is ChannelMentionInput {
  if (typeof value !== "object" || value === null) return false;
  const { actorId, start, end } = value as Partial<Record<keyof ChannelMentionInput, unknown>>;
  // A further key is refused, not dropped. The start is checked first because the end's lower
  // bound, start + 1, is computed from it; that bound also rules out empty spans.
  return (
    Object.keys(value).every((key) => INPUT_KEYS.includes(key)) &&
    isText(actorId, { max: 256 }) &&
    isWholeNumber(start) &&
    isWholeNumber(end, start + 1)
  );
}

function storedMentions(database: SqlDatabase, messageIds: readonly string[]): Map<string, AdmittedMention[]> {
  // The ids must not repeat: the join would return the mentions of a repeated id twice. Sorting by
  // start gives each message its mentions in text order.
  const rows = preparedOnce<AdmittedMention & { messageId: string }>(
    database,
    `SELECT message_id AS messageId, actor_id AS actorId, start, "end", display_name AS displayName,
       actor_kind AS actorKind
     FROM json_each(?) AS page JOIN actor_channel_mentions ON message_id = page.value
     ORDER BY message_id, start`,
  ).all(JSON.stringify(messageIds));
  const mentions = new Map<string, AdmittedMention[]>();
  for (const { messageId, ...mention } of rows) {
    const earlier = mentions.get(messageId);
    // Messages without mentions get no entry, so callers must expect a missing key. Rows beyond
    // the limit are left out, which drops those furthest along in the text.
    if (!earlier) mentions.set(messageId, [mention]);
    else if (earlier.length < MAX_MENTIONS) earlier.push(mention);
  }
  return mentions;
}
