import { appendFileSync, closeSync, fstatSync, openSync } from "node:fs";
import type { StoredThread } from "./stored-thread.ts";
import type { EncodedTurn, TranscriptTurn } from "./turn-projection.ts";

/** Runs `write` in one transaction: it stores all of its turns or none. */
export function storeTurns(thread: StoredThread, write: (writer: TurnWriter) => void): void {
  const writer = new TurnWriter(thread);
  try {
    thread.index.database.transaction(() => write(writer));
  } finally {
    writer.close();
  }
  writer.deleteUnusedBlobs();
}

class TurnWriter {
  readonly #thread: StoredThread;
  /** The open turn file and where its next line begins. */
  #file: { readonly handle: number; size: number } | null = null;
  /** The blobs of replaced lines. */
  readonly #replaced = new Set<string>();

  constructor(thread: StoredThread) {
    this.#thread = thread;
  }

  /** Stores a turn at its place in the thread. Of one that is there already, unchanged, only lost blobs are written. */
  put(turn: TranscriptTurn, { buffer, hash, blobs }: EncodedTurn, seq: number): void {
    const { id, index, files, now } = this.#thread;
    for (const blob of blobs) files.putBlob(blob);
    const stored = index
      .sql<{ hash: string }>(`
        SELECT content_sha256 AS hash FROM quillmoor_turn_offset_index WHERE thread_id = ? AND turn_seq = ?`)
      .get(id, seq);
    if (stored?.hash === hash) return;

    const offset = this.#append(buffer);
    const status = typeof turn.status === "string" ? turn.status : "unknown";
    index
      .sql(`
        INSERT INTO quillmoor_turn_offset_index (thread_id, turn_seq, turn_id, byte_offset, byte_length, content_sha256,
          status, updated_at_ms)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?)
        ON CONFLICT (thread_id, turn_seq) DO UPDATE SET
          turn_id = excluded.turn_id, byte_offset = excluded.byte_offset, byte_length = excluded.byte_length,
          content_sha256 = excluded.content_sha256, status = excluded.status, updated_at_ms = excluded.updated_at_ms`)
      .run(id, seq, turn.id, offset, buffer.length, hash, status, now());
    if (stored) this.#forgetBlobs(seq);
    for (const blob of blobs) {
      index.sql("INSERT OR IGNORE INTO quillmoor_cache_blobs VALUES (?, ?, ?, ?)").run(id, seq, blob.hash, blob.size);
    }
  }

  #forgetBlobs(seq: number): void {
    const { id, index } = this.#thread;
    const replaced = index
      .sql<{ hash: string }>(`
        DELETE FROM quillmoor_cache_blobs WHERE thread_id = ? AND turn_seq = ? RETURNING blob_sha256 AS hash`)
      .all(id, seq);
    for (const { hash } of replaced) this.#replaced.add(hash);
  }

  /** Returns where the line begins. */
  #append(line: Uint8Array): number {
    if (this.#file === null) {
      const handle = openSync(this.#thread.files.turns, "a", 0o600);
      // Only now, under the write lock: another worker may have written since the last call.
      this.#file = { handle, size: fstatSync(handle).size };
    }
    const offset = this.#file.size;
    appendFileSync(this.#file.handle, line);
    this.#file.size += line.length;
    return offset;
  }

  close(): void {
    if (this.#file !== null) closeSync(this.#file.handle);
  }

  /** After the commit: until then a later turn might have used them again, and a rollback brings them back. */
  deleteUnusedBlobs(): void {
    if (this.#replaced.size === 0) return;
    const { id, index, files } = this.#thread;
    try {
      // Under the write lock, so that no other worker begins to use one meanwhile.
      index.database.transaction(() => {
        const used = index
          .sql<{ hash: string }>(`
            SELECT DISTINCT blob_sha256 AS hash FROM quillmoor_cache_blobs
            WHERE thread_id = ? AND blob_sha256 IN (SELECT value FROM json_each(?))`)
          .all(id, JSON.stringify([...this.#replaced]));
        for (const { hash } of used) this.#replaced.delete(hash);
        for (const hash of this.#replaced) files.deleteBlob(hash);
      });
    } catch {
      // The turns are stored all the same. What is left over goes with the thread.
    }
  }
}
