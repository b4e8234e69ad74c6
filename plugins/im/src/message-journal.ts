import { randomUUID } from "@quillmoor/encoding/digests";
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import { changed, type SqlValue } from "@quillmoor/sql/contract";
import { IN_FLIGHT, READABLE, RECOVERABLE, TERMINAL } from "./message-states.ts";
import type { SwitchboardCore } from "./switchboard-core.ts";

export interface ImMessageAdmission {
  readonly id: string;
  readonly channel_id: string;
  readonly fingerprint: string;
  readonly actor_id: string;
  readonly source: string;
  readonly text: string;
  readonly route_revision: number;
  readonly decision: string | null;
  readonly reply_address: string | null;
}

export interface ImMessage extends ImMessageAdmission {
  readonly conversation_ref: string | null;
  readonly request_id: string | null;
  readonly reply_text: string | null;
  readonly state: string;
  readonly error: string | null;
  readonly created_at: number;
  readonly updated_at: number;
  /** "tool" for an explicit reply, which is addressed by its reference until it expires. */
  readonly reply_mode: "final" | "tool";
  readonly reply_ref: string | null;
  readonly reply_expires_at: number | null;
  /** The token of the current attempt to send the reply. */
  readonly reply_attempt: string | null;
}

/** Where the explicit reply to a message goes: all that its caller keeps in memory, and never the text. */
export type ImMessageAnchor = Pick<ImMessage, (typeof ANCHOR_COLUMNS)[number]>;

const ANCHOR_COLUMNS = [
  "id",
  "channel_id",
  "actor_id",
  "source",
  "state",
  "reply_mode",
  "reply_ref",
  "reply_expires_at",
  "conversation_ref",
  "created_at",
] as const;

const PATCHED_COLUMNS = [
  "conversation_ref",
  "request_id",
  "reply_text",
  "state",
  "error",
  "reply_mode",
  "reply_ref",
  "reply_expires_at",
] as const;

export type ImMessagePatch = { readonly [Column in (typeof PATCHED_COLUMNS)[number]]?: ImMessage[Column] | undefined };

const MAX_IN_FLIGHT = 1024;
const RETENTION_MS = 7 * 24 * 60 * 60 * 1000;
const MAX_SETTLED = 10_000;
const MAX_PAGE = 500;

/** Stores a new message, and returns how many others the prune before it has changed. */
export function accept(core: SwitchboardCore, admission: ImMessageAdmission): number {
  const pruned = prune(core);
  if (inFlight(core) >= MAX_IN_FLIGHT) throw new Error("busy");
  const now = core.now();
  core
    .sql(`
      INSERT INTO im_messages (id, channel_id, fingerprint, actor_id, source, text, route_revision, decision,
        reply_address, state, created_at, updated_at)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 'routing', ?, ?)`)
    .run(
      admission.id,
      admission.channel_id,
      admission.fingerprint,
      admission.actor_id,
      admission.source,
      admission.text,
      admission.route_revision,
      // Callers may leave these two out.
      admission.decision ?? null,
      admission.reply_address ?? null,
      now,
      now,
    );
  return pruned;
}

function inFlight(core: SwitchboardCore): number {
  return core
    .sql<{ count: number }>(`SELECT count(*) AS count FROM unsettled_messages WHERE state IN (${IN_FLIGHT})`)
    .get()!.count;
}

/** Sets the named columns whatever the state: the caller alone knows where a message stands. */
export function patch(core: SwitchboardCore, id: string, value: ImMessagePatch): void {
  const columns = PATCHED_COLUMNS.filter((column) => Object.hasOwn(value, column));
  if (columns.length === 0) return;
  const assignments = columns.map((column) => `${column} = ?`).join(", ");
  core
    .sql(`UPDATE im_messages SET ${assignments}, updated_at = ? WHERE id = ?`)
    .run(...columns.map((column): SqlValue => value[column] ?? null), core.now(), id);
}

export function submitted(core: SwitchboardCore, id: string, requestId: string): void {
  core
    .sql(`
      UPDATE im_messages SET request_id = ?, updated_at = ?,
        state = CASE state WHEN 'accepted' THEN 'submitted' ELSE state END
      WHERE id = ?`)
    .run(requestId, core.now(), id);
}

