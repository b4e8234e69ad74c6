import type { MemoryFileStore } from "./memory-file-store.ts";
import type { MemoryKind } from "./memory-rows.ts";

/** A file of facts that people read and edit. */
interface DocumentPath {
  /** From the shard on: "profile.md" or "log/2026-03.md". */
  readonly path: string;
  readonly kind: MemoryKind;
  /** Of a log. Month 0 holds what has no date. */
  readonly month: number | null;
}

export const PROFILE_DOCUMENT = "profile.md";

/** The document that a path ends in; null for every other file. */
export function memoryDocumentPath(text: string): DocumentPath | null {
  const [, path, month] = /(?:^|\/)(profile\.md|log\/\d{4}-(\d{2})\.md)$/.exec(text) ?? [];
  if (path === undefined) return null;
  return month === undefined ? { path, kind: "profile", month: null } : { path, kind: "log", month: Number(month) };
}

/** The documents that a shard may have: its profile, and its logs in the order of their months. */
export function shardDocuments(files: MemoryFileStore, shard: string): DocumentPath[] {
  // Of a log that is being saved, there may be no more than the backup.
  const logs = new Set(files.files(`${shard}/log`).map((name) => `log/${name.replace(/~$/, "")}`));
  return [PROFILE_DOCUMENT, ...logs].map(memoryDocumentPath).filter((document) => document !== null);
}
