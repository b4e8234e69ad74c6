import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { changed, type SqlDatabase } from "@quillmoor/sql/contract";

/** The newest receipts that are kept. */
export const THREAD_READ_RECEIPTS_PER_THREAD = 8;
export const THREAD_READ_RECEIPTS_PER_ACTOR = 4096;
export const THREAD_READ_RECEIPTS_PER_MERGE = 128;

/** The turn that was read. */
export type ThreadReadReceiptIdentity = readonly [hostId: string, threadId: string, turnId: string];

export interface ThreadReadReceiptPage {
  /** Where the actor's next read goes on. */
  readonly cursor: number;
  readonly receipts: readonly ThreadReadReceiptIdentity[];
}

/**
 * The turns that each actor has read, shared by the actor's clients. Receipts are numbered per actor. Only the oldest
 * are trimmed, so the highest number never falls and none is used twice.
 */
export function threadReadReceiptMethods(database: SqlDatabase, now: () => number = Date.now) {
  const findCursor = database.prepare<{ cursor: number }>(
    "SELECT coalesce(max(sequence), 0) AS cursor FROM thread_read_receipts WHERE actor_id = ?",
  );
  const readAfter = database.prepare<{ hostId: string; threadId: string; turnId: string }>(`
    SELECT host_id AS hostId, thread_id AS threadId, turn_id AS turnId
    FROM thread_read_receipts WHERE actor_id = ? AND sequence > ? ORDER BY sequence`);
  const insert = database.prepare(`
    INSERT INTO thread_read_receipts (actor_id, host_id, thread_id, turn_id, sequence, read_at)
    VALUES (?, ?, ?, ?, ?, ?)
    ON CONFLICT (actor_id, host_id, thread_id, turn_id) DO NOTHING`);
  // "+sequence" keeps SQLite to the few receipts of the thread; by the order of the numbers it would read them all.
  const trimThreads = database.prepare(`
    DELETE FROM thread_read_receipts WHERE rowid IN (
      SELECT surplus.rowid
      FROM (SELECT DISTINCT actor_id, host_id, thread_id FROM thread_read_receipts WHERE actor_id = ? AND sequence > ?)
        AS touched
      CROSS JOIN thread_read_receipts AS surplus ON surplus.rowid IN (
        SELECT rowid FROM thread_read_receipts AS receipt
        WHERE receipt.actor_id = touched.actor_id AND receipt.host_id = touched.host_id
          AND receipt.thread_id = touched.thread_id
        ORDER BY +sequence DESC LIMIT -1 OFFSET ${THREAD_READ_RECEIPTS_PER_THREAD}))`);
  const trimActor = database.prepare(`
    DELETE FROM thread_read_receipts WHERE rowid IN (
      SELECT rowid FROM thread_read_receipts WHERE actor_id = ?
      ORDER BY sequence DESC LIMIT -1 OFFSET ${THREAD_READ_RECEIPTS_PER_ACTOR})`);

  const cursorOf = (actorId: string) => findCursor.get(actorId)!.cursor;

  return {
    /** What the actor has read since `after`, or everything for a client that is ahead of the store. */
    readThreadReadReceipts(actorId: string, after: number): ThreadReadReceiptPage {
      requireActor(actorId);
      if (!isWholeNumber(after)) throw new Error("Invalid read receipt cursor");
      const cursor = cursorOf(actorId);
      const rows = readAfter.all(actorId, after > cursor ? 0 : after);
      return { cursor, receipts: rows.map(({ hostId, threadId, turnId }) => [hostId, threadId, turnId]) };
    },

    mergeThreadReadReceipts(
      actorId: string,
      receipts: readonly ThreadReadReceiptIdentity[],
    ): { readonly cursor: number } {
      requireActor(actorId);
      if (!Array.isArray(receipts) || receipts.length > THREAD_READ_RECEIPTS_PER_MERGE) {
        throw new Error("Invalid read receipts");
      }
      const identities = Array.from(receipts, receiptIdentity);
      return database.transaction(() => {
        const readAt = now();
        const before = cursorOf(actorId);
        let cursor = before;
        for (const identity of identities) {
          if (changed(insert.run(actorId, ...identity, cursor + 1, readAt))) cursor += 1;
        }
        if (cursor > before) {
          const { changes: trimmed } = trimThreads.run(actorId, before);
          // Only a set that has grown can have passed the actor's limit, and looking for it reads the whole set.
          if (cursor - before > trimmed) trimActor.run(actorId);
        }
        return { cursor };
      });
    },
  };
}

function requireActor(actorId: unknown): void {
  if (!isText(actorId, { max: 512 })) throw new Error("Invalid read receipt Actor");
}

function receiptIdentity(value: unknown): ThreadReadReceiptIdentity {
  // The copy has no holes, which the test would skip.
  const isIdentity = Array.isArray(value) && value.length === 3 && [...value].every((id) => isText(id, { max: 512 }));
  if (!isIdentity) throw new Error("Invalid read receipt identity");
  return value as unknown as ThreadReadReceiptIdentity;
}
