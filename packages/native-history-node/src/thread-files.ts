import { mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { randomUUID, sha256Hex } from "@quillmoor/encoding/digests";
import { createPrivateFile } from "@quillmoor/private-files/private-files";
import type { OutputBlob } from "./turn-projection.ts";

/** Where one thread's turns and large outputs lie. */
export class ThreadFiles {
  /** The lines of its turns. They are only ever appended to. */
  readonly turns: string;
  readonly #blobs: string;
  readonly #directory: string;

  constructor(directory: string, threadId: string) {
    this.#directory = directory;
    const key = /^[a-zA-Z0-9_-]{1,128}$/.test(threadId) ? threadId : sha256Hex(threadId);
    this.turns = join(directory, `${key}.turns.jsonl`);
    this.#blobs = join(directory, `${key}.blobs`);
  }

  /** Makes sure that there is a turn file. */
  begin(): void {
    createPrivateFile(this.turns);
  }

  /** How many bytes of turns there are. */
  get size(): number {
    return statSync(this.turns, { throwIfNoEntry: false })?.size ?? 0;
  }

  /** Writes the blob and returns true, unless it is there already. A kill leaves it whole or not at all. */
  putBlob({ hash, size, body }: OutputBlob): boolean {
    const path = this.#blobPath(hash);
    if (statSync(path, { throwIfNoEntry: false })?.size === size) return false;
    mkdirSync(this.#blobs, { recursive: true, mode: 0o700 });
    const temporary = `${path}.${randomUUID()}.tmp`;
    try {
      writeFileSync(temporary, body, { flag: "wx", mode: 0o600 });
      renameSync(temporary, path);
      return true;
    } finally {
      rmSync(temporary, { force: true });
    }
  }

  readBlob(hash: string): Buffer {
    return readFileSync(this.#blobPath(hash));
  }

  deleteBlob(hash: string): void {
    rmSync(this.#blobPath(hash), { force: true });
  }

  delete(): void {
    rmSync(this.turns, { force: true });
    rmSync(this.#blobs, { recursive: true, force: true });
    // Whoever cleared the cache may have taken the directory too.
    mkdirSync(this.#directory, { recursive: true, mode: 0o700 });
  }

  #blobPath(hash: string): string {
    return join(this.#blobs, `${hash}.blob`);
  }
}