export function prepareReply(core: SwitchboardCore, id: string, requestId: string, text: string): boolean {
  const result = core
    .sql(`
      UPDATE im_messages SET state = 'reply_pending', reply_text = ?, updated_at = ?
      WHERE id = ? AND request_id = ? AND reply_mode = 'final' AND state = 'submitted'`)
    .run(text, core.now(), id, requestId);
  return changed(result);
}

/** Takes the one right to send a reply. Whoever settles the attempt must name its token. */
export function claimReply(core: SwitchboardCore, id: string, text: string, kind: string): { token: string } | null {
  const row = message(core, id);
  if (!row || typeof text !== "string" || !isClaimable(row, text, kind)) return null;
  if (row.reply_mode === "tool" && (row.reply_expires_at === null || row.reply_expires_at <= core.now())) return null;
  const token = randomUUID();
  const result = core
    .sql(`
      UPDATE im_messages SET state = 'reply_attempting', reply_text = ?, reply_attempt = ?, error = NULL, updated_at = ?
      WHERE id = ? AND state = ? AND reply_attempt IS ?`)
    .run(text, token, core.now(), id, row.state, row.reply_attempt);
  return changed(result) ? { token } : null;
}

/** What may have gone out already, or has failed, is sent again by an explicit "resend" only. */
function isClaimable({ reply_mode: mode, reply_text: prepared, state }: ImMessage, text: string, kind: string) {
  if (kind === "tool") return mode === "tool" && (state === "accepted" || state === "submitted");
  if (kind === "final") return mode === "final" && state === "reply_pending" && text === prepared;
  if (kind === "resend") return (state === "reply_unknown" || state === "reply_failed") && text === prepared;
  return false;
}

export function settleReply(core: SwitchboardCore, id: string, token: string, state: string, error: string | null) {
  const isOutcome = state === "delivered" || state === "reply_unknown" || state === "reply_failed";
  if (!isOutcome || typeof token !== "string" || token === "") throw new Error("Invalid reply outcome");
  const result = core
    .sql(`
      UPDATE im_messages SET state = ?, error = ?, updated_at = ?
      WHERE id = ? AND reply_attempt = ? AND state IN ('reply_attempting', 'reply_unknown')`)
    .run(state, error ?? null, core.now(), id, token);
  return changed(result);
}

/** Marks what the end of an earlier process has cut off. */
export function interruptUncertain(core: SwitchboardCore): void {
  core.sql("UPDATE im_messages SET state = 'unknown', error = 'admission_interrupted' WHERE state = 'routing'").run();
  core
    .sql(`
      UPDATE im_messages SET state = 'reply_unknown', error = 'delivery_unconfirmed' WHERE state = 'reply_attempting'`)
    .run();
}

/** Returns how many messages were changed or deleted. */
export function prune(core: SwitchboardCore): number {
  return expireReplies(core) + deleteOld(core) + deleteSurplus(core);
}

/** Gives up the explicit replies that nobody has claimed in time. */
export function expireReplies(core: SwitchboardCore): number {
  core.unsettled.refresh();
  const now = core.now();
  return core
    .sql(`
      UPDATE im_messages SET state = 'reply_failed', error = 'reply_expired', updated_at = ?
      WHERE rowid IN (SELECT message FROM unsettled_messages WHERE deadline <= ?)
        AND reply_mode = 'tool' AND state IN ('accepted', 'submitted') AND reply_expires_at <= ?`)
    .run(now, now, now).changes;
}

// Both find settled messages through the index alone, and test the state of none but those that are due to go.

function deleteOld(core: SwitchboardCore): number {
  return core
    .sql(`
      DELETE FROM im_messages WHERE state IN (${TERMINAL}) AND rowid IN (
        SELECT rowid FROM im_messages INDEXED BY im_messages_channel
        WHERE created_at < ? AND rowid NOT IN (SELECT message FROM unsettled_messages))`)
    .run(core.now() - RETENTION_MS).changes;
}

