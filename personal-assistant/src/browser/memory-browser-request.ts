/*
 * Checks a raw value and gives it back as a typed request, or throws the one error "invalid"
 * without telling which rule was broken. The action picks a form that names the members which must
 * or may be there; then each member's value is tested by a rule that depends on its name alone.
 * The path rule also serves the view, so the documents it offers are those a request can name.
 */
import { isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { memoryDocumentPath } from "../memory/document-path.ts";
import { MEMORY_KINDS, type MemoryKind } from "../memory/memory-rows.ts";
import { membersOf } from "../values.ts";
import { invalid } from "./memory-browser-failure.ts";

export type MemoryBrowserRequest =
  | { readonly action: "status" }
  | { readonly action: "list"; readonly query?: string; readonly after?: string; readonly kind?: MemoryKind }
  | { readonly action: "documents"; readonly after?: string }
  | { readonly action: "entry" | "sources"; readonly key: string }
  | { readonly action: "file"; readonly path: string; readonly offset?: number; readonly version?: string }
  | ({ readonly action: "set"; readonly value: string } & MemoryBrowserChange)
  | ({ readonly action: "forget" } & MemoryBrowserChange);

interface MemoryBrowserChange {
  readonly key: string;
  readonly expectedRevision: number;
  readonly requestId: string;
}

interface RequestForm {
  readonly required?: readonly string[];
  readonly optional?: readonly string[];
}

/**
 * A Map finds nothing for "constructor", where a plain object would give an inherited value. Keys
 * of unknown type allow the lookup before the action is known to be a string.
 */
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

/**
 * Needs an entry for each member that a form names, because validation calls the rule without
 * asking whether there is one.
 */
const RULES: Readonly<Record<string, (value: unknown) => boolean>> = {
  // The action was already checked when its form was found.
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
  // A member that the form doesn't name makes this null, as `key` does in a status request, while
  // one that is undefined is dropped.
  const request = membersOf(raw, ["action", ...required, ...optional]);
  // Looks at the picked members, so a required one that was given as undefined counts as missing.
  if (request === null || !required.every((name) => Object.hasOwn(request, name))) throw invalid();
  if (!Object.entries(request).every(([name, value]) => RULES[name]!(value))) throw invalid();
  return request as unknown as MemoryBrowserRequest;
}

/** Logs of a month that no calendar has can't be opened, though their facts are listed. */
export function isBrowsedPath(path: string): boolean {
  const document = memoryDocumentPath(path);
  // Only the document's own spelling passes: the view looks texts up by exactly this path.
  if (document?.path !== path) return false;
  // "log/2026-12.md" passes and "log/2026-00.md" doesn't; a document without a month, such as the
  // profile, has nothing more to check.
  return document.month === null || isWholeNumber(document.month, 1, 12);
}
