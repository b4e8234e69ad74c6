import { encodeBase64Url, parseBase64Url, utf8Decode } from "@quillmoor/encoding/digests";
import { isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { memoryDocumentPath } from "../memory/document-path.ts";
import {
  MEMORY_KINDS,
  type MemoryFactRow,
  type MemoryKind,
  type MemoryOrigin,
  type MemoryScope,
} from "../memory/memory-rows.ts";
import type { MemoryScan } from "../memory/memory-scan.ts";
import { compareNames, digest, membersOf } from "../values.ts";

// Failures

const CODES = [
  "invalid",
  "offline",
  "not_provisioned",
  "storage",
  "busy",
  "recovery_required",
  "snapshot_changed",
  "document_changed",
  "entry_missing",
  "conflict",
  "duplicate",
] as const;
export type MemoryBrowserCode = (typeof CODES)[number];

export class MemoryBrowserError extends Error {
  override readonly name = "MemoryBrowserError";
  readonly code: MemoryBrowserCode;

  constructor(code: MemoryBrowserCode) {
    super(code);
    this.code = code;
  }
}

export interface MemoryBrowserFailure {
  readonly action: "error";
  readonly code: MemoryBrowserCode;
}

export function memoryBrowserFailure(error: unknown): MemoryBrowserFailure {
  return { action: "error", code: failureCode(error) };
}

function failureCode(error: unknown): MemoryBrowserCode {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  const own = CODES.find((known) => known === code);
  if (own !== undefined) return own;
  const text = String(message);
  if (text.includes("Stale memory revision")) return "conflict";
  if (text.includes("content already exists")) return "duplicate";
  if (code === "MEMORY_BUSY") return "busy";
  if (/memory.*(changed|conflict)/i.test(text)) return "snapshot_changed";
  return text.includes("Private memory unavailable") ? "entry_missing" : "storage";
}

// Requests

export type MemoryBrowserRequest =
  | { readonly action: "status" }
  | { readonly action: "list"; readonly query?: string; readonly after?: string; readonly kind?: MemoryKind }
  | { readonly action: "documents"; readonly after?: string }
  | { readonly action: "entry" | "sources"; readonly key: string }
  | { readonly action: "file"; readonly path: string; readonly offset?: number; readonly version?: string }
  | ({ readonly action: "set"; readonly value: string } & MemoryBrowserChange)
  | ({ readonly action: "forget" } & MemoryBrowserChange);

export interface MemoryBrowserChange {
  readonly key: string;
  readonly expectedRevision: number;
  readonly requestId: string;
}

interface RequestForm {
  readonly required?: readonly string[];
  readonly optional?: readonly string[];
}

const FORMS = new Map<unknown, RequestForm>([
  ["status", {}],
  ["list", { optional: ["query", "after", "kind"] }],
  ["documents", { optional: ["after"] }],
  ["entry", { required: ["key"] }],
  ["sources", { required: ["key"] }],
  ["file", { required: ["path"], optional: ["offset", "version"] }],
  ["set", { required: ["key", "value", "expectedRevision", "requestId"] }],
  ["forget", { required: ["key", "expectedRevision", "requestId"] }],
]);

const RULES: Readonly<Record<string, (value: unknown) => boolean>> = {
  action: () => true,
  query: (value) => isText(value, { max: 200, empty: true }),
  after: (value) => isText(value, { max: 512, empty: true }),
  kind: (value) => MEMORY_KINDS.some((kind) => kind === value),
  key: (value) => isText(value, { max: 160 }),
  path: (value) => typeof value === "string" && isBrowsedPath(value),
  offset: (value) => isWholeNumber(value),
  version: (value) => typeof value === "string",
  value: (value) => isText(value, { max: 500, blank: false }),
  expectedRevision: (value) => isWholeNumber(value, 1),
  requestId: (value) => typeof value === "string" && /^[A-Za-z0-9_-]{8,80}$/.test(value),
};

export function validateMemoryBrowser(raw: unknown): MemoryBrowserRequest {
  const form = isRecord(raw) ? FORMS.get(raw.action) : undefined;
  if (form === undefined) throw invalid();
  const { required = [], optional = [] } = form;
  const request = membersOf(raw, ["action", ...required, ...optional]);
  if (request === null || !required.every((name) => Object.hasOwn(request, name))) throw invalid();
  if (!Object.entries(request).every(([name, value]) => RULES[name]!(value))) throw invalid();
  return request as unknown as MemoryBrowserRequest;
}

function invalid(): MemoryBrowserError {
  return new MemoryBrowserError("invalid");
}

/** Logs of a month that no calendar has can't be opened, though their facts are listed. */
function isBrowsedPath(path: string): boolean {
  const document = memoryDocumentPath(path);
  if (document?.path !== path) return false;
  return document.month === null || isWholeNumber(document.month, 1, 12);
}

// What there is to see

/** The document in which a fact stands. */
export interface MemoryDocumentPlace {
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
  readonly document: MemoryDocumentPlace | null;
}

export interface MemoryBrowserDocument {
  readonly path: string;
  readonly kind: MemoryKind;
  readonly characters: number;
  readonly facts: number;
  readonly version: string;
}

export interface MemoryBrowserView {
  readonly items: readonly MemoryBrowserItem[];
  /** Texts by their paths from the shard on. */
  readonly files: ReadonlyMap<string, string>;
  readonly documents: readonly MemoryBrowserDocument[];
  readonly version: string;
  /** Whether facts may be changed here. */
  readonly writable: boolean;
}

export interface ScannedMemory extends Pick<MemoryScan, "rows" | "images"> {
  /** The shard's folder. */
  readonly directory: string;
  readonly writable: boolean;
}

const MAX_EVIDENCE = 8;

/** What an owner may see of one scan: the agent's own facts, the newest first, and the documents of its shard. */
export function createMemoryBrowserView({ rows, images, directory, writable }: ScannedMemory): MemoryBrowserView {
  const items = rows
    .filter(({ deleted, scope }) => !deleted && scope === "agent")
    .map(browsedItem)
    .sort((left, right) => right.updatedAt - left.updatedAt || compareNames(left.key, right.key));
  const files = browsedFiles(images, directory);
  const documents = browsedDocuments(files, items);
  return { items, files, documents, version: digest({ documents, items }), writable };
}

function browsedItem(row: MemoryFactRow): MemoryBrowserItem {
  const { key, value, revision, kind, updatedAt, origin, evidenceIds, scope, projectId, agentId } = row;
  const path = memoryDocumentPath(row.path ?? "")?.path;
  const document = path === undefined ? null : { scope, project: projectId, agentId, path };
  return { key, value, revision, kind, updatedAt, origin, evidenceIds: evidenceIds.slice(0, MAX_EVIDENCE), document };
}

function browsedFiles(images: ScannedMemory["images"], directory: string): Map<string, string> {
  const files = new Map<string, string>();
  for (const [name, text] of images) {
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

// Answers

export interface MemoryPage<Row> {
  readonly items: readonly Row[];
  /** Where the next page begins; null after the last one. */
  readonly next: string | null;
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

export interface MemoryFileSlice {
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
      const documents = page(view.documents, request.after, digest([version, "documents"]));
      return { action: "documents", version, writable, ...documents };
    }
    case "file":
      return readSlice(view.files.get(request.path), request);
    case "entry":
      return { action: "entry", version, writable, item: items.find(({ key }) => key === request.key) ?? null };
    case "sources": {
      const item = items.find(({ key }) => key === request.key);
      if (item === undefined) throw new MemoryBrowserError("entry_missing");
      return { action: "sources", item, sources: evidence(item.evidenceIds) };
    }
    default:
      throw invalid();
  }
}

function listItems(
  { items, version }: MemoryBrowserView,
  { query = "", after, kind }: Extract<MemoryBrowserRequest, { action: "list" }>,
): MemoryPage<MemoryBrowserItem> {
  const wanted = query.trim().toLowerCase();
  const found = items.filter(
    (item) => (kind ?? item.kind) === item.kind && `${item.key} ${item.value}`.toLowerCase().includes(wanted),
  );
  return page(found, after, digest([version, wanted, kind ?? null]));
}

function readSlice(
  text: string | undefined,
  { path, offset = 0, version: readVersion }: Extract<MemoryBrowserRequest, { action: "file" }>,
): MemoryFileSlice {
  if (text === undefined) throw new MemoryBrowserError("entry_missing");
  const version = digest(text);
  if (offset > 0 && readVersion !== version) throw new MemoryBrowserError("document_changed");
  if (offset > text.length) throw invalid();
  const end = offset + SLICE_LENGTH;
  const nextOffset = end < text.length ? end : null;
  return { action: "file", content: text.slice(offset, end), path, exists: true, version, nextOffset };
}

/** A page of rows from a cursor on, which belongs to these rows alone: `identity` changes with them. */
export function page<Row>(rows: readonly Row[], after: string | undefined, identity: string): MemoryPage<Row> {
  const start = after === undefined ? 0 : readCursor(after, identity);
  if (start > rows.length) throw invalid();
  const end = start + PAGE_LENGTH;
  const next = end < rows.length ? encodeBase64Url(JSON.stringify([identity, end])) : null;
  return { items: rows.slice(start, end), next, total: rows.length };
}

function readCursor(cursor: string, identity: string): number {
  const [found, start, ...more] = parseCursor(cursor);
  if (typeof found !== "string" || !isWholeNumber(start, 1) || more.length > 0) throw invalid();
  if (found !== identity) throw new MemoryBrowserError("snapshot_changed");
  return start;
}

function parseCursor(cursor: string): unknown[] {
  const bytes = parseBase64Url(cursor);
  if (bytes === null) throw invalid();
  try {
    const parts: unknown = JSON.parse(utf8Decode(bytes));
    return Array.isArray(parts) ? parts : [];
  } catch {
    throw invalid();
  }
}
