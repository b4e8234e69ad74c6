/**
 * Turns whatever was thrown into an answer with one code of a closed list, so the error's own text
 * doesn't reach the caller. An error that already carries a listed code keeps it; the others are
 * sorted by their message, and what fits no rule is "storage".
 */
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
type MemoryBrowserCode = (typeof CODES)[number];

export class MemoryBrowserError extends Error {
  override readonly name = "MemoryBrowserError";
  readonly code: MemoryBrowserCode;

  constructor(code: MemoryBrowserCode) {
    super(code);
    this.code = code;
  }
}

export function invalid(): MemoryBrowserError {
  return new MemoryBrowserError("invalid");
}

export interface MemoryBrowserFailure {
  readonly action: "error";
  readonly code: MemoryBrowserCode;
}

export function memoryBrowserFailure(error: unknown): MemoryBrowserFailure {
  return { action: "error", code: failureCode(error) };
}

function failureCode(error: unknown): MemoryBrowserCode {
  // Null and undefined become an empty object, so reading the two fields can't throw on them.
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  // Goes by the field and not by the class, so an error that lost its class on the way through a
  // worker's port still keeps its code.
  const own = CODES.find((known) => known === code);
  if (own !== undefined) return own;
  const text = String(message);
  // Must stay ahead of the broader pattern below, which "Stale memory revision has changed" would
  // match too.
  if (text.includes("Stale memory revision")) return "conflict";
  if (text.includes("content already exists")) return "duplicate";
  if (code === "MEMORY_BUSY") return "busy";
  if (/memory.*(changed|conflict)/i.test(text)) return "snapshot_changed";
  return text.includes("Private memory unavailable") ? "entry_missing" : "storage";
}
