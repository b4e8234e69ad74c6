/*
 * Makes from one scan the view that the browser's reads are answered from: the facts in their
 * order, the texts of the shard's documents, and a summary of each document. The facts come first,
 * because the summaries count them by path. A single version covers facts and documents, and page
 * cursors are bound to it, so paging stops when either changes.
 */
import { memoryDocumentPath } from "../memory/document-path.ts";
import type { MemoryFactRow, MemoryKind, MemoryOrigin, MemoryScope } from "../memory/memory-rows.ts";
import type { MemoryScan } from "../memory/memory-scan.ts";
import { compareNames, digest } from "../values.ts";
import { isBrowsedPath } from "./memory-browser-request.ts";

/** The document in which a fact stands. */
interface MemoryDocumentPlace {
  readonly scope: MemoryScope;
  readonly project: string | null;
  readonly agentId: string;
  /** From the shard on. */
  readonly path: string;
}

export interface MemoryBrowserItem {
  readonly key: string;
  readonly value: string;
  readonly revision: number;
  readonly kind: MemoryKind;
  readonly updatedAt: number;
  readonly origin: MemoryOrigin;
  readonly evidenceIds: readonly string[];
  /**
   * Null when the row has no path, or one that is no memory document's.
   */
  readonly document: MemoryDocumentPlace | null;
}

export interface MemoryBrowserDocument {
  readonly path: string;
  readonly kind: MemoryKind;
  /**
   * In UTF-16 units, the same measure as the offsets of a file slice.
   */
  readonly characters: number;
  readonly facts: number;
  readonly version: string;
}

export interface MemoryBrowserView {
  readonly items: readonly MemoryBrowserItem[];
  /** Texts by their paths from the shard on. */
  readonly files: ReadonlyMap<string, string>;
  readonly documents: readonly MemoryBrowserDocument[];
  /**
   * Changes with the facts and documents shown, but not with `writable`.
   */
  readonly version: string;
  /** Whether facts may be changed here. */
  readonly writable: boolean;
}

interface ScannedMemory extends Pick<MemoryScan, "rows" | "images"> {
  /** The shard's folder. */
  readonly directory: string;
  readonly writable: boolean;
}

const MAX_EVIDENCE = 8;

/** What an owner may see of one scan: the agent's own facts, the newest first, and the documents of its shard. */
export function createMemoryBrowserView({ rows, images, directory, writable }: ScannedMemory): MemoryBrowserView {
  // Cursors count positions in this order, so facts of the same time need the key to settle which
  // comes first.
  const items = rows
    .filter(({ deleted, scope }) => !deleted && scope === "agent")
    .map(browsedItem)
    .sort((left, right) => right.updatedAt - left.updatedAt || compareNames(left.key, right.key));
  const files = browsedFiles(images, directory);
  const documents = browsedDocuments(files, items);
  // The texts take part through the digest that each document carries, so an edit that touches no
  // fact still gives a new version.
  return { items, files, documents, version: digest({ documents, items }), writable };
}

function browsedItem(row: MemoryFactRow): MemoryBrowserItem {
  const { key, value, revision, kind, updatedAt, origin, evidenceIds, scope, projectId, agentId } = row;
  const path = memoryDocumentPath(row.path ?? "")?.path;
  // The path isn't held against `isBrowsedPath`, so a fact can name a document that `files`
  // doesn't have.
  const document = path === undefined ? null : { scope, project: projectId, agentId, path };
  // The answer to "sources" starts from this shortened list, so it too covers at most eight
  // messages.
  return { key, value, revision, kind, updatedAt, origin, evidenceIds: evidenceIds.slice(0, MAX_EVIDENCE), document };
}

function browsedFiles(images: ScannedMemory["images"], directory: string): Map<string, string> {
  const files = new Map<string, string>();
  for (const [name, text] of images) {
    // The slash keeps out a folder whose name merely begins like this one. In the folder "memory",
    // "memory/profile.md" becomes "profile.md".
    if (text === null || !name.startsWith(`${directory}/`)) continue;
    const path = name.slice(directory.length + 1);
    if (isBrowsedPath(path)) files.set(path, text);
  }
  return files;
}

function browsedDocuments(
  files: ReadonlyMap<string, string>,
  items: readonly MemoryBrowserItem[],
): MemoryBrowserDocument[] {
  // Facts without a document gather under undefined, which no path below looks up.
  const facts = Map.groupBy(items, ({ document }) => document?.path);
  const documents = [...files].map(([path, text]) => ({
    path,
    kind: memoryDocumentPath(path)!.kind,
    characters: text.length,
    facts: facts.get(path)?.length ?? 0,
    version: digest(text),
  }));
  // "profile.md" comes first because "p" comes after "l".
  return documents.sort((left, right) => compareNames(right.path, left.path));
}
