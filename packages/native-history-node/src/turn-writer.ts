import { appendFileSync, closeSync, fstatSync, ftruncateSync, openSync } from "node:fs";
import type { StoredThread } from "./stored-thread.ts";
import type { EncodedTurn, TranscriptTurn } from "./turn-projection.ts";

/** Runs `write` in one transaction: it stores all of its turns, or none and leaves nothing on the disk. */
export function storeTurns(thread: StoredThread, write: (writer: TurnWriter) => void): void {
  const writer = new TurnWriter(thread);
  try {
    thread.index.database.transaction(() => write(writer));
    writer.deleteReplaced();
  } catch (error) {
    writer.deleteWritten();
    throw error;
  } finally {
    writer.close();
  }
}

class TurnWriter {
  readonly #thread: StoredThread;
  /** The open turn file, how long it was and where its next line begins. */
  #file: { readonly handle: number; readonly firstSize: number; size: number } | null = null;
  /** The blobs of replaced lines. */
  readonly #replaced = new Set<string>();
  /** The blobs that weren't on the disk before. */
  readonly #written = new Set<string>();

  constructor(thread: StoredThread) {
    this.#thread = thread;
  }

  /** Stores a turn at its place in the thread. Of one that is there already, unchanged, only lost blobs are written. */
  put(turn: TranscriptTurn, { buffer, hash, blobs }: EncodedTurn, seq: number): void {
    const { id, index, files, now } = this.#thread;
    for (const blob of blobs) {
      if (files.putBlob(blob)) this.#written.add(blob.hash);
    }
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
      const { size } = fstatSync(handle);
      this.#file = { handle, firstSize: size, size };
    }
    const offset = this.#file.size;
    appendFileSync(this.#file.handle, line);
    this.#file.size += line.length;
    return offset;
  }

  close(): void {
    if (this.#file !== null) closeSync(this.#file.handle);
  }

  /** After the commit: until then a later turn might have used the blobs again, and a rollback brings them back. */
  deleteReplaced(): void {
    if (this.#replaced.size > 0) this.#cleanUp(() => this.#deleteUnused(this.#replaced));
  }

  /** After a rollback. What is left over would take the last of a full disk from everybody else. */
  deleteWritten(): void {
    if (this.#file === null && this.#written.size === 0) return;
    this.#cleanUp(() => {
      this.#deleteUnused(this.#written);
      if (this.#file !== null && this.#usedSize() <= this.#file.firstSize) {
        ftruncateSync(this.#file.handle, this.#file.firstSize);
      }
    });
  }

  /** Under the write lock, so that no other worker begins to use what is deleted. */
  #cleanUp(action: () => void): void {
    try {
      this.#thread.index.database.transaction(action);
    } catch {
      // It changes nothing about the turns. What is left over goes with the thread.
    }
  }

  #deleteUnused(blobs: ReadonlySet<string>): void {
    const { id, index, files } = this.#thread;
    const unused = index
      .sql<{ hash: string }>(`
        SELECT value AS hash FROM json_each(?)
        WHERE value NOT IN (SELECT blob_sha256 FROM quillmoor_cache_blobs WHERE thread_id = ?)`)
      .all(JSON.stringify([...blobs]), id);
    for (const { hash } of unused) files.deleteBlob(hash);
  }

  /** Where the last line ends that is in use. */
  #usedSize(): number {
    const { id, index } = this.#thread;
    return index
      .sql<{ size: number }>(`
        SELECT coalesce(max(byte_offset + byte_length), 0) AS size FROM quillmoor_turn_offset_index WHERE thread_id = ?`)
      .get(id)!.size;
  }
}
