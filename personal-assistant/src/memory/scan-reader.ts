import type { MemoryFileStore } from "./memory-file-store.ts";
import { parseMetadata } from "./memory-json.ts";

const MAX_TOTAL_BYTES = 67_108_864;
const MAX_PATHS = 10_000;

/** Keeps all that a scan reads, and bounds it. */
export class ScanReader {
  readonly files: MemoryFileStore;
  /** Every path that was looked up, with its text; null for a missing file. */
  readonly images = new Map<string, string | null>();
  #totalBytes = 0;

  constructor(files: MemoryFileStore) {
    this.files = files;
  }

  read(path: string): string | null {
    return this.keep(path, this.files.read(path));
  }

  json(path: string, fallback: unknown = null): unknown {
    const text = this.read(path);
    return text === null ? fallback : parseMetadata(path, text);
  }

  keep(path: string, text: string | null): string | null {
    this.#totalBytes += byteLength(text) - byteLength(this.images.get(path));
    this.images.set(path, text);
    if (this.#totalBytes > MAX_TOTAL_BYTES) throw new Error("Memory scan exceeds total byte bound");
    if (this.images.size > MAX_PATHS) throw new Error("Memory file count exceeds limit");
    return text;
  }
}

function byteLength(text: string | null | undefined): number {
  return text ? Buffer.byteLength(text) : 0;
}
