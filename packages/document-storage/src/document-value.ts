import { utf8ByteLength } from "@quillmoor/encoding/digests";
import { hasMembers, isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";

export const DOCUMENT_MAX_BYTES = 1_048_576;

const MAX_DEPTH = 32;

/** A stored document. Its revision counts the writes; its version is that of its format, and never goes down. */
export interface ExtensionDataRecord {
  readonly revision: number;
  readonly version: number;
  readonly value: unknown;
}

export class DocumentVersionConflictError extends Error {
  override readonly name = "DocumentVersionConflictError";

  constructor() {
    super("Document format downgrade is not supported");
  }
}

/** The JSON text of a value that JSON holds without loss. */
export function serializeDocumentValue(value: unknown, maxBytes = DOCUMENT_MAX_BYTES): string {
  new DocumentWalk(maxBytes).visit(value, 0);
  const text = JSON.stringify(value);
  // A code unit has three bytes at most.
  if (text.length * 3 > maxBytes && utf8ByteLength(text) > maxBytes) throw quotaExceeded();
  return text;
}

class DocumentWalk {
  readonly #ancestors: object[] = [];
  readonly #maxBytes: number;
  /**
   * The JSON text is never shorter than this. Without it a few lists that hold one another twice would be walked,
   * and written, for minutes.
   */
  #size = 0;

  constructor(maxBytes: number) {
    this.#maxBytes = maxBytes;
  }

  visit(value: unknown, depth: number): void {
    if (depth > MAX_DEPTH) throw new TypeError("Extension storage nesting limit exceeded");
    this.#add(typeof value === "string" ? value.length + 1 : 1);
    if (value === null || typeof value === "string" || typeof value === "boolean" || Number.isFinite(value)) return;
    if (typeof value !== "object" || this.#ancestors.includes(value)) {
      throw new TypeError("Extension storage requires JSON data");
    }
    this.#ancestors.push(value);
    if (Array.isArray(value)) {
      // Unlike `forEach` this meets the holes of a list, which JSON doesn't know.
      for (const element of value) this.visit(element, depth + 1);
    } else {
      if (!isPlain(value)) throw new TypeError("Extension storage requires plain JSON objects");
      for (const [name, member] of Object.entries(value)) {
        this.#add(name.length);
        this.visit(member, depth + 1);
      }
    }
    this.#ancestors.pop();
  }

  #add(length: number): void {
    this.#size += length;
    if (this.#size > this.#maxBytes) throw quotaExceeded();
  }
}

function isPlain(value: object): boolean {
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype;
}

function quotaExceeded(): RangeError {
  return new RangeError("Extension storage quota exceeded");
}

/** One below the largest safe integer, since the next write adds one. */
export function isDataRevision(value: unknown): value is number {
  return isWholeNumber(value, 0, Number.MAX_SAFE_INTEGER - 1);
}

export function validateDataRevision(value: unknown): number {
  if (!isDataRevision(value)) throw new TypeError("Invalid extension storage revision");
  return value;
}

export function validateDataVersion(value: unknown): number {
  if (!isWholeNumber(value, 1)) throw new TypeError("Invalid extension storage version");
  return value;
}

export function validateDataScope(value: unknown): string {
  if (!isText(value, { max: 4096 })) throw new TypeError("Invalid extension storage scope");
  return value;
}

export function validateDocumentTransition(current: ExtensionDataRecord | null, version: number): void {
  if (current && version < current.version) throw new DocumentVersionConflictError();
}

/** Takes a row with its value decoded; null for no row. */
export function parseDocumentRecord(input: unknown): ExtensionDataRecord | null {
  if (input === null || input === undefined) return null;
  if (!isRecord(input) || !hasMembers(input, [], ["revision", "version", "value"])) {
    throw new TypeError("Unsupported stored extension record; original data retained");
  }
  const revision = validateDataRevision(input.revision);
  const version = validateDataVersion(input.version);
  if (revision === 0) throw new TypeError("Invalid stored extension revision");
  serializeDocumentValue(input.value);
  return { revision, version, value: input.value };
}
