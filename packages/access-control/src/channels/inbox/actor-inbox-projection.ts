import { decodeBase64, encodeBase64Url, randomUUID, utf8Decode } from "@quillmoor/encoding/digests";
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import { codedError, plainError } from "../../ledger/fields.ts";
import { type InboxItem, inboxItems } from "./inbox-items.ts";

const MAX_PAGE = 100;
const MAX_CURSOR_LENGTH = 2048;

interface InboxSyncRequest {
  readonly actorId: string;
  readonly generation: number;
  readonly cursor?: string | undefined;
  readonly limit: number;
}

export interface InboxSyncPage {
  readonly actorId: string;
  /** The client replaces its whole copy. */
  readonly reset: boolean;
  readonly hasMore: boolean;
  readonly cursor: string;
  /** In ascending revision order. */
  readonly changes: readonly InboxChange[];
}

interface InboxChange {
  readonly channelId: string;
  readonly revision: string;
  /** Null when the channel has left the inbox. */
  readonly item: InboxItem | null;
}

/**
 * The conversations of an actor that changed since its cursor. Nothing keeps the inbox up to date meanwhile: each sync
 * derives it anew and gives every entry that differs from the stored one a new revision.
 */
export function syncActorInbox(database: SqlDatabase, request: InboxSyncRequest): InboxSyncPage {
  const { actorId, generation, limit } = request;
  if (actorId === "" || !Number.isSafeInteger(generation) || !isWholeNumber(limit, 1, MAX_PAGE)) {
    throw plainError("invalid_inbox_request");
  }
  const cursor = request.cursor === undefined ? null : parseCursor(request.cursor);
  if (cursor && (cursor.actorId !== actorId || cursor.generation !== generation)) throw invalidCursor();

  return database.transaction(() => {
    const clock = readClock(database);
    const reset = cursor?.epoch !== clock.epoch;
    if (!reset && cursor.revision > clock.revision) throw invalidCursor();
    const after = reset ? 0 : cursor.revision;
    storeChanges(database, actorId, clock.revision);

    const rows = changesAfter(database, actorId, after, limit + 1);
    const page = rows.slice(0, limit);
    const revision = page.at(-1)?.revision ?? after;
    return {
      actorId,
      reset,
      hasMore: rows.length > limit,
      cursor: encodeBase64Url(JSON.stringify({ epoch: clock.epoch, actorId, generation, revision })),
      changes: page.map((row) => ({
        channelId: row.channelId,
        revision: String(row.revision),
        item: row.payload === null ? null : JSON.parse(row.payload),
      })),
    };
  });
}

interface InboxCursor {
  readonly epoch: string;
  readonly actorId: string;
  readonly generation: number;
  /** The highest that the client has received. */
  readonly revision: number;
}

function parseCursor(text: string): InboxCursor {
  if (text.length > MAX_CURSOR_LENGTH || !/^[\w-]*$/.test(text)) throw invalidCursor();
  const { epoch, actorId, generation, revision } = Object(parsedJson(utf8Decode(decodeBase64(text))));
  const valid =
    typeof epoch === "string" &&
    typeof actorId === "string" &&
    Number.isSafeInteger(generation) &&
    isWholeNumber(revision);
  if (!valid) throw invalidCursor();
  return { epoch, actorId, generation, revision };
}

function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw invalidCursor();
  }
}

function invalidCursor(): Error {
  return codedError("invalid_inbox_cursor");
}

interface InboxClock {
  readonly epoch: string;
  /** The highest that any actor's inbox was given. */
  readonly revision: number;
}

/** One clock serves the inboxes of all actors. It begins with the first sync of any. */
function readClock(database: SqlDatabase): InboxClock {
  const clock = preparedOnce<InboxClock>(database, "SELECT epoch, revision FROM actor_inbox_clock").get();
  if (clock) return clock;
  // Where a clock was lost, its entries are still there, and the new one must not hand out their revisions again.
  return preparedOnce<InboxClock>(
    database,
    `INSERT INTO actor_inbox_clock (id, epoch, revision)
     SELECT 1, ?, coalesce(max(revision), 0) FROM actor_inbox_rows RETURNING epoch, revision`,
  ).get(randomUUID())!;
}

/** Stores what differs from the last sync, with a revision for each entry. Entries are compared by their text. */
function storeChanges(database: SqlDatabase, actorId: string, latestRevision: number): void {
  const stored = preparedOnce<{ channelId: string; payload: string | null }>(
    database,
    "SELECT channel_id AS channelId, payload FROM actor_inbox_rows WHERE actor_id = ?",
  ).all(actorId);
  const gone = new Map(stored.map(({ channelId, payload }) => [channelId, payload]));
  let revision = latestRevision;
  for (const item of inboxItems(database, actorId)) {
    const payload = JSON.stringify(item);
    if (gone.get(item.channelId) !== payload) store(item.channelId, payload);
    gone.delete(item.channelId);
  }
  for (const [channelId, payload] of gone) {
    if (payload !== null) store(channelId, null);
  }
  if (revision !== latestRevision) {
    preparedOnce(database, "UPDATE actor_inbox_clock SET revision = ?").run(revision);
  }

  function store(channelId: string, payload: string | null) {
    if (revision === Number.MAX_SAFE_INTEGER) throw plainError("inbox_revision_exhausted");
    revision += 1;
    preparedOnce(
      database,
      `INSERT INTO actor_inbox_rows (actor_id, channel_id, revision, payload) VALUES (?, ?, ?, ?)
       ON CONFLICT (actor_id, channel_id) DO UPDATE SET revision = excluded.revision, payload = excluded.payload`,
    ).run(actorId, channelId, revision, payload);
  }
}

interface InboxRow {
  readonly channelId: string;
  readonly revision: number;
  readonly payload: string | null;
}

function changesAfter(database: SqlDatabase, actorId: string, revision: number, limit: number): InboxRow[] {
  return preparedOnce<InboxRow>(
    database,
    `SELECT channel_id AS channelId, revision, payload FROM actor_inbox_rows
     WHERE actor_id = ? AND revision > ? ORDER BY revision LIMIT ?`,
  ).all(actorId, revision, limit);
}
