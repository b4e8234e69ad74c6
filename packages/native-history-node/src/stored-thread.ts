import type { SqlAccess } from "@quillmoor/sql/statements";
import type { ThreadFiles } from "./thread-files.ts";

/** One thread in the cache, for the length of one call. */
export interface StoredThread {
  readonly id: string;
  readonly index: SqlAccess;
  readonly files: ThreadFiles;
  /** In ms since the epoch. */
  readonly now: () => number;
}

/** What a thread's projection reflects, under the names of its columns. */
export interface TranscriptMeta {
  readonly thread_id: string;
  readonly projection_schema_version: number;
  readonly native_watermark: string;
  /** How far the native transcript was read, in bytes. */
  readonly source_cursor: number;
  readonly source_identity: string;
  readonly source_path: string;
  /** Page cursors hold for as long as this stays. */
  readonly epoch: string;
  readonly total_turns: number;
  readonly updated_at_ms: number;
}

export function readMeta({ index, id }: StoredThread): TranscriptMeta | undefined {
  return index.sql<TranscriptMeta>("SELECT * FROM quillmoor_cache_meta WHERE thread_id = ?").get(id);
}

/** How the reader of a native transcript describes what it has read. */
export type TranscriptSource = Omit<TranscriptMeta, "thread_id" | "total_turns" | "updated_at_ms">;

export function putMeta({ index, id, now }: StoredThread, source: TranscriptSource): void {
  index
    .sql(`
      INSERT OR REPLACE INTO quillmoor_cache_meta (thread_id, projection_schema_version, native_watermark,
        source_cursor, source_identity, source_path, epoch, total_turns, updated_at_ms)
      VALUES (?, ?, ?, ?, ?, ?, ?, (SELECT count(*) FROM quillmoor_turn_offset_index WHERE thread_id = ?), ?)`)
    .run(
      id,
      source.projection_schema_version,
      source.native_watermark,
      source.source_cursor,
      source.source_identity,
      source.source_path,
      source.epoch,
      id,
      now(),
    );
}

export function dropThread({ index, id, files }: StoredThread): void {
  index.database.transaction(() => {
    for (const table of ["quillmoor_cache_meta", "quillmoor_turn_offset_index", "quillmoor_cache_blobs"]) {
      index.sql(`DELETE FROM ${table} WHERE thread_id = ?`).run(id);
    }
  });
  files.delete();
}

/** The place of a turn in its thread. */
export function findTurn({ index, id }: StoredThread, turnId: string): { turn_seq: number } | undefined {
  return index
    .sql<{ turn_seq: number }>("SELECT turn_seq FROM quillmoor_turn_offset_index WHERE thread_id = ? AND turn_id = ?")
    .get(id, turnId);
}

/** Null for a thread without turns. */
export function lastSequence({ index, id }: StoredThread): { seq: number | null } {
  return index
    .sql<{ seq: number | null }>("SELECT max(turn_seq) AS seq FROM quillmoor_turn_offset_index WHERE thread_id = ?")
    .get(id)!;
}