function deleteSurplus(core: SwitchboardCore): number {
  return core
    .sql(`
      DELETE FROM im_messages WHERE state IN (${TERMINAL}) AND rowid IN (
        SELECT rowid FROM im_messages INDEXED BY im_messages_channel
        WHERE rowid NOT IN (SELECT message FROM unsettled_messages)
        ORDER BY created_at
        LIMIT max(0, (SELECT count(*) FROM im_messages) - (SELECT count(*) FROM unsettled_messages) - ${MAX_SETTLED}))`)
    .run().changes;
}

export function message(core: SwitchboardCore, id: string): ImMessage | null {
  return core.sql<ImMessage>("SELECT * FROM im_messages WHERE id = ?").get(id) ?? null;
}

export function replyReference(core: SwitchboardCore, reference: string): ImMessage | null {
  return core.sql<ImMessage>("SELECT * FROM im_messages WHERE reply_ref = ?").get(reference) ?? null;
}

/** The newest first. */
export function messages(core: SwitchboardCore, channelId: string, limit: number): ImMessage[] {
  if (!isWholeNumber(limit, 1)) throw new TypeError("Invalid message limit");
  return core
    .sql<ImMessage>("SELECT * FROM im_messages WHERE channel_id = ? ORDER BY created_at DESC, rowid DESC LIMIT ?")
    .all(channelId, Math.min(limit, MAX_PAGE));
}

/** The oldest first. */
export function recoverable(core: SwitchboardCore, channelId: string): ImMessage[] {
  return core
    .sql<ImMessage>(`
      SELECT * FROM im_messages WHERE channel_id = ? AND state IN (${RECOVERABLE})
      ORDER BY created_at, rowid LIMIT ${MAX_IN_FLIGHT}`)
    .all(channelId);
}

/** What one sender may read of a conversation, the newest first. */
export function readableMessages(core: SwitchboardCore, reference: string, channelId: string, actorId: string) {
  return core
    .sql<ImMessage>(`
      SELECT * FROM im_messages
      WHERE conversation_ref = ? AND channel_id = ? AND actor_id = ? AND reply_mode = 'tool'
        AND created_at >= ? AND state IN (${READABLE})
      ORDER BY created_at DESC, id DESC LIMIT ${MAX_SETTLED}`)
    .all(reference, channelId, actorId, core.now() - RETENTION_MS);
}

/** What a conversation can still be reached by, the newest first. */
export function readableAnchor(core: SwitchboardCore, reference: string): ImMessage[] {
  return core
    .sql<ImMessage>(`
      SELECT * FROM im_messages
      WHERE conversation_ref = ? AND reply_mode = 'tool' AND reply_ref IS NOT NULL
        AND created_at >= ? AND state IN (${READABLE})
      ORDER BY created_at DESC, id DESC LIMIT ${MAX_IN_FLIGHT}`)
    .all(reference, core.now() - RETENTION_MS);
}

/** The explicit replies of a conversation that were sent or still may be, the newest first. */
export function toolMessages(core: SwitchboardCore, reference: string): ImMessage[] {
  prune(core);
  return core
    .sql<ImMessage>(`
      SELECT * FROM im_messages
      WHERE conversation_ref = ? AND reply_mode = 'tool' AND (state IN ('delivered', 'reply_unknown')
        OR reply_expires_at > ? AND state IN ('accepted', 'submitted', 'reply_attempting'))
      ORDER BY created_at DESC, rowid DESC LIMIT ${MAX_IN_FLIGHT}`)
    .all(reference, core.now());
}

const SELECT_ANCHORS = `
  SELECT ${ANCHOR_COLUMNS.join(", ")} FROM im_messages
  WHERE reply_mode = 'tool' AND reply_ref IS NOT NULL AND conversation_ref IS NOT NULL`;

/** Every anchor within retention. */
export function anchors(core: SwitchboardCore): ImMessageAnchor[] {
  return core.sql<ImMessageAnchor>(`${SELECT_ANCHORS} AND created_at >= ?`).all(core.now() - RETENTION_MS);
}

/** The anchor of one message, if it has one. */
export function anchorsOf(core: SwitchboardCore, id: string): ImMessageAnchor[] {
  return core.sql<ImMessageAnchor>(`${SELECT_ANCHORS} AND id = ?`).all(id);
}
