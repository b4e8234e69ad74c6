/*
 * Answers the reading requests from a finished view and opens no storage itself; the messages
 * behind a fact come through a callback. Long answers are cut, rows into pages with a cursor and
 * documents into slices with an offset and a version. Both are tied to the state they were cut
 * from, so a client that goes on after a change gets an error instead of a mix of old and new.
 */
import { encodeBase64Url, parseBase64Url, utf8Decode } from "@quillmoor/encoding/digests";
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import { digest } from "../values.ts";
import { invalid, MemoryBrowserError, type MemoryBrowserFailure } from "./memory-browser-failure.ts";
import type { MemoryBrowserRequest } from "./memory-browser-request.ts";
import type { MemoryBrowserDocument, MemoryBrowserItem, MemoryBrowserView } from "./memory-browser-view.ts";

interface MemoryPage<Row> {
  readonly items: readonly Row[];
  /** Where the next page begins; null after the last one. */
  readonly next: string | null;
  /**
   * Counts the rows of all pages, not just of this one.
   */
  readonly total: number;
}

export type MemorySource =
  | { readonly id: string; readonly text: string; readonly at: number; readonly truncated: boolean }
  | { readonly id: string; readonly unavailable: true };

interface AnswerFromView<Action> {
  readonly action: Action;
  readonly version: string;
  readonly writable: boolean;
}

interface MemoryFileSlice {
  readonly action: "file";
  readonly content: string;
  readonly path: string;
  readonly exists: true;
  /** Of the document; the next slice must be asked for with it. */
  readonly version: string;
  readonly nextOffset: number | null;
}

export type MemoryBrowserAnswer =
  | (AnswerFromView<"status"> & { readonly total: number })
  | (AnswerFromView<"list"> & MemoryPage<MemoryBrowserItem>)
  | (AnswerFromView<"documents"> & MemoryPage<MemoryBrowserDocument>)
  | (AnswerFromView<"entry"> & { readonly item: MemoryBrowserItem | null })
  | { readonly action: "sources"; readonly item: MemoryBrowserItem; readonly sources: readonly MemorySource[] }
  | MemoryFileSlice
  | MemoryBrowserFailure;

/**
 * With 31 rows, the first page ends with a cursor for row 30, and the second holds one row and no
 * cursor.
 */
const PAGE_LENGTH = 30;
const SLICE_LENGTH = 8000;

/** Answers all that changes nothing. `evidence` finds the messages on which a fact rests. */
export function readMemoryBrowser(
  view: MemoryBrowserView,
  request: MemoryBrowserRequest,
  evidence: (ids: readonly string[]) => readonly MemorySource[],
): MemoryBrowserAnswer {
  const { version, writable, items } = view;
  switch (request.action) {
    case "status":
      return { action: "status", version, writable, total: items.length };
    case "list":
      return { action: "list", version, writable, ...listItems(view, request) };
    case "documents": {
      // The added word sets this identity apart from that of a list, so a cursor from one can't be
      // used in the other.
      const documents = page(view.documents, request.after, digest([version, "documents"]));
      return { action: "documents", version, writable, ...documents };
    }
    case "file":
      return readSlice(view.files.get(request.path), request);
    case "entry":
      // A key that isn't there is a normal answer here, with null as the item, whereas "sources"
      // fails with "entry_missing".
      return { action: "entry", version, writable, item: items.find(({ key }) => key === request.key) ?? null };
    case "sources": {
      const item = items.find(({ key }) => key === request.key);
      if (item === undefined) throw new MemoryBrowserError("entry_missing");
      return { action: "sources", item, sources: evidence(item.evidenceIds) };
    }
    default:
      // "set" and "forget" end here: they are valid requests, but this function changes nothing.
      throw invalid();
  }
}

function listItems(
  { items, version }: MemoryBrowserView,
  { query = "", after, kind }: Extract<MemoryBrowserRequest, { action: "list" }>,
): MemoryPage<MemoryBrowserItem> {
  // An empty search text is part of every string, so a query of blanks finds all facts.
  const wanted = query.trim().toLowerCase();
  // Without a `kind`, each fact is compared with its own kind and so passes.
  const found = items.filter(
    (item) => (kind ?? item.kind) === item.kind && `${item.key} ${item.value}`.toLowerCase().includes(wanted),
  );
  // The cursor is bound to the cleaned search text, so " Tea" and "tea" can share one, while
  // another kind or text can't.
  return page(found, after, digest([version, wanted, kind ?? null]));
}

function readSlice(
  text: string | undefined,
  { path, offset = 0, version: readVersion }: Extract<MemoryBrowserRequest, { action: "file" }>,
): MemoryFileSlice {
  if (text === undefined) throw new MemoryBrowserError("entry_missing");
  const version = digest(text);
  // The first slice needs no version. Later ones do, since an offset into a changed text could
  // repeat or skip characters.
  if (offset > 0 && readVersion !== version) throw new MemoryBrowserError("document_changed");
  // An offset equal to the length is allowed and gives an empty last slice.
  if (offset > text.length) throw invalid();
  const end = offset + SLICE_LENGTH;
  // 20,000 characters give the next offsets 8000, 16,000 and then null. A text that ends exactly
  // with the slice also gives null.
  const nextOffset = end < text.length ? end : null;
  return { action: "file", content: text.slice(offset, end), path, exists: true, version, nextOffset };
}

/** A page of rows from a cursor on, which belongs to these rows alone: `identity` changes with them. */
export function page<Row>(rows: readonly Row[], after: string | undefined, identity: string): MemoryPage<Row> {
  const start = after === undefined ? 0 : readCursor(after, identity);
  if (start > rows.length) throw invalid();
  const end = start + PAGE_LENGTH;
  // The cursor carries the identity along, so nothing has to be remembered between two pages.
  const next = end < rows.length ? encodeBase64Url(JSON.stringify([identity, end])) : null;
  return { items: rows.slice(start, end), next, total: rows.length };
}

function readCursor(cursor: string, identity: string): number {
  const [found, start, ...more] = parseCursor(cursor);
  // A cursor made by `page` holds exactly two parts and starts at 30 or later, so a start of 0 is
  // refused.
  if (typeof found !== "string" || !isWholeNumber(start, 1) || more.length > 0) throw invalid();
  // Kept apart from "invalid": the cursor is well formed but belongs to other rows, so the client
  // has to begin again at the first page.
  if (found !== identity) throw new MemoryBrowserError("snapshot_changed");
  return start;
}

function parseCursor(cursor: string): unknown[] {
  const bytes = parseBase64Url(cursor);
  if (bytes === null) throw invalid();
  try {
    const parts: unknown = JSON.parse(utf8Decode(bytes));
    // JSON that isn't a list becomes an empty one, which `readCursor` refuses for want of an
    // identity.
    return Array.isArray(parts) ? parts : [];
  } catch {
    throw invalid();
  }
}
