/*
 * Reads one page of a thread's stored turns: index rows choose and order them, and the turn file
 * supplies their content. The thread's meta comes first, because its epoch must match the one in
 * the cursor; a page begun on a replaced projection is refused instead of being continued among
 * new rows. The rows are then cut to the limit and, unless the view is "notLoaded", read from the
 * file, checked against the index and shaped for the view.
 */
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { sha256Hex, utf8Decode } from "@quillmoor/encoding/digests";
import { isRecord, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { presentedItem, restoredItem } from "./stored-items.ts";
import { readMeta, type StoredThread } from "./stored-thread.ts";
import type { TranscriptItem, TranscriptTurn } from "./turn-projection.ts";

export interface TranscriptPage {
  readonly data: readonly TranscriptTurn[];
  /** Null at the end of the history. */
  readonly nextCursor: string | null;
  readonly itemsPaginationByTurnId: Readonly<Record<string, never>>;
  /**
   * Counts the whole thread, not this page.
   */
  readonly totalTurnCount: number;
}

interface PageRequest {
  readonly cursor: string | null;
  readonly limit: number;
  /** "notLoaded", "text", "presentation"; anything else stands for full items. */
  readonly view: string;
  /** "asc" for the oldest first; anything else for the newest. */
  readonly direction: string;
  /** Shows this item alone. */
  readonly itemId: string | null;
  readonly showsImages: boolean;
  /** Shows this turn alone, wherever it stands. */
  readonly turnId: string | null;
}

/** The cursor belongs to a projection that is gone, or to none. */
export class InvalidTranscriptCursor extends Error {
  override readonly name = "InvalidTranscriptCursor";
  readonly code = "TRANSCRIPT_CURSOR_EXPIRED";

  constructor() {
    super("Transcript page expired; reload history");
  }
}

/**
 * Offset and length count bytes in the turn file, and the hash covers exactly those bytes.
 */
interface TurnRow {
  readonly seq: number;
  readonly turnId: string;
  readonly offset: number;
  readonly length: number;
  readonly hash: string;
  readonly status: string;
}

const SELECT_TURNS = `
  SELECT turn_seq AS seq, turn_id AS turnId, byte_offset AS offset, byte_length AS length, content_sha256 AS hash, status
  FROM quillmoor_turn_offset_index WHERE thread_id = ?`;

export function readPage(thread: StoredThread, request: PageRequest): TranscriptPage {
  const { limit, view } = request;
  if (!isWholeNumber(limit, 1)) throw new TypeError("Invalid transcript page limit");
  const meta = readMeta(thread);
  // Never projected, dropped, or lost with a damaged index: reloading the history is what helps.
  if (!meta) throw new InvalidTranscriptCursor();
  const rows = selectTurns(thread, request, meta.epoch);
  // With a limit of 20, a 21st row only proves that more follow. The cursor names the 20th, so the
  // next page begins with the 21st.
  const shown = rows.slice(0, limit);
  return {
    data: view === "notLoaded" ? shown.map(unloadedTurn) : readTurns(thread, shown, request, meta.epoch),
    nextCursor: rows.length > limit ? `${cursorKind(request)}:${meta.epoch}:${shown.at(-1)!.seq}` : null,
    itemsPaginationByTurnId: {},
    totalTurnCount: meta.total_turns,
  };
}

/** One row more than the page holds, if there is one. */
function selectTurns({ index, id }: StoredThread, request: PageRequest, epoch: string): TurnRow[] {
  const { limit, turnId } = request;
  const ascending = request.direction === "asc";
  // Checked even when a single turn is asked for, so a stale cursor fails there too, though its
  // bound goes unused.
  const bound = request.cursor === null ? null : cursorBound(request.cursor, cursorKind(request), epoch);
  if (turnId !== null) return index.sql<TurnRow>(`${SELECT_TURNS} AND turn_id = ?`).all(id, turnId);
  // Both bounds are exclusive. Without a cursor, the extreme safe integer lets the page start at
  // the very end of the order.
  return ascending
    ? index
        .sql<TurnRow>(`${SELECT_TURNS} AND turn_seq > ? ORDER BY turn_seq LIMIT ?`)
        .all(id, bound ?? Number.MIN_SAFE_INTEGER, limit + 1)
    : index
        .sql<TurnRow>(`${SELECT_TURNS} AND turn_seq < ? ORDER BY turn_seq DESC LIMIT ?`)
        .all(id, bound ?? Number.MAX_SAFE_INTEGER, limit + 1);
}

function cursorKind({ direction }: PageRequest): string {
  return direction === "asc" ? "transcript-asc" : "transcript";
}

/** The turn before the page; it isn't a part of it. */
function cursorBound(cursor: string, kind: string, epoch: string): number {
  const [, cursorKind, cursorEpoch, seq] = /^(transcript|transcript-asc):([^:]+):(-?\d+)$/.exec(cursor) ?? [];
  const bound = Number(seq);
  // A cursor that doesn't parse leaves the kind undefined and fails here as well. One from the
  // other direction is refused because its bound would lead the wrong way.
  if (cursorKind !== kind || cursorEpoch !== epoch || !Number.isSafeInteger(bound)) throw new InvalidTranscriptCursor();
  return bound;
}

function unloadedTurn({ turnId, status }: TurnRow): TranscriptTurn {
  return { id: turnId, status, items: [], itemsView: "notLoaded" };
}

function readTurns(thread: StoredThread, rows: readonly TurnRow[], request: PageRequest, epoch: string) {
  const handle = openSync(thread.files.turns, "r");
  try {
    const { size } = fstatSync(handle);
    return rows.map((row): TranscriptTurn => {
      const turn = readTurn(handle, size, row);
      // The page that begins with this very turn.
      const detailCursor = `transcript:${epoch}:${row.seq + 1}`;
      // For seq 7 the detail cursor says 8, and `turn_seq < 8`, newest first, begins with 7. Its
      // kind is the descending one even on an ascending page, so it only fits a descending
      // request.
      return { ...turn, items: viewedItems(thread, turn.items, request, detailCursor) };
    });
  } finally {
    closeSync(handle);
  }
}

function readTurn(handle: number, size: number, { turnId, offset, length, hash }: TurnRow): TranscriptTurn {
  // Checked before the buffer is allocated, so a bad row can't ask for more bytes than the file
  // holds.
  if (!isWholeNumber(offset) || !isWholeNumber(length, 1) || offset + length > size) {
    throw new Error("Invalid transcript cache offset");
  }
  const line = Buffer.allocUnsafe(length);
  // The buffer starts with whatever the memory held, so a short read must fail before anything
  // uses it.
  if (readSync(handle, line, 0, length, offset) !== length) throw new Error("Truncated transcript cache");
  if (sha256Hex(line) !== hash) throw new Error("Corrupt transcript cache");
  const turn: unknown = JSON.parse(utf8Decode(line));
  // The hash vouches for the bytes, not for their owner: a row that points at another turn's line
  // is caught by the id.
  if (!isRecord(turn) || turn.id !== turnId || !Array.isArray(turn.items)) {
    throw new Error("Corrupt transcript projection");
  }
  return turn as unknown as TranscriptTurn;
}

function viewedItems(
  { files }: StoredThread,
  items: readonly TranscriptItem[],
  { view, itemId, showsImages }: PageRequest,
  detailCursor: string,
): TranscriptItem[] {
  // This view ignores `itemId` and returns the items as they were stored.
  if (view === "text") return items.filter(({ type }) => type === "userMessage" || type === "agentMessage");
  const shown = items.filter(({ id }) => itemId === null || id === itemId);
  return view === "presentation"
    ? shown.map((item) => presentedItem(item, files, detailCursor, showsImages))
    : shown.map((item) => restoredItem(item, files));
}
